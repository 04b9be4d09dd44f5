#include "Sonvera/Editing/TextEditViewController.h"

#include "Platform/Interface/Theme.h"

#include <QBoxLayout>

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
