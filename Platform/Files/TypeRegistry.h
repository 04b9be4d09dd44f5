#pragma once

#include <QString>
#include <QStringList>

/// Which file-name extension, type identifier and MIME type belong together, and which type is a kind of
/// which. Letters' case doesn't count in questions. Unknown ones are answered with a null text or an empty
/// list.
namespace TypeRegistry {
/// The identifier that stands for files with this extension.
QString typeForExtension(const QString &extension);
QStringList typesForExtension(const QString &extension);
QString preferredExtension(const QString &type);
/// The preferred one first; without those of the types that are a kind of this one.
QStringList extensionsForType(const QString &type);
QString preferredMimeType(const QString &type);
QString typeForMimeType(const QString &mimeType);
/// The type itself, then all that it is a kind of.
QStringList typeTree(const QString &type);
/// Whether `type` is `general` or a kind of it.
bool conforms(const QString &type, const QString &general);
} // namespace TypeRegistry

namespace TypeIdentifier {
inline const QString item = QStringLiteral("public.item");
inline const QString data = QStringLiteral("public.data");
inline const QString directory = QStringLiteral("public.directory");
inline const QString folder = QStringLiteral("public.folder");
inline const QString text = QStringLiteral("public.text");
inline const QString plainText = QStringLiteral("public.plain-text");
inline const QString image = QStringLiteral("public.image");
inline const QString jpeg = QStringLiteral("public.jpeg");
inline const QString png = QStringLiteral("public.png");
inline const QString audio = QStringLiteral("public.audio");
inline const QString movie = QStringLiteral("public.movie");
inline const QString pdf = QStringLiteral("com.adobe.pdf");
inline const QString spreadsheet = QStringLiteral("public.spreadsheet");
inline const QString presentation = QStringLiteral("public.presentation");
inline const QString url = QStringLiteral("public.url");
inline const QString fileUrl = QStringLiteral("public.file-url");
} // namespace TypeIdentifier
