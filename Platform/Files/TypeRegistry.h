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
inline const QString item = u"public.item"_s;
inline const QString data = u"public.data"_s;
inline const QString directory = u"public.directory"_s;
inline const QString folder = u"public.folder"_s;
inline const QString text = u"public.text"_s;
inline const QString plainText = u"public.plain-text"_s;
inline const QString image = u"public.image"_s;
inline const QString jpeg = u"public.jpeg"_s;
inline const QString png = u"public.png"_s;
inline const QString audio = u"public.audio"_s;
inline const QString movie = u"public.movie"_s;
inline const QString pdf = u"com.adobe.pdf"_s;
inline const QString spreadsheet = u"public.spreadsheet"_s;
inline const QString presentation = u"public.presentation"_s;
inline const QString url = u"public.url"_s;
inline const QString fileUrl = u"public.file-url"_s;
} // namespace TypeIdentifier
