#pragma once

#include "InHouseLibrary/Interface/Images/AnimatedImage.h"
#include "InHouseLibrary/Interface/Images/KTUITiledImage.h"
#include "Platform/Interface/Animation.h"
#include "Platform/Kernel/MainLoop.h"

#include <QWidget>

class KTUIImageView;
class QTouchEvent;

/// Hears how the user moves a picture.
class KTUIImageViewDelegate {
public:
    virtual ~KTUIImageViewDelegate() = default;
    virtual void imageViewDidZoom(KTUIImageView *) {}
    virtual void imageViewDidScroll(KTUIImageView *) {}
};

/// One picture, however large, that can be zoomed and moved: by fingers, mouse wheel, touch pad and keys.
///
/// At its smallest it is shown whole, at its largest in its own resolution. A double click goes to and fro.
/// It can be copied from its menu.
class KTUIImageView : public QWidget {
public:
    explicit KTUIImageView(const QImage &image = {}, QWidget *parent = nullptr);
    ~KTUIImageView() override;
    void setDelegate(std::weak_ptr<KTUIImageViewDelegate> delegate) { m_delegate = std::move(delegate); }

    const QImage &image() const { return m_image; }
    void setImage(const QImage &image);
    /// Starts at once; shown in its own resolution.
    void setAnimatedImage(const AnimatedImage &image);
    void startAnimating();
    void stopAnimating();
    bool isAnimating() const { return m_frameTimer.isValid(); }
    /// Stands in for the picture until that is loaded.
    const QImage &thumbnailImage() const { return m_thumbnail; }
    void setThumbnailImage(const QImage &image);
    /// Whether the picture is shown as sharp as the view can show it.
    bool isLoaded() const { return m_isLoaded; }
    bool isCopyMenuEnabled() const { return m_isCopyMenuEnabled; }
    void setCopyMenuEnabled(bool isEnabled) { m_isCopyMenuEnabled = isEnabled; }

    /// Points for each point of the picture.
    double realZoomScale() const { return m_zoom; }
    void setRealZoomScale(double scale) { zoomTo(scale, QRectF(rect()).center(), false); }
    double minimumZoomScale() const { return std::min(contentFullScreenZoomScale(), 1.0); }
    double maximumZoomScale() const { return std::max(contentFullScreenZoomScale(), 1.0); }
    /// Where the whole picture just fits.
    double contentFullScreenZoomScale() const;
    /// The picture's place on the ground that is scrolled; the size is the ground's.
    QRectF contentRectForZoomScale(double scale) const;
    /// What would be seen of the picture, in its points.
    QRectF zoomRectForScale(double scale, const QPointF &center) const;
    QRectF displayedImageRect() const;

    QSize sizeHint() const override { return {400, 300}; }

protected:
    bool event(QEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    struct Loading;
    QSizeF imageSize() const;
    /// Where the picture is now.
    QRectF imageRect() const;
    void load();
    /// The place under `anchor` stays there.
    void zoomTo(double scale, const QPointF &anchor, bool animated);
    void applyZoom(double scale, const QPointF &anchor, const QPointF &imagePoint);
    void toggleZoom(const QPointF &place);
    void scrollBy(const QPointF &way);
    void clampOffset();
    bool touchEvent(QTouchEvent *event);
    void showNextFrame();
    void copy() const;
    void showCopyMenu(const QPoint &globalPosition);

    std::weak_ptr<KTUIImageViewDelegate> m_delegate;
    QImage m_image, m_thumbnail;
    KTUITiledImage m_tiled;
    // Of exactly the size in which the whole picture fits.
    QImage m_copy;
    std::shared_ptr<Loading> m_loading;
    AnimatedImage m_animated;
    qsizetype m_frame = 0;
    Timer m_frameTimer, m_longPress;
    Animation m_animation;
    double m_zoom = 1;
    // The ground's point at the view's corner.
    QPointF m_offset;
    QPointF m_lastPosition, m_tapPosition;
    double m_lastTap = -10;
    bool m_isLoaded = true, m_isCopyMenuEnabled = true, m_isDragging = false, m_isTap = false;
};
