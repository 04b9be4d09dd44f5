#pragma once

#include <QStringList>

/// The kinds of sound files that memos can be, by their extensions and by the types under which programs hand
/// them about. Null where there is none.
namespace MemoFormats {

const QStringList &recognizedFileExtensions();
const QStringList &recognizedUTIs();
bool fileExtensionIsRecognized(const QString &extension);
bool UTIIsRecognized(const QString &type);
QString fileExtensionForUTI(const QString &type);
QString UTIForFileExtension(const QString &extension);

} // namespace MemoFormats
