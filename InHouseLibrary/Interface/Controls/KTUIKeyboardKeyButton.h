#pragma once

#include "InHouseLibrary/Interface/Controls/KTUIViewWithPopup.h"
#include "Platform/Interface/DeviceIdiom.h"

/// A key for keyboards of an application's own. On phones it shows its letter large while it is pressed.
class KTUIKeyboardKeyButton : public KTUIViewWithPopup {
public:
    using Action = std::function<void(KTUIKeyboardKeyButton *)>;

    /// Of the size that suits the main screen.
    explicit KTUIKeyboardKeyButton(const QString &text = {}, Action action = {});
    KTUIKeyboardKeyButton(const QRect &frame, const QString &text, DeviceIdiom idiom = deviceIdiom());

    static QSize keySizeForScreenSize(const QSize &screen);
    static QSize keySeparatorSizeForScreenSize(const QSize &screen);
    static QSize keySize();
    static QSize keySeparatorSize();

    const QString &text() const { return m_text; }
    void setAction(Action action) { m_action = std::move(action); }
    QSize sizeHint() const override { return m_size; }

private:
    void keyAction();
    QString m_text;
    QSize m_size;
    Action m_action;
};
