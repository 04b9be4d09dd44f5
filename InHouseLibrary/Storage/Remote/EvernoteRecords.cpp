/*
 * Translates between the app's files, names, dates and tags and the records that a note service
 * takes. The fitted...() functions bring names into the form that the service accepts, and lookups
 * elsewhere use the same functions so that they compare like with like. The functions that build
 * records put in only the fields for which they have a value, so one record serves for making
 * something new, without a GUID, and for changing something, with one. The two functions for tags
 * are the ones here that call the service themselves.
 */
#include "InHouseLibrary/Storage/Remote/EvernoteRecords.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Network/KTUINetworkActivityManager.h"
#include "InHouseLibrary/Foundation/Values/DataExtensions.h"
#include "InHouseLibrary/Storage/Remote/EvernoteContent.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/Values.h"

#include <QBuffer>
#include <QHash>
#include <QImageReader>
#include <QRegularExpression>
#include <QTextBoundaryFinder>

#include <cmath>
#include <limits>

namespace {
using Record = EDAMNoteStore::Record;

constexpr qsizetype longestTitle = 255, longestNotebookName = 100, longestTagName = 100,
                    longestAttribute = 4096;

Record recordWithGuid(const QString &guid) {
    return guid.isNull() ? Record() : Record{{u"guid"_s, guid}};
}

/// As long as the service counts: in UTF-16.
QString cut(const QString &name, qsizetype longest) {
    if (name.size() <= longest)
        return name;
    QTextBoundaryFinder finder(QTextBoundaryFinder::Grapheme, name);
    // If the limit falls inside a letter made of several units, the cut moves back to before that
    // letter. With a limit of 100 and an emoji in units 99 and 100, 99 units remain.
    finder.setPosition(longest);
    if (const qsizetype end = finder.isAtBoundary() ? longest : finder.toPreviousBoundary(); end > 0)
        return name.left(end);
    // A letter can have any number of marks.
    return name.left(name.at(longest).isLowSurrogate() ? longest - 1 : longest);
}

QString fitted(const QString &given, qsizetype longest) {
    // Composing comes first because it can change the length. Blanks are trimmed before the cut,
    // so that they don't use up the limit, and again after it, as the cut can leave one at the
    // end. A name of blanks alone becomes empty, and insertName() then leaves it out.
    QString name = given.normalized(QString::NormalizationForm_C);
    for (QChar &character : name)
        if (character.category() == QChar::Other_Control || character.category() == QChar::Separator_Line ||
            character.category() == QChar::Separator_Paragraph)
            character = u' ';
    return cut(name.trimmed(), longest).trimmed();
}

/// Without one, the service keeps the name that it has.
void insertName(Record &record, const QString &field, const QString &name) {
    if (!name.isEmpty())
        record.insert(field, name);
}

void insertTime(Record &record, const QString &field, const QVariant &date) {
    if (isDate(date))
        record.insert(field, serviceTimeFromDate(date.value<Date>()));
}

void insertImageSize(Record &resource, const QByteArray &contents) {
    QBuffer buffer;
    buffer.setData(contents);
    QImageReader reader(&buffer);
    QSize size = reader.size();
    // The flag is also part of the turns by 270 degrees and of the mirrored ones. A photo stored
    // as 4000 by 3000 with such a turn is shown, and recorded, as 3000 by 4000.
    if (reader.transformation() & QImageIOHandler::TransformationRotate90)
        size.transpose();
    constexpr int longestSide = std::numeric_limits<qint16>::max();
    // Contents that can't be read as an image have an empty size. Such a size, or a side above
    // 32767, is left out of the record; the resource goes without it.
    if (size.isEmpty() || size.width() > longestSide || size.height() > longestSide)
        return;
    resource.insert(u"width"_s, size.width());
    resource.insert(u"height"_s, size.height());
}
} // namespace

QString fittedNotebookName(const QString &name) {
    return fitted(name, longestNotebookName);
}

QString fittedNoteTitle(const QString &title) {
    return fitted(title, longestTitle);
}

QString fittedResourceName(const QString &name) {
    return fitted(name, longestAttribute);
}

QString fittedTagName(const QString &name) {
    // Commas part the names of several.
    return fitted(QString(name).replace(u',', u' '), longestTagName);
}

bool isEvernoteGuid(const QString &text) {
    // Capital letters don't count, and the pattern has to cover the whole text: a GUID with a line
    // end after it is a name.
    static const QRegularExpression pattern(
        u"\\A[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}\\z"_s);
    return pattern.match(text).hasMatch();
}

qint64 serviceTimeFromDate(Date date) {
    // A date is a little less or more than the millisecond that it means.
    return qint64(std::floor(date.secondsSince1970() * 1000 + 0.001));
}

Date dateFromServiceTime(qint64 time) {
    // The division is one of whole numbers and drops the milliseconds: 5123 becomes 5 seconds. A
    // time that went to the service and back can therefore differ from the date it came from.
    return Date::since1970(double(time / 1000));
}

