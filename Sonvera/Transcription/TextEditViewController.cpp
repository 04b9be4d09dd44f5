#include "Sonvera/Transcription/TextEditViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "Platform/Interface/Theme.h"

#include <QBoxLayout>

namespace {
bool isTranscript(const QString &text) {
    return text.startsWith("WEBVTT") || text.startsWith(" WEBVTT") || text.startsWith("\nWEBVTT");
}
} // namespace

void TextEditViewController::setText(const QString &text) {
    if (m_textView)
        m_textView->setPlainText(text);
    else
        m_text = text;
}

QWidget *TextEditViewController::loadView() {
    auto *view = new QWidget;
    view->setAutoFillBackground(true);
    view->setBackgroundRole(QPalette::Base);
    auto *layout = new QVBoxLayout(view);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    m_textView = new TextView(view);
    // The text keeps clear of the edges, and scrolls up to them.
    m_textView->document()->setDocumentMargin(Theme::OuterMargin);
    m_textView->setPlainText(m_text);
    layout->addWidget(m_textView);
    return view;
}

void TextEditViewController::viewDidLoad() {
    KTUIViewControllerOrientable::viewDidLoad();
    m_textView->setDelegate(sharedFrom(this));
    m_textView->setAccessibleName(title());
}

bool TextEditViewController::textViewShouldChangeText(
    TextView *, qsizetype location, qsizetype length, const QString &replacement) {
    if (!isTranscript(replacement))
        return true;
    const auto alert = KTUIAlertControllerManager::alertControllerWithTitle(
        {}, {}, KTUIAlertControllerManager::Style::Alert);
    alert->addActionWithTitle(localizedText("Button-PasteTxt"), AlertAction::Style::Default,
        [self = sharedFrom(this), location, length, replacement](
            const auto &) { self->replaceText(location, length, replacement); });
    alert->addActionWithTitle(localizedText("Button-PasteVTT"), AlertAction::Style::Default,
        [self = sharedFrom(this), location, length, replacement](
            const auto &) { self->pasteTranscript(location, length, replacement); });
    alert->addCancelActionWithTitle();
    alert->presentFromViewController(sharedFrom(this));
    return false;
}

void TextEditViewController::replaceText(qsizetype location, qsizetype length, const QString &replacement) {
    QTextCursor cursor(textView()->document());
    cursor.setPosition(int(location));
    cursor.setPosition(int(location + length), QTextCursor::KeepAnchor);
    cursor.insertText(replacement);
}
