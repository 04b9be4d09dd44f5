#pragma once

#include <QWidget>

/// A translucent ground that fills its parent and follows the appearance. It may fade in over its first 20
/// points, or over 80 % of itself where it is low.
class KTUITranslucentWithFadeInFromTopView : public QWidget {
public:
    KTUITranslucentWithFadeInFromTopView(QWidget *parent, bool fadesIn);

protected:
    void paintEvent(QPaintEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    const bool m_fadesIn;
};