QString mimeTypeOfResource(const QString &fileName) {
    static const QHash<QString, QString> types = {{u"jpg"_s, u"image/jpeg"_s}, {u"jpeg"_s, u"image/jpeg"_s},
        {u"png"_s, u"image/png"_s}, {u"gif"_s, u"image/gif"_s}, {u"wav"_s, u"audio/wav"_s},
        {u"mp3"_s, u"audio/mpeg"_s}, {u"m4a"_s, u"audio/mpeg"_s}, {u"pdf"_s, u"application/pdf"_s}};
    // The case of the extension doesn't matter, and an unknown one gives the general type for
    // bytes.
    return types.value(Paths::pathExtension(fileName).toLower(), u"application/octet-stream"_s);
}

Record notebookWithGuid(const QString &guid, const QVariantMap &attributes) {
    Record notebook = recordWithGuid(guid);
    insertName(notebook, u"name"_s, fittedNotebookName(attributes.value(KTNSFileDisplayName).toString()));
    return notebook;
}

std::optional<Record> noteWithGuid(
    const QString &guid, const MappedFile &contents, const QVariantMap &attributes, Error *error) {
    Record note = recordWithGuid(guid);
    insertName(note, u"title"_s, fittedNoteTitle(attributes.value(KTNSFileDisplayName).toString()));
    // Null contents leave the field out, for a change of title, dates or tags alone. Bytes that
    // aren't UTF-8 fail here, before a lossy conversion could put replacement characters into the
    // note.
    if (!contents.isNull()) {
        const QByteArray bytes = contents.view();
        if (!bytes.isValidUtf8()) {
            fail(error, Error(CocoaErrorDomain, CocoaError::FileReadCorruptFile,
                            localizedText("Content not an UTF8 string")));
            return std::nullopt;
        }
        note.insert(u"content"_s, noteDocumentFromText(QString::fromUtf8(bytes)));
    }
    insertTime(note, u"created"_s, attributes.value(FileAttribute::creationDate));
    insertTime(note, u"updated"_s, attributes.value(FileAttribute::modificationDate));
    // An empty list is put in as well, unlike a missing one: "no tags" and "nothing said about
    // tags" are different.
    if (attributes.contains(KTNSFileTags))
        note.insert(u"tagGuids"_s, attributes.value(KTNSFileTags).toList());
    return note;
}

Record resourceWithGuid(
    const QString &guid, const MappedFile &contents, const QString &fileName, const QVariantMap &attributes) {
    Record resource = recordWithGuid(guid);
    if (!contents.isNull()) {
        const QByteArray bytes = contents.toByteArray();
        // The hash is what notes refer to their files by, so it has to be that of exactly these
        // bytes.
        resource.insert(u"data"_s,
            Record{{u"bodyHash"_s, KT_md5Data(bytes)}, {u"size"_s, bytes.size()}, {u"body"_s, bytes}});
        const QString type = mimeTypeOfResource(fileName);
        resource.insert(u"mime"_s, type);
        if (type.startsWith(u"image/"))
            insertImageSize(resource, bytes);
    }
    Record ofResource{{u"attachment"_s, true}};
    // The display name stands in for a missing file name, but the type above depends on the file
    // name alone.
    const QString name = fileName.isNull() ? attributes.value(KTNSFileDisplayName).toString() : fileName;
    insertName(ofResource, u"fileName"_s, fittedResourceName(name));
    resource.insert(u"attributes"_s, ofResource);
    return resource;
}

QStringList tagsFromTagGUIDs(EDAMNoteStore &store, const QStringList &guids, Error *error) {
    const NetworkActivity activity;
    QStringList names;
    for (const QString &guid : guids) {
        const auto tag = store.getTag(guid, error);
        // The names found so far are answered even then, so only the error tells a short list from
        // a complete one.
        if (!tag)
            break;
        if (const QString name = tag->value(u"name"_s).toString(); !name.isNull())
            names.append(name);
    }
    return names;
}

QStringList tagGUIDsFromTags(EDAMNoteStore &store, const QStringList &names, Error *error) {
    const NetworkActivity activity;
    const auto tags = store.listTags(error);
    if (!tags)
        return {};
    // The service has no two whose names differ only in the case of letters.
    QHash<QString, QString> known;
    for (const Record &tag : *tags)
        known.insert(tag.value(u"name"_s).toString().toLower(), tag.value(u"guid"_s).toString());
    QStringList guids;
    for (const QString &given : names) {
        const QString name = fittedTagName(given);
        // A reference into the table: an unknown name gets an empty entry, which the GUID of the
        // new tag fills below. For "Home" and "home", one tag is made and its GUID is answered
        // twice.
        QString &guid = known[name.toLower()];
        if (guid.isEmpty()) {
            const auto tag = store.createTag({{u"name"_s, name}}, error);
            if (!tag)
                break;
            guid = tag->value(u"guid"_s).toString();
        }
        if (!guid.isEmpty())
            guids.append(guid);
    }
    return guids;
}
