#pragma once

#include <QImage>

// Pictures that came inside a file, maybe from somebody else. Drawings (SVG) are unreadable here: they show
// any picture file on this computer that they name, and it would be sent on with the memo.

QImage pictureIn(const QByteArray &data);
/// Invalid for what is no picture. Mostly without decoding it.
QSize sizeOfPictureIn(const QByteArray &data);
/// What is transparent becomes white, which the format can't leave out. Null on failure.
QByteArray jpegOf(const QImage &picture);
