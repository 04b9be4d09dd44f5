#pragma once

#include <QString>

/// An SVG picture that consists of the picture file at `path`.
inline QByteArray drawingNaming(const QString &path) {
    return "<svg xmlns='http://www.w3.org/2000/svg' xmlns:xlink='http://www.w3.org/1999/xlink' width='64' "
           "height='48'><image width='64' height='48' xlink:href='" +
           path.toUtf8() + "'/></svg>";
}
