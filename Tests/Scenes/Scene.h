#pragma once

#include "Platform/Interface/Window.h"

/// Where a scene is played: a window on the manual clock, on a phone or a desktop, light or dark.
class Stage {
public:
    explicit Stage(Window &window)
        : m_window(window) {}
    Window &window() { return m_window; }
    /// Puts a screen into the window. What it presents is then presented by it as usual.
    void show(const std::shared_ptr<ViewController> &root);
    /// A widget alone, on the ground of cards, with a margin around it. Takes the widget.
    void show(QWidget *widget);
    /// Lets time go, for a scene with several steps. A second goes by itself at the end.
    void wait(double seconds = 1);

private:
    Window &m_window;
};

/// A picture of the interface. A static object in a file of its own adds one:
///
///     static const Scene alert("alert", [](Stage &stage) { stage.show(…); });
struct Scene {
    enum Size : unsigned { Phone = 1, Desktop = 2 };
    Scene(const char *name, std::function<void(Stage &)> play, unsigned sizes = Phone | Desktop);
};
