#pragma once

#include <QColor>
#include <QString>

#include <functional>
#include <memory>
#include <optional>

class QObject;

/// What the user has chosen for all programs of the desktop. What the desktop doesn't say is missing.
struct DesktopSettings {
    std::optional<bool> prefersDark;
    QColor accent;
    QString fontFamily;
    std::optional<bool> animates;
    bool hasHighContrast = false;
    /// The size of the chosen font beside the desktop's usual one.
    double fontScale = 1;
    /// By which all texts are enlarged in addition.
    double textScale = 1;
    bool operator==(const DesktopSettings &) const = default;
};

/// Asks the desktop's settings portal, and again whenever something there changes. The call comes on the main
/// thread, never at once, and not at all where no portal answers. Ends with the answer.
std::shared_ptr<QObject> followDesktopSettings(std::function<void(const DesktopSettings &)> call);
