#pragma once

#include <QPointer>
#include <QWidget>

/// A bar at the top, one at the bottom and what stands between them; over all of it, a sign that something
/// loads. The view owns what it is given.
class KTUITripleView : public QWidget {
public:
    using QWidget::QWidget;
    QWidget *topView() const { return m_top; }
    QWidget *mainView() const { return m_main; }
    QWidget *bottomView() const { return m_bottom; }
    void setTopView(QWidget *view) { replace(m_top, view); }
    void setMainView(QWidget *view) { replace(m_main, view); }
    void setBottomView(QWidget *view) { replace(m_bottom, view); }
    bool isLoadingViewHidden() const { return !m_loading || m_loading->isHidden(); }
    void setLoadingViewHidden(bool isHidden);

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    void replace(QPointer<QWidget> &view, QWidget *newView);
    void layOut();
    QPointer<QWidget> m_top, m_main, m_bottom;
    QWidget *m_loading = nullptr;
};
