#include "InHouseLibrary/Interface/Controls/KTUITripleView.h"

#include "InHouseLibrary/Interface/Controls/OwnedView.h"
#include "Platform/Interface/ActivityIndicator.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Theme.h"

namespace {
constexpr int BarHeight = 44, LowBarHeight = 32, LoadingSize = 40;

class LoadingView : public QWidget {
public:
    explicit LoadingView(QWidget *parent)
        : QWidget(parent) {
        resize(LoadingSize, LoadingSize);
        auto *indicator = new ActivityIndicator(this);
        indicator->setGeometry(10, 10, 20, 20);
        indicator->startAnimating();
    }

protected:
    void paintEvent(QPaintEvent *) override {
        QPainter painter(this);
        fillRounded(painter, rect(), Theme::ButtonRadius, Theme::color(Theme::Color::Background));
    }
};
} // namespace

void KTUITripleView::replace(QPointer<QWidget> &view, QWidget *newView) {
    if (!replaceOwnedView(view, newView, this))
        return;
    if (m_loading)
        m_loading->raise();
    layOut();
}

void KTUITripleView::setLoadingViewHidden(bool isHidden) {
    if (!m_loading && !isHidden)
        m_loading = new LoadingView(this);
    if (m_loading)
        m_loading->setVisible(!isHidden);
    layOut();
}

void KTUITripleView::resizeEvent(QResizeEvent *event) {
    QWidget::resizeEvent(event);
    layOut();
}

void KTUITripleView::layOut() {
    const int top = !m_top ? 0 : width() > height() ? LowBarHeight : BarHeight;
    const int bottom = m_bottom ? BarHeight : 0;
    if (m_top)
        m_top->setGeometry(0, 0, width(), top);
    if (m_main)
        m_main->setGeometry(0, top, width(), std::max(0, height() - top - bottom));
    if (m_bottom)
        m_bottom->setGeometry(0, height() - bottom, width(), bottom);
    if (m_loading)
        m_loading->move((width() - LoadingSize) / 2, (height() - LoadingSize) / 2);
}
