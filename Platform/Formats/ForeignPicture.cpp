#include "Platform/Formats/ForeignPicture.h"

#include <QBuffer>
#include <QImageReader>
#include <QPainter>

namespace {
/// Also true of packed ones.
bool isDrawing(const QImageReader &reader) {
    return reader.format().startsWith("svg");
}
} // namespace

QImage pictureIn(const QByteArray &data) {
    QBuffer buffer;
    buffer.setData(data);
    QImageReader reader(&buffer);
    return isDrawing(reader) ? QImage() : reader.read();
}

QSize sizeOfPictureIn(const QByteArray &data) {
    QBuffer buffer;
    buffer.setData(data);
    const QImageReader reader(&buffer);
    if (isDrawing(reader))
        return {};
    const QSize size = reader.size();
    return size.isValid() ? size : pictureIn(data).size();
}

QByteArray jpegOf(const QImage &picture) {
    constexpr int quality = 90;
    QImage opaque = picture;
    if (picture.hasAlphaChannel()) {
        opaque = QImage(picture.size(), QImage::Format_RGB32);
        opaque.fill(Qt::white);
        QPainter(&opaque).drawImage(opaque.rect(), picture);
    }
    QByteArray bytes;
    QBuffer buffer(&bytes);
    buffer.open(QBuffer::WriteOnly);
    return !opaque.isNull() && opaque.save(&buffer, "JPEG", quality) ? bytes : QByteArray();
}
