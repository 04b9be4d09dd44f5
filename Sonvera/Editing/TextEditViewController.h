#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"
#include "Platform/Interface/TextView.h"

/// One text that fills the screen and can be edited.
class TextEditViewController : public KTUIViewControllerOrientable {
public:
    TextEditViewController() { setPreferredContentSize({414, 460}); }

    QString text() const { return m_textView ? m_textView->toPlainText() : m_text; }
    void setText(const QString &text);
    /// Null before the view is loaded.
    TextView *textView() const { return m_textView; }

protected:
    /// The text view in a widget whose layout is vertical, so that subclasses can add to it.
    QWidget *loadView() override;

private:
    /// Until there is a view for it.
    QString m_text;
    QPointer<TextView> m_textView;
};
