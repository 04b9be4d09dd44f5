#pragma once

#include "Platform/Interface/Control.h"

/// One value as a small label on a faint ground; filled while it is selected.
class KTUIItemView : public Control {
public:
    explicit KTUIItemView(const QString &text = {}, QWidget *parent = nullptr);
    const QString &originalText() const { return m_text; }
    void setOriginalText(const QString &text);
    /// The same for all.
    static int usualHeight();
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return {30, sizeHint().height()}; }

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    QString m_text;
};
