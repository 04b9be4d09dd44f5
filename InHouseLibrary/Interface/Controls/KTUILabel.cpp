/*
 * Builds the wrapped, dimmed text for an empty list; it has no parent, so the caller must give it
 * one or delete it.
 */
#include "InHouseLibrary/Interface/Controls/KTUILabel.h"

#include "Platform/Interface/Theme.h"

KTUILabel *KTUILabel::forEmptyList(const QString &text) {
    auto *label = new KTUILabel(text);
    // Else markup in the text could be interpreted.
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    label->setFont(Theme::font(Theme::TextStyle::MessageText));
    label->setAlignment(Qt::AlignHCenter | Qt::AlignTop);
    label->setContentInset({Theme::OuterMargin, Theme::OuterMargin, Theme::OuterMargin, 0});
    label->setForegroundRole(QPalette::PlaceholderText);
    return label;
}
