#pragma once

#include <QLabel>

/// A label with room around its text.
class KTUILabel : public QLabel {
public:
    using QLabel::QLabel;
    QMargins contentInset() const { return contentsMargins(); }
    void setContentInset(const QMargins &inset) { setContentsMargins(inset); }
    /// What stands in a list that is still empty: what it is for, or how to begin.
    static KTUILabel *forEmptyList(const QString &text);
};
