#pragma once

#include "Tests/Sonvera/Coordinator/CoordinatorTest.h"
#include "Tests/Support/InterfaceTest.h"

/// Screens in a window, with a coordinator that has simulated devices.
class ScreenTest : public CoordinatorTest {
protected:
    /// Also what is beneath a name that only screen readers hear. Null when it isn't seen.
    template <typename T>
    T *find(const QString &name = {}) const {
        for (auto *widget : hands.window->findChildren<QWidget *>())
            if (auto *found = dynamic_cast<T *>(widget);
                found && widget->isVisible() && (name.isEmpty() || widget->accessibleName() == name))
                return found;
        return nullptr;
    }
    Control *control(const QString &name) const { return find<Control>(name); }
    void press(const QString &name) const {
        auto *found = control(name);
        ASSERT_TRUE(found && found->isEnabled()) << qPrintable(name);
        QTest::mouseClick(found, Qt::LeftButton);
        settle();
    }
    /// As a mouse does it, through the window.
    void doubleClick(const QString &name) const {
        const auto *found = control(name);
        ASSERT_TRUE(found && found->isEnabled()) << qPrintable(name);
        const QPoint place = found->mapTo(hands.window.get(), found->rect().center());
        QTest::mouseDClick(hands.window->windowHandle(), Qt::LeftButton, {}, place);
        settle();
    }
    static void settle(double seconds = 0.5) { MainLoop::shared().advance(seconds); }
    /// A memo without sound that says how long it is.
    Recording::Pointer memoOf(double seconds, const QString &title = u"Memo"_s) {
        const auto memo = newMemo(title);
        memo->setDuration(seconds);
        return memo;
    }

    class Hands : public InterfaceTest {
    public:
        ~Hands() override { TearDown(); }
        using InterfaceTest::window;

    private:
        void TestBody() override {}
    };
    Hands hands;
};
