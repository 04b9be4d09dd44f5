/*
 * Answers PROPFIND and PROPPATCH, which read and change the properties of items, with a
 * multistatus document. For PROPFIND, readWish turns the body into a PropertyWish, a walker
 * supplies the items and propertiesOfItem writes one response for each. PROPPATCH first sorts all
 * the requested changes and touches the store only if none is refused. Both build the complete
 * document before they reply, so that a failure on the way can still choose another status.
 */
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Formats/KTNSXMLTree.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Server/KTNSWebDAVFileServer.h"
#include "InHouseLibrary/Storage/KTNSFileSystemWalker.h"
#include "Platform/Formats/HttpDate.h"

/// What a client wants to know of an item.
struct PropertyWish {
    enum class Kind { All, Names, Listed };
    Kind kind = Kind::All;
    // Filled only for Listed; the other kinds take their names from fixed lists.
    QStringList names;
};

namespace {
// Leaves "multistatus" open, so whoever uses it must append the closing tag. The ns0 prefix is
// needed by the dates in propertiesOfItem.
const QString documentStart = u"<?xml version=\"1.0\" encoding=\"utf-8\" ?><D:multistatus xmlns:D=\"DAV:\" "
                              "xmlns:ns0=\"urn:uuid:c2f41010-65b3-11d1-a29f-00aa00c14882/\">"_s;
const QString supportedLock = u"<D:supportedlock><D:lockentry><D:lockscope><D:exclusive/></"
                              "D:lockscope><D:locktype><D:write/></D:locktype>"
                              "</D:lockentry></D:supportedlock>"_s;

// One group of properties that share a status; a response may hold several.
QString statusPart(const QString &properties, const char *status) {
    return format("  <D:propstat><D:prop>\n%@\n  </D:prop><D:status>HTTP/1.1 %@</D:status></D:propstat>\n",
        properties, status);
}

/// The wish that "propfind" holds; nothing for one that isn't known.
std::optional<PropertyWish> readWish(const KTNSXMLTreeNode &propfind) {
    using Kind = PropertyWish::Kind;
    // An empty "propfind" counts as a wish for all properties, just as a request without a body
    // does.
    const auto wish = propfind.firstChild();
    if (!wish || wish->name() == u"allprop")
        return PropertyWish();
    if (wish->name() == u"propname")
        return PropertyWish{Kind::Names, {}};
    if (wish->name() != u"prop")
        return {};
    PropertyWish result{Kind::Listed, {}};
    for (const auto &property : wish->childArray())
        if (!property->name().isEmpty())
            result.names.append(property->name());
    // A name asked for twice is answered once, and doesn't count twice towards the limit below.
    result.names.removeDuplicates();
    // They stand in the answer once for every file.
    constexpr qsizetype mostCharacters = 4096;
    // The length includes one space between names. A longer list gives nothing, which the caller
    // answers as a bad request.
    return result.names.join(u' ').size() <= mostCharacters ? std::optional(result) : std::nullopt;
}

// Falls back for an attribute that is missing as well as for one that holds no date.
Date dateOf(const QVariantMap &attributes, const QString &key, Date otherwise) {
    const QVariant value = attributes.value(key);
    return isDate(value) ? value.value<Date>() : otherwise;
}
} // namespace

void KTNSWebDAVFileServer::startProcessingPropfind(const Request &request, const Connection &connection) {
    const Url url = localURLForRemoteURL(request->url());
    if (fileManager()->attributesOfItemAtURL(url).isEmpty())
        return replyNotFound(request, connection);
    const QString depth = request->valueForHeaderName(u"Depth"_s);
    // A missing Depth is refused too, as is "infinity": an answer for a whole tree would have no
    // bound.
    if (depth != u"0" && depth != u"1")
        return replyWithPage(
            connection, 403, u"<html><body><h1>Frobidden:</h1><br/>Forbidden depth</body></html>"_s);
    std::optional<PropertyWish> wish = PropertyWish();
    if (!request->bodyData().isEmpty()) {
        const auto propfind = elementInBody(request, u"propfind");
        // A body that holds no "propfind" ends as a bad request, unlike an empty body, which keeps
        // the default wish.
        wish = propfind ? readWish(*propfind) : std::nullopt;
    }
    if (!wish)
        return replyBadRequest(connection);

    QString document = documentStart;
    KTNSFileSystemWalker walker(fileManager(), url, depth == u"1");
    QVariantMap attributes;
    // The loop ends on a null address, which comes at the end of the list but also after a
    // failure; only walker.error() tells the two apart.
    while (const Url item = walker.nextFileAndAttributes(&attributes))
        document += propertiesOfItem(item, attributes, *wish);
    // Who mirrors the folder would delete what a shorter list leaves out.
    if (walker.error()) {
        logger()->error("Could not list %@ (%@)", url, walker.error().localizedDescription());
        return void(connection->replyWithStatusCode(503));
    }
    document += u"</D:multistatus>"_s;
    logger()->debug("%p: Answering PROPFIND:\n%@\n", static_cast<const void *>(connection.get()), document);
    replyWithXML(connection, 207, document);
}

