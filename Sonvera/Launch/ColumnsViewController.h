#pragma once

#include "Platform/Interface/ViewController.h"

/// Two screens side by side, or, in a narrow window, the first alone.
class ColumnsViewController : public ViewController {
public:
    void init(const std::shared_ptr<ViewController> &first, const std::shared_ptr<ViewController> &second);

    bool isCollapsed() const { return m_isCollapsed; }
    /// Called after each change of isCollapsed().
    void setCollapseHandler(std::function<void()> handler) { m_collapseHandler = std::move(handler); }

    /// While both navigation bars are.
    void setBarsRed(bool areRed);

protected:
    QWidget *loadView() override;
    QList<std::shared_ptr<ViewController>> seenChildren() const override;

private:
    class Frame;
    void layOut();
    int firstWidth();

    std::shared_ptr<ViewController> m_first, m_second;
    std::function<void()> m_collapseHandler;
    bool m_isCollapsed = false, m_areBarsRed = false;
};
