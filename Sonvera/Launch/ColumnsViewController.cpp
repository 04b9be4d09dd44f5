#include "Sonvera/Launch/ColumnsViewController.h"

#include "Platform/Interface/Theme.h"

#include <QPainter>

namespace {
constexpr int FirstWidth = 380;
/// What the second keeps while the first can get narrower, and what the first keeps.
constexpr int SecondWidth = 360, LeastFirstWidth = 300;
} // namespace

class ColumnsViewController::Frame : public QWidget {
public:
    explicit Frame(ColumnsViewController *controller)
        : m_controller(controller) {}

protected:
    void resizeEvent(QResizeEvent *) override { m_controller->layOut(); }
    void paintEvent(QPaintEvent *) override {
        if (m_controller->isCollapsed())
            return;
        QPainter painter(this);
        const int line = m_controller->firstWidth();
        painter.fillRect(line, 0, 1, height(), Theme::color(Theme::Color::Separator));
        // Red bars are one.
        if (m_controller->m_areBarsRed)
            painter.fillRect(line, 0, 1, Theme::NavigationBarHeight, Theme::color(Theme::Color::Record));
    }

private:
    ColumnsViewController *m_controller;
};

void ColumnsViewController::init(
    const std::shared_ptr<ViewController> &first, const std::shared_ptr<ViewController> &second) {
    m_first = first;
    m_second = second;
    addChildViewController(first);
    addChildViewController(second);
}

QWidget *ColumnsViewController::loadView() {
    auto *frame = new Frame(this);
    for (const auto &child : {m_first, m_second}) {
        child->view()->setParent(frame);
        child->view()->show();
    }
    return frame;
}

void ColumnsViewController::setBarsRed(bool areRed) {
    m_areBarsRed = areRed;
    if (isViewLoaded())
        view()->update();
}

QList<std::shared_ptr<ViewController>> ColumnsViewController::seenChildren() const {
    if (m_isCollapsed)
        return {m_first};
    return {m_first, m_second};
}

int ColumnsViewController::firstWidth() {
    return std::clamp(view()->width() - SecondWidth, LeastFirstWidth, FirstWidth);
}

void ColumnsViewController::layOut() {
    const QRect all = view()->rect();
    const bool isCollapsed = all.width() < Theme::CompactWidth;
    if (isCollapsed != m_isCollapsed) {
        if (isCollapsed) {
            m_second->beginDisappearing(Departure::Covered, false);
            m_second->endAppearanceChange();
        }
        m_isCollapsed = isCollapsed;
        m_second->view()->setVisible(!isCollapsed);
        if (!isCollapsed && isAppeared()) {
            m_second->beginAppearing(false);
            m_second->endAppearanceChange();
        }
        if (m_collapseHandler)
            m_collapseHandler();
    }
    m_first->view()->setGeometry(isCollapsed ? all : QRect(0, 0, firstWidth(), all.height()));
    if (!isCollapsed)
        m_second->view()->setGeometry(all.adjusted(firstWidth() + 1, 0, 0, 0));
}
