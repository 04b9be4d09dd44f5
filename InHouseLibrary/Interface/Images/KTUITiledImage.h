#pragma once

#include <QImage>
#include <QList>
#include <QRectF>

#include <atomic>

class QPainter;

/// A large picture with copies of half its size, a quarter and so on, so that any part of it is drawn quickly
/// at any scale. Any thread; copies share their data.
class KTUITiledImage {
public:
    KTUITiledImage() = default;
    explicit KTUITiledImage(const QImage &image)
        : m_levels{image} {}

    const QImage &image() const { return m_levels.first(); }
    bool isNull() const { return m_levels.isEmpty() || image().isNull(); }
    int levelsOfDetail() const { return int(m_levels.size()); }
    /// How many a view of so many pixels needs, the picture itself included.
    static int levelsOfDetailFor(const QSize &image, const QSize &viewPixels);
    /// Makes the smaller copies; stops early when `isCancelled` becomes true.
    void addLevels(int count, const std::atomic<bool> &isCancelled);

    /// The picture into `rect`; only what `visible` shows of it is drawn.
    void draw(QPainter &painter, const QRectF &rect, const QRectF &visible) const;
    /// All of it, in exactly so many pixels.
    QImage resized(const QSize &pixels) const;

private:
    const QImage &levelFor(double pixelWidth) const;
    QList<QImage> m_levels;
};