QString KTNSWebDAVFileServer::propertiesOfItem(
    const Url &item, const QVariantMap &attributes, const PropertyWish &wish) {
    const bool isFolder = FileAttribute::isFolder(attributes);
    const QString path = remotePathFromLocalURL(item);
    // Also the fallback for the creation date, so an item without either date shows 1970 for both.
    const Date modified = dateOf(attributes, FileAttribute::modificationDate, Date::since1970(0));
    const auto dated = [](const QString &name, Date date) {
        return format("<D:%@ ns0:dt=\"dateTime.rfc1123\">%@</D:%@>", name, httpDateText(date), name);
    };
    const auto sized = [&](const QString &name, quint64 size) {
        return format("<D:%@>%qu</D:%@>", name, size, name);
    };
    /// Null for one that there isn't.
    const auto property = [&](const QString &name) -> QString {
        // Each branch returns a complete element with its value. Text from the store has to be
        // escaped here, since the results are joined into the document as they are.
        if (name == u"creationdate")
            return dated(name, dateOf(attributes, FileAttribute::creationDate, modified));
        if (name == u"displayname") {
            const QString displayName = attributes.value(KTNSFileDisplayName).toString();
            return format("<D:displayname>%@</D:displayname>",
                (displayName.isNull() ? item.lastPathComponent() : displayName).toHtmlEscaped());
        }
        if (name == u"resourcetype")
            return isFolder ? u"<D:resourcetype><D:collection/></D:resourcetype>"_s : u"<D:resourcetype/>"_s;
        if (name == u"getcontentlength")
            return isFolder ? u"<D:getcontentlength/>"_s
                            : sized(name, attributes.value(FileAttribute::size).toULongLong());
        if (name == u"getlastmodified")
            return dated(name, modified);
        if (name == u"quota-available-bytes" || name == u"quota-used-bytes") {
            // These figures are for the file system that holds the item, not for the item itself.
            // Used space is the total less the free space: 1000 in all with 400 free gives 600.
            const QVariantMap system = fileManager()->attributesOfFileSystemForURL(item);
            const quint64 free = system.value(FileAttribute::systemFreeSize).toULongLong();
            const quint64 used = system.value(FileAttribute::systemSize).toULongLong() - free;
            return system.isEmpty() ? u""_s : sized(name, name == u"quota-used-bytes" ? used : free);
        }
        if (name == u"supportedlock")
            return supportedLock;
        // Locks are kept under the client's address, not the store's, so the path is taken from
        // the remote one.
        if (name == u"lockdiscovery")
            return lockDiscovery(lockPath(Url::fromString(path)));
        return {};
    };

    // What an unspecific wish gets. The quota properties are left out of both lists and are
    // answered only when listed by name, so the file system isn't asked for every item.
    static const QStringList ofFolders = {
        "creationdate", "displayname", "resourcetype", "supportedlock", "lockdiscovery"};
    static const QStringList ofFiles = {"creationdate", "displayname", "resourcetype", "getcontentlength",
        "getlastmodified", "supportedlock", "lockdiscovery"};
    QString found, missing;
    for (const QString &name : wish.kind == PropertyWish::Kind::Listed ? wish.names
                               : isFolder                              ? ofFolders
                                                                       : ofFiles) {
        // A wish for names gets empty elements without looking up a value, so nothing can be
        // missing then.
        const QString value =
            wish.kind == PropertyWish::Kind::Names ? format("<D:%@/>", name) : property(name);
        // Null sends a name to the 404 group. A wish for "displayname" and an unknown "foo" gives
        // one 200 part with the first and one 404 part with the second.
        if (value.isNull())
            missing += format("<D:%@/>", name);
        else
            found += value;
    }
    return format("<D:response><D:href>%@</D:href>\n", path.toHtmlEscaped()) + statusPart(found, "200 OK") +
           (missing.isEmpty() ? QString() : statusPart(missing, "404 Not Found")) + u"</D:response>\n"_s;
}

