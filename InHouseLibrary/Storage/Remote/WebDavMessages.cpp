#include "InHouseLibrary/Storage/Remote/WebDavMessages.h"

#include "InHouseLibrary/Foundation/Addresses/KTNSURI.h"
#include "InHouseLibrary/Foundation/Files/KTNSFileAttributes.h"
#include "Platform/Formats/DatePattern.h"
#include "Platform/Formats/HttpDate.h"
#include "Platform/Kernel/Format.h"

#include <QRegularExpression>

#define XML_HEAD R"(<?xml version="1.0" encoding="utf-8" ?>)"

const QByteArray WebDavMessages::propertiesQuery =
    XML_HEAD R"(<D:propfind xmlns:D="DAV:"><D:prop><D:getlastmodified/><D:creationdate/>)"
             R"(<D:getcontentlength/><D:resourcetype/><D:displayname/></D:prop></D:propfind>)";
const QByteArray WebDavMessages::lockRequest =
    XML_HEAD R"(<D:lockinfo xmlns:D="DAV:"><D:lockscope><D:exclusive/></D:lockscope><D:locktype><D:write/>)"
             R"(</D:locktype></D:lockinfo>)";

namespace {
/// The properties that the server has: those that it lacks may stand before them.
KTNSXMLTreeNode::Pointer knownProperties(const KTNSXMLTreeNode &response) {
    for (const auto &child : response.childArray()) {
        if (child->name().compare(u"propstat", Qt::CaseInsensitive) != 0)
            continue;
        const auto status = child->firstChildNamed(u"status"_s);
        if (!status || status->completeContent().contains(u" 200"))
            return child->firstChildNamed(u"prop"_s);
    }
    return nullptr;
}
} // namespace

HttpRequest WebDavMessages::request(const QString &method, const Url &url, const QByteArray &body) {
    HttpRequest request = {.url = url, .method = method, .body = body};
    request.headers.set(u"Content-type"_s, u"application/xml; charset=\"utf-8\""_s);
    return request;
}

QByteArray WebDavMessages::propertyUpdate(const QVariantMap &attributes) {
    static const QRegularExpression xmlName(u"\\A(?!xml)[A-Za-z_][A-Za-z0-9_.-]*\\z"_s);
    QString text = QStringLiteral(XML_HEAD R"(<D:propertyupdate xmlns:D="DAV:"><D:set><D:prop>)");
    static const DatePattern iso(u"yyyy-MM-dd'T'HH:mm:ssZ"_s, u"en_US_POSIX"_s, u"UTC"_s);
    const QVariant date =
        attributes.value(FileAttribute::creationDate, attributes.value(FileAttribute::modificationDate));
    if (date.isValid())
        text += format("<D:creationdate>%@</D:creationdate>", iso.text(date.value<Date>()));
    for (auto entry = attributes.begin(); entry != attributes.end(); ++entry) {
        const QString &key = entry.key();
        if (key != FileAttribute::creationDate && key != FileAttribute::modificationDate &&
            xmlName.match(key).hasMatch())
            text += format("<%@>%@</%@>", key, format("%@", entry.value()).toHtmlEscaped(), key);
    }
    return (text + u"</D:prop></D:set></D:propertyupdate>"_s).toUtf8();
}

KTNSXMLTreeNode::Pointer WebDavMessages::parse(
    const QByteArray &document, const QString &rootName, Error *error) {
    Error problem;
    const auto root = make<KTNSXMLTreeMaker>()->parseXMLData(document, &problem);
    if (problem)
        fail(error, problem);
    const bool isWanted = !problem && root && root->name().compare(rootName, Qt::CaseInsensitive) == 0;
    return isWanted ? root : nullptr;
}

WebDavMessages::Item WebDavMessages::itemOf(const KTNSXMLTreeNode &response) {
    Item item;
    const auto href = response.firstChildNamed(u"href"_s);
    if (const auto address = href ? KTNSURI::URIWithExactString(href->completeContent()) : nullptr) {
        item.path = address->percentEncodedPath();
        // A path alone.
        if (item.path.isNull())
            item.path = href->completeContent().trimmed();
        while (item.path.size() > 1 && item.path.endsWith(u'/'))
            item.path.chop(1);
        const QString name = percentDecodedPath(item.path.mid(item.path.lastIndexOf(u'/') + 1));
        item.attributes.insert(KTNSFileName, name.isEmpty() ? u"/"_s : name);
    }
    const auto properties = knownProperties(response);
    if (!properties)
        return item;
    for (const auto &property : properties->childArray()) {
        const QString name = property->name().toLower();
        const QString text = property->completeContent().trimmed();
        if (name == u"getcontentlength") {
            item.attributes.insert(FileAttribute::size, text.toLongLong());
        } else if (name == u"resourcetype") {
            const auto type = property->firstChild();
            const bool isFolder = type && type->name().compare(u"collection", Qt::CaseInsensitive) == 0;
            item.attributes.insert(
                FileAttribute::type, isFolder ? FileAttribute::typeDirectory : FileAttribute::typeRegular);
        } else if (name == u"creationdate" || name == u"getlastmodified") {
            if (const auto date = readHttpDate(text))
                item.attributes.insert(
                    name == u"creationdate" ? FileAttribute::creationDate : FileAttribute::modificationDate,
                    QVariant::fromValue(*date));
        } else if (name == u"displayname") {
            // Some servers encode it. One that doesn't may have a name that looks so.
            const QString readable =
                text == item.attributes.value(KTNSFileName).toString() ? text : percentDecoded(text);
            if (!readable.isEmpty())
                item.attributes.insert(KTNSFileDisplayName, readable);
        }
    }
    return item;
}

QString WebDavMessages::lockTokenOf(const KTNSXMLTreeNode &prop) {
    const auto discovery = prop.firstChildNamed(u"lockdiscovery"_s);
    const auto lock = discovery ? discovery->firstChildNamed(u"activelock"_s) : nullptr;
    if (!lock)
        return {};
    if (const auto token = lock->firstChildNamed(u"locktoken"_s)) {
        const auto href = token->firstChild();
        return href ? href->completeContent().trimmed() : QString();
    }
    // Some servers tell it here.
    const auto owner = lock->firstChildNamed(u"owner"_s);
    const QString text = owner ? owner->completeContent() : QString();
    const qsizetype start = text.indexOf(u"opaquelocktoken:");
    return start < 0 ? QString() : text.mid(start).section(u';', 0, 0);
}

QString WebDavMessages::refusalIn(const KTNSXMLTreeNode &multistatus) {
    for (const auto &response : multistatus.childArray()) {
        // Of the whole item, or of some properties.
        QList<KTNSXMLTreeNode::Pointer> judged = {response};
        judged += response->childArray();
        for (const auto &node : judged) {
            const auto status = node->firstChildNamed(u"status"_s);
            if (status && !status->completeContent().contains(u" 200"))
                return status->completeContent().trimmed();
        }
    }
    return {};
}
