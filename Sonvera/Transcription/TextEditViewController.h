#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"
#include "Platform/Interface/TextView.h"

/// One text that fills the screen and can be edited. WebVTT can be pasted into it as text or with its times.
class TextEditViewController : public KTUIViewControllerOrientable, public TextViewDelegate {
public:
    TextEditViewController() { setPreferredContentSize({414, 460}); }

    QString text() const { return m_textView ? m_textView->toPlainText() : m_text; }
    void setText(const QString &text);
    /// Null before the view is loaded.
    TextView *textView() const { return m_textView; }

    void viewDidLoad() override;
    bool textViewShouldChangeText(
        TextView *, qsizetype location, qsizetype length, const QString &replacement) override;

protected:
    /// The text view in a widget whose layout is vertical, so that subclasses can add to it.
    QWidget *loadView() override;
    void replaceText(qsizetype location, qsizetype length, const QString &replacement);
    /// Puts the text of that range away, and the cues of a WebVTT text where their times belong.
    virtual void pasteTranscript(qsizetype location, qsizetype length, const QString &transcript) = 0;

private:
    /// Until there is a view for it.
    QString m_text;
    QPointer<TextView> m_textView;
};