void KTNSWebDAVFileServer::startProcessingProppatch(const Request &request, const Connection &connection) {
    const Url url = localURLForRemoteURL(request->url());
    if (fileManager()->attributesOfItemAtURL(url).isEmpty())
        return replyNotFound(request, connection);
    // Checked before the body is parsed, so a client without the token learns of the lock even if
    // its body is malformed.
    if (isLocked(request->url(), request))
        return void(connection->replyWithStatusCode(423));
    const auto root = elementInBody(request, u"propertyupdate");
    if (!root)
        return replyBadRequest(connection);

    static const QStringList dates = {
        "creationdate", "Win32CreationTime", "Win32LastAccessTime", "Win32LastModifiedTime"};
    // Changes are only collected in the first loop. Applying them there would leave some in place
    // when a later one is refused.
    QList<std::pair<QString, std::optional<Date>>> accepted;
    QString acceptedNames, conflicting, forbidden;
    for (const auto &instruction : root->childArray()) {
        const auto properties = instruction->firstChildNamed(u"prop"_s);
        for (const auto &property :
            properties ? properties->childArray() : QList<KTNSXMLTreeNode::Pointer>()) {
            const QString name = property->name(), element = format("<D:%@/>", name);
            if (name.isEmpty())
                continue;
            // Only "set" is supported. Any other instruction, such as "remove", is a conflict and
            // thereby refuses the whole request.
            if (instruction->name() != u"set") {
                conflicting += element;
                break;
            }
            const std::optional<Date> date =
                dates.contains(name) ? readHttpDate(property->content()) : std::nullopt;
            // A known date property whose text can't be read is a conflict, while a property that
            // isn't known at all is forbidden.
            if (dates.contains(name) && !date) {
                conflicting += element;
            } else if (date || name == u"Win32FileAttributes") {
                // Win32FileAttributes goes in without a date, by which the loop below knows to
                // skip it: it is acknowledged but not stored.
                accepted.append({name, date});
                acceptedNames += element;
            } else {
                forbidden += element;
            }
        }
    }
    const bool isRefused = !conflicting.isEmpty() || !forbidden.isEmpty();
    // A refused request runs through an empty list, so nothing in the store changes.
    for (const auto &[name, date] : isRefused ? decltype(accepted)() : accepted) {
        if (!date || name == u"Win32LastAccessTime")
            continue;
        // Changes are applied in the client's order. Where a creation date can't be stored it goes
        // to the modification date, so a Win32LastModifiedTime that comes later in the request
        // replaces it.
        const QVariant moment = QVariant::fromValue(*date);
        // Some stores know only when an item was changed.
        if (name == u"Win32LastModifiedTime" ||
            !fileManager()->setAttributes({{FileAttribute::creationDate, moment}}, url))
            fileManager()->setAttributes({{FileAttribute::modificationDate, moment}}, url);
    }

    QString document = documentStart + format("<D:response><D:href>%@</D:href>\n",
                                           request->url().encodedPath().toHtmlEscaped());
    // One refusal turns the acceptable changes into 424: a valid "creationdate" sent with an
    // unknown "foo" gives 424 for the first and 403 for the second. Groups without names are left
    // out.
    for (const auto &[names, status] :
        {std::pair(acceptedNames, isRefused ? "424 Failed Dependency" : "200 OK"),
            std::pair(conflicting, "409 Conflict"), std::pair(forbidden, "403 Forbidden")})
        if (!names.isEmpty())
            document += statusPart(names, status);
    document += u"</D:response></D:multistatus>"_s;
    logger()->debug("%p: Answering PROPPATCH:\n%@\n", static_cast<const void *>(connection.get()), document);
    replyWithXML(connection, 207, document);
}
