#pragma once

#include "InHouseLibrary/Interface/Images/AnimatedImage.h"
#include "Platform/Interface/InterfaceImage.h"

#include <QColor>
#include <QPainterPath>
#include <QVariantMap>
#include <QWidget>

#include <array>
#include <memory>

class Url;

/// Hears how the loading of a picture ended. On the main thread.
class KTUILoadImageDelegate {
public:
    virtual ~KTUILoadImageDelegate() = default;
    /// Null when what came is no picture.
    virtual void imageDidLoad(const QString &name, const QImage &image) = 0;
    virtual void failedToLoadImageNamed(const QString &name) = 0;
};

/// Draws pictures and computes where they go. Everything that takes no widget may be called from any thread.
///
/// Sizes are in points; a picture's density (devicePixelRatio) says how many pixels make one, and results
/// keep that of the picture they come from. A null picture gives a null one.
struct KTUIImageUtilities {
    enum class Orientation { Up, Down, Left, Right };
    /// How a picture lies on a larger ground.
    struct Placement {
        QSizeF border = {0, 0};
        /// Fills the border; invisible leaves it free.
        QColor borderColor = Qt::transparent;
        Qt::Alignment alignment = Qt::AlignCenter;
        /// How the picture is turned before.
        Orientation orientation = Orientation::Up;
    };

    /// Lets Qt read pictures of up to 134 megapixels, in place of 33. Called once, at start.
    static void allowLargePictures();

    // Fitting. The border is left free on every side; the aspect ratio is width by height.
    static QSizeF sizeThatFits(const QSizeF &box, double aspectRatio, const QSizeF &border = {0, 0});
    static QSizeF sizeThatFits(const QSizeF &box, const QImage &image, const QSizeF &border = {0, 0});
    /// An image that stretches fills the box.
    static QSizeF sizeThatFits(const QSizeF &box, const InterfaceImage &image, const QSizeF &border = {0, 0});
    /// Where a size that fits begins in its box.
    static QPointF originOfFittingSize(const QSizeF &size, const QSizeF &box, const QSizeF &border = {0, 0},
        Qt::Alignment alignment = Qt::AlignCenter);

    /// Transparent. A density of 0 means the main screen's.
    static QImage emptyImage(const QSizeF &size, double density = 1);
    /// Radii of the corners from the top left one, clockwise, each at most half the rectangle.
    static QPainterPath roundedRect(const QRectF &rect, const std::array<double, 4> &radii);

    // Resizing and placing.
    static QImage resizedImage(const QImage &image, const QSizeF &size, const Placement &placement);
    static QImage resizedImage(const QImage &image, const QSizeF &size) {
        return resizedImage(image, size, Placement());
    }
    /// Of its own size on another canvas.
    static QImage resizedCanvasForImage(const QImage &image, const QSizeF &size, const Placement &placement);
    /// With a stretched frame around it.
    static QImage resizedImage(
        const QImage &image, const QSizeF &size, const InterfaceImage &frameImage, double frameWidth);
    static QImage imageByExtractingRect(const QRectF &rect, const QImage &image);
    /// Scaled to fit the size, on a ground.
    static QImage imageByExtractingRect(const QRectF &rect, const QImage &image, const QSizeF &size,
        const QColor &backgroundColor, Qt::Alignment alignment = Qt::AlignCenter);
    static QImage rotatedImage(const QImage &image, Orientation orientation);
    /// All above each other, in the size of the first.
    static QImage mergeImages(const QList<QImage> &images);

    // Shapes.
    /// An invalid colour leaves its part out.
    struct RoundedShape {
        double leftRadius = 0, rightRadius = 0;
        double strokeWidth = 0;
        QColor strokeColor = {}, fillColor = {};
    };
    static QImage roundedSquareImageWithSize(const QSizeF &size, const RoundedShape &shape);
    struct ButtonShape {
        double radius = 0;
        QColor color;
        double borderWidth = 0;
        QColor borderColor = {};
        bool hasGloss = false;
    };
    static QImage buttonImageWithSize(const QSizeF &size, const ButtonShape &shape, double density = 0);
    static QImage gradientImageWithSize(const QSizeF &size, const QColor &bottom, const QColor &top);
    static QImage grayscaleGradientImageWithSize(const QSizeF &size, double bottom, double top);
    /// A soft frame, for what lies over it. Null without a border.
    static QImage shadowImageWithSize(const QSizeF &size, double borderWidth);
    /// A key of a keyboard that stretches.
    static InterfaceImage keyboardKeyImageWithSize(const QSizeF &size);
    static InterfaceImage keyboardKeyImageWithSize(
        const QSizeF &size, const QColor &keyColor, const QColor &keyShadowColor);
    /// Null when the data is too long for a code. Each square of it has `zoom` pixels.
    static QImage QRCodeImageForData(const QByteArray &data, int zoom);

    // Decoration.
    /// What lies beneath the picture when it stands on a mirror.
    static QImage reflectedImage(const QImage &image, double height);
    static QImage imageClippingImage(const QImage &image, const QRectF &ellipse);
    static QImage imageClippingImage(const QImage &image, double roundedCornerRadius);
    static QImage iconifyImage(const QImage &image) { return imageClippingImage(image, 10.0); }
    static QImage imageAddingGlossOnImage(const QImage &image, double roundedCornerRadius);
    static QImage imageWithBackgroundColor(const QImage &image, const QColor &backgroundColor);
    static QImage colorizeImage(const QImage &image, const QColor &color);
    /// A label on a dark ground, 15 points from the edges that it is aligned with. What is too long for one
    /// line loses its end.
    static QImage imageWithText(const QImage &image, const QString &text, const QColor &textColor,
        Qt::Alignment alignment = Qt::AlignRight | Qt::AlignTop);

    // What the camera wrote into a JPEG picture, its embedded small copy included ("Thumbnail"). Empty when
    // there is nothing; what is damaged is logged and left out.
    static QVariantMap exifDictionaryFromJpegData(const QByteArray &data);
    /// The segment that holds it.
    static QByteArray exifDataFromJpegData(const QByteArray &data);
    static QVariantMap exifDictionaryFromExifData(const QByteArray &data);
    /// How the picture is to be turned: 0 not at all, 1 by half, 2 to the left, 3 to the right; 4 to 7 the
    /// same, mirrored.
    static int imageOrientationFromExifOrientation(double orientation);

    /// A part of a widget, all of it by default, fitted into a size, its own by default. Main thread.
    static QImage imageForView(QWidget *view, const QRect &selection = {}, const QSizeF &size = {},
        Qt::Alignment alignment = Qt::AlignCenter);

    /// Of blue, green, red and alpha the smallest and the largest value, from 0 to 1. Empty for no picture.
    static QList<float> rgbaMinMaxForImage(const QImage &image);

    /// Without frames when it can't be read. Of one that would need too much memory, only the first.
    static AnimatedImage animatedImageWithContentsOfGIFURL(const Url &url);
    /// Looks among the library's pictures and in the web cache, then fetches the address that the name is.
    /// What is there already is told before this returns. Main thread.
    static void loadImageFile(const QString &name, const std::weak_ptr<KTUILoadImageDelegate> &delegate);
};
