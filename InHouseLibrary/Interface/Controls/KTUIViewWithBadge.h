#pragma once

#include "Platform/Interface/InterfaceImage.h"

#include <QPointer>
#include <QWidget>

/// A count or a short text on a rounded ground.
class KTUIBadgeView : public QWidget {
public:
    explicit KTUIBadgeView(QWidget *parent = nullptr);
    const QString &badgeText() const { return m_text; }
    void setBadgeText(const QString &text);
    /// In place of the drawn ground.
    const InterfaceImage &badgeImage() const { return m_image; }
    void setBadgeImage(const InterfaceImage &image);
    // Around the text.
    void setLabelInsets(int x, int y);
    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    QString m_text;
    InterfaceImage m_image;
    int m_xInset = 5, m_yInset = 5;
};

/// A view with a badge on one of its corners or edges. The badge takes room of the view's parent, so that it
/// isn't cut off.
class KTUIViewWithBadge : public QWidget {
public:
    explicit KTUIViewWithBadge(QWidget *contentView = nullptr, QWidget *parent = nullptr);
    ~KTUIViewWithBadge() override;
    QWidget *contentView() const { return m_content; }
    /// The view owns it and deletes the previous one.
    void setContentView(QWidget *view);

    QWidget *badgeView() const { return m_badge; }
    /// One of the caller's; it passes to this view.
    void setBadgeView(QWidget *badge);
    bool hasCustomBadgeView() const;
    // These bring back the usual badge.
    void setBadgeText(const QString &text);
    void setBadgeImage(const InterfaceImage &image);
    /// Empty while there is a badge of the caller's.
    QString badgeText() const;
    /// On which edges the badge's centre lies; on none, in the middle.
    Qt::Alignment badgeAlignment() const { return m_alignment; }
    void setBadgeAlignment(Qt::Alignment alignment);
    QPointF badgeCenterForBounds(const QRectF &bounds) const;
    QSize sizeHint() const override;

protected:
    bool event(QEvent *event) override;

private:
    KTUIBadgeView *usualBadge();
    void layOut();
    QPointer<QWidget> m_content, m_badge;
    Qt::Alignment m_alignment = Qt::AlignCenter;
};
