#include "Platform/Formats/ForeignPicture.h"

#include <QBuffer>
#include <QImageReader>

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
