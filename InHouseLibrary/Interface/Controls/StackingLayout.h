#pragma once

#include <QLayout>

#include <memory>
#include <vector>

/// Stacks widgets from the edges of their parent, each beside the one it is anchored to.
class StackingLayout : public QLayout {
public:
    enum class Edge { Top, Bottom, Leading, Trailing, All };
    struct Place {
        Edge edge = Edge::Top;
        /// Stacked before from the same edge; none for the edge itself.
        QWidget *anchor = nullptr;
        QMargins margins = {};
        bool isReadable = false;
    };

    /// The view's own, made if it has none.
    static StackingLayout *of(QWidget *view);
    void add(QWidget *widget, const Place &place);

    void addItem(QLayoutItem *item) override;
    int count() const override { return int(m_entries.size()); }
    QLayoutItem *itemAt(int index) const override;
    QLayoutItem *takeAt(int index) override;
    void setGeometry(const QRect &rect) override;
    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override;
    QSize sizeHint() const override;
    QSize minimumSize() const override;

private:
    struct Entry {
        std::unique_ptr<QLayoutItem> item;
        Place place;
    };
    /// Where each item goes inside `rect`. Answers the height that all of them need.
    int arrange(const QRect &rect, std::vector<QRect> &rects) const;

    std::vector<Entry> m_entries;
};
