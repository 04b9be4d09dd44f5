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
    return guid.isNull() ? Record() : Record{{QStringLiteral("guid"), guid}};
}

/// As long as the service counts: in UTF-16.
QString cut(const QString &name, qsizetype longest) {
    if (name.size() <= longest)
        return name;
    QTextBoundaryFinder finder(QTextBoundaryFinder::Grapheme, name);
    finder.setPosition(longest);
    if (const qsizetype end = finder.isAtBoundary() ? longest : finder.toPreviousBoundary(); end > 0)
        return name.left(end);
    // A letter can have any number of marks.
    return name.left(name.at(longest).isLowSurrogate() ? longest - 1 : longest);
}

QString fitted(const QString &given, qsizetype longest) {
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
    if (reader.transformation() & QImageIOHandler::TransformationRotate90)
        size.transpose();
    constexpr int longestSide = std::numeric_limits<qint16>::max();
    if (size.isEmpty() || size.width() > longestSide || size.height() > longestSide)
        return;
    resource.insert(QStringLiteral("width"), size.width());
    resource.insert(QStringLiteral("height"), size.height());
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
    static const QRegularExpression pattern(
        QStringLiteral("\\A[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}\\z"));
    return pattern.match(text).hasMatch();
}

qint64 serviceTimeFromDate(Date date) {
    // A date is a little less or more than the millisecond that it means.
    return qint64(std::floor(date.secondsSince1970() * 1000 + 0.001));
}

Date dateFromServiceTime(qint64 time) {
    return Date::since1970(double(time / 1000));
}

QString mimeTypeOfResource(const QString &fileName) {
    static const QHash<QString, QString> types = {{QStringLiteral("jpg"), QStringLiteral("image/jpeg")},
        {QStringLiteral("jpeg"), QStringLiteral("image/jpeg")},
        {QStringLiteral("png"), QStringLiteral("image/png")},
        {QStringLiteral("gif"), QStringLiteral("image/gif")},
        {QStringLiteral("wav"), QStringLiteral("audio/wav")},
        {QStringLiteral("mp3"), QStringLiteral("audio/mpeg")},
        {QStringLiteral("m4a"), QStringLiteral("audio/mpeg")},
        {QStringLiteral("pdf"), QStringLiteral("application/pdf")}};
    return types.value(Paths::pathExtension(fileName).toLower(), QStringLiteral("application/octet-stream"));
}

Record notebookWithGuid(const QString &guid, const QVariantMap &attributes) {
    Record notebook = recordWithGuid(guid);
    insertName(notebook, QStringLiteral("name"),
        fittedNotebookName(attributes.value(KTNSFileDisplayName).toString()));
    return notebook;
}

std::optional<Record> noteWithGuid(
    const QString &guid, const MappedFile &contents, const QVariantMap &attributes, Error *error) {
    Record note = recordWithGuid(guid);
    insertName(
        note, QStringLiteral("title"), fittedNoteTitle(attributes.value(KTNSFileDisplayName).toString()));
    if (!contents.isNull()) {
        const QByteArray bytes = contents.view();
        if (!bytes.isValidUtf8()) {
            fail(error, Error(CocoaErrorDomain, CocoaError::FileReadCorruptFile,
                            localizedText("Content not an UTF8 string")));
            return std::nullopt;
        }
        note.insert(QStringLiteral("content"), noteDocumentFromText(QString::fromUtf8(bytes)));
    }
    insertTime(note, QStringLiteral("created"), attributes.value(FileAttribute::creationDate));
    insertTime(note, QStringLiteral("updated"), attributes.value(FileAttribute::modificationDate));
    if (attributes.contains(KTNSFileTags))
        note.insert(QStringLiteral("tagGuids"), attributes.value(KTNSFileTags).toList());
    return note;
}

Record resourceWithGuid(
    const QString &guid, const MappedFile &contents, const QString &fileName, const QVariantMap &attributes) {
    Record resource = recordWithGuid(guid);
    if (!contents.isNull()) {
        const QByteArray bytes = contents.toByteArray();
        resource.insert(QStringLiteral("data"),
            Record{{QStringLiteral("bodyHash"), KT_md5Data(bytes)}, {QStringLiteral("size"), bytes.size()},
                {QStringLiteral("body"), bytes}});
        const QString type = mimeTypeOfResource(fileName);
        resource.insert(QStringLiteral("mime"), type);
        if (type.startsWith(u"image/"))
            insertImageSize(resource, bytes);
    }
    Record ofResource{{QStringLiteral("attachment"), true}};
    const QString name = fileName.isNull() ? attributes.value(KTNSFileDisplayName).toString() : fileName;
    insertName(ofResource, QStringLiteral("fileName"), fittedResourceName(name));
    resource.insert(QStringLiteral("attributes"), ofResource);
    return resource;
}

QStringList tagsFromTagGUIDs(EDAMNoteStore &store, const QStringList &guids, Error *error) {
    const NetworkActivity activity;
    QStringList names;
    for (const QString &guid : guids) {
        const auto tag = store.getTag(guid, error);
        if (!tag)
            break;
        if (const QString name = tag->value(QStringLiteral("name")).toString(); !name.isNull())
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
        known.insert(tag.value(QStringLiteral("name")).toString().toLower(),
            tag.value(QStringLiteral("guid")).toString());
    QStringList guids;
    for (const QString &given : names) {
        const QString name = fittedTagName(given);
        QString &guid = known[name.toLower()];
        if (guid.isEmpty()) {
            const auto tag = store.createTag({{QStringLiteral("name"), name}}, error);
            if (!tag)
                break;
            guid = tag->value(QStringLiteral("guid")).toString();
        }
        if (!guid.isEmpty())
            guids.append(guid);
    }
    return guids;
}
