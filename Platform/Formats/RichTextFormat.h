#pragma once

#include <QByteArray>
#include <QString>

/// The text of an RTF document, without its looks. Null when it isn't one.
QString textFromRichTextFormat(const QByteArray &data);
