/*
 * Searches Google Drive page by page and keeps a tree of folders for each account. The service
 * matches direct parents only, so the tree supplies the folders below the one searched, and also
 * the path of what is found. doSearch first gets the tree, then prepares the queries and works
 * through them one after another, while urlOfFoundItem turns results into addresses. Trees are
 * shared between searches and the operations that change folders, so they are read and changed
 * under the monitor, which isn't held during requests.
 */
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerGoogleDrive.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "Platform/Files/TypeRegistry.h"
#include "Platform/Kernel/MainLoop.h"

namespace {
constexpr double longestTreeLifeSeconds = 300;
/// An address holds no more, and the service takes no condition of any length.
constexpr qsizetype mostFoldersInQuery = 50;

// Backslashes are doubled first, as the ones put before quotes must stay single. "it's" becomes
// "it\'s"; the other way round it would be "it\\'s", where the quote ends the text early.
QString condition(const char *text, QString value) {
    // A "\" at the end would take the quote with it.
    value.replace(u"\\"_s, u"\\\\"_s).replace(u"'"_s, u"\\'"_s);
    return QString::fromLatin1(text).replace(u"%@"_s, value);
}

// The brackets keep the alternatives together when the result is joined to other conditions by
// "and". The list must not be empty.
QString anyOf(const QStringList &conditions) {
    return u'(' + conditions.join(u" or "_s) + u')';
}

/// Null for a type that the service can't look for.
QString conditionForType(const QString &type) {
    static const QHash<QString, QString> prefixes = {
        {TypeIdentifier::directory, "application/vnd.google-apps.folder"},
        {TypeIdentifier::folder, "application/vnd.google-apps.folder"}, {TypeIdentifier::image, "image/"},
        {TypeIdentifier::pdf, "application/pdf"}, {TypeIdentifier::audio, "audio/"},
        {TypeIdentifier::movie, "video/"}};
    // Kinds whose formats share no common prefix, so they are spelled out. They are looked up
    // first, before the registry could narrow them to a single type.
    static const QHash<QString, QString> conditions = {
        {TypeIdentifier::text,
            "(mimeType = 'application/msword' or "
            "mimeType = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document' or "
            "mimeType = 'application/vnd.oasis.opendocument.text' or mimeType contains 'text/' )"},
        {TypeIdentifier::spreadsheet,
            "(mimeType = 'application/vnd.ms-excel' or "
            "mimeType = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet' or "
            "mimeType = 'application/vnd.oasis.opendocument.spreadsheet' )"},
        {TypeIdentifier::presentation,
            "(mimeType = 'application/vnd.ms-powerpoint' or "
            "mimeType = 'application/vnd.openxmlformats-officedocument.presentationml.presentation' or "
            "mimeType = 'application/vnd.oasis.opendocument.presentation' )"}};
    if (conditions.contains(type))
        return conditions.value(type);
    // Unlisted types fall back on the registry's MIME type. With none there either, the null
    // result makes conditionsFor leave the type out of the query.
    const QString prefix = prefixes.value(type, TypeRegistry::preferredMimeType(type));
    return prefix.isEmpty() ? QString() : condition("mimeType contains '%@'", prefix);
}

QStringList conditionsFor(const QString &name, const QString &type, const QString &text) {
    const QString nameCondition = condition("name contains '%@'", name);
    const QString textCondition = condition("fullText contains '%@'", text);
    QStringList conditions;
    // The same words for name and contents mean that either may match: "plan" twice gives one
    // condition with "or". "plan" and "budget" give two, which must both hold.
    if (!name.isEmpty() && name == text) {
        conditions.append(anyOf({nameCondition, textCondition}));
    } else {
        if (!name.isEmpty())
            conditions.append(nameCondition);
        if (!text.isEmpty())
            conditions.append(textCondition);
    }
    if (const QString typeCondition = conditionForType(type); !typeCondition.isNull())
        conditions.append(typeCondition);
    return conditions;
}

// The first parent counts. An item that names none is treated as lying in the root.
QString parentOf(const QVariantMap &file) {
    return file["parents"].toStringList().value(0, u"root"_s);
}
} // namespace

QString KTNSFileManagerGoogleDrive::accountOf(const Url &url) {
    const auto accounts = CloudAccounts::shared();
    const QString identifier = accounts ? accounts->accountWithServiceURL(url).identifier : QString();
    // Without a known account, the password in the address keeps the trees of different logins
    // apart.
    return identifier.isNull() ? url.encodedPassword() : identifier;
}

KTNSFileManagerGoogleDrive::FolderTree KTNSFileManagerGoogleDrive::knownFolders(const QString &account) {
    const std::lock_guard lock(monitor());
    // A tree scanned at 1000 seconds is still used at 1299 and dropped at 1300. This clears old
    // trees of other accounts as well; a search that holds one keeps it alive by its pointer.
    const double oldest = MainLoop::shared().uptime() - longestTreeLifeSeconds;
    m_folders.removeIf([&](const auto &known) { return known.value().scanTime <= oldest; });
    return m_folders.value(account).tree;
}

void KTNSFileManagerGoogleDrive::addKnownFolder(const QString &account, const QVariantMap &folder) {
    const std::lock_guard lock(monitor());
    // Without a known tree there is nothing to keep up to date: the next scan will list the
    // folder.
    if (const FolderTree folders = knownFolders(account))
        Folder::updateOrCreateItemWithIdentifier(folder["id"].toString(), parentOf(folder), folders);
}

KTNSFileManagerGoogleDrive::FolderTree KTNSFileManagerGoogleDrive::findFolders(
    const QString &account, const QString &folder, CloudClient &client, Error *error, const Step &step) {
    {
        const std::lock_guard lock(monitor());
        const FolderTree known = knownFolders(account);
        // A null folder stands for the whole drive, for which a known tree is enough. A folder
        // that the tree lacks may be newer than the scan, so the tree is built again.
        if (known && (folder.isNull() || known->contains(folder)))
            return known;
    }
    // Taken before the first page, so that the tree's age covers changes made while the scan runs.
    const double scanTime = MainLoop::shared().uptime();
    const auto folders = std::make_shared<Folder::Tree>();
    const QVariantMap query = {{"q", condition("mimeType = '%@'", "application/vnd.google-apps.folder")}};
    QString next;
    do {
        const auto page = client.search(query, next, error, step);
        // Leaves without storing anything, as a tree of some pages would pass for a full one.
        if (!page)
            return nullptr;
        for (const QVariantMap &file : page->items)
            if (const QString identifier = file["id"].toString();
                !identifier.isEmpty() && !file["trashed"].toBool())
                Folder::updateOrCreateItemWithIdentifier(identifier, parentOf(file), folders)
                    ->setDisplayName(file["name"].toString());
        next = page->next;
    } while (!next.isNull());
    // Threads that scan at the same time build trees of their own, and the last one stored is
    // kept.
    const std::lock_guard lock(monitor());
    m_folders[account] = {folders, scanTime};
    return folders;
}

Url KTNSFileManagerGoogleDrive::urlOfFoundItem(
    const QVariantMap &file, const Url &root, const Folder::Tree &folders) const {
    const QString identifier = file["id"].toString();
    if (file["trashed"].toBool() || identifier.isEmpty())
        return {};
    // Starts at the drive's root and not at the folder searched, since the tree's paths begin
    // there.
    Url found = root;
    if (const QString parent = parentOf(file); parent != u"root") {
        const std::lock_guard lock(monitor());
        const auto folder = folders.value(parent);
        // "/A/B" is appended as "A/B". The root folder's "/" becomes empty, and the item goes
        // right below the root. A parent that the tree lacks stands alone, which still gives a
        // usable address, as the last component decides.
        const QString path = folder ? folder->fullPath().mid(1) : parent;
        if (!path.isEmpty())
            found = root.appendingPathComponent(path, true);
    }
    const QVariantMap attributes = attributesFromFile(file);
    found = found.appendingPathComponent(identifier, FileAttribute::isFolder(attributes));
    KT_setTemporaryResourceValuesFromAttributes(found, attributes);
    return found;
}

/// What a search needs from page to page.
struct KTNSFileManagerGoogleDrive::Search {
    // Set with the first page, before an item is turned into an address.
    FolderTree folders;
    /// Queries that are left. Subtrees of many folders take several.
    QStringList queries;

    void prepare(const QStringList &conditions, const QString &folder) {
        QStringList parents;
        if (!folder.isNull()) {
            // The folder itself is asked for even if the tree doesn't have it; its descendants are
            // then unknown and left out.
            const auto item = folders->value(folder);
            parents = item ? item->descendantsIdentifiers().values() : QStringList();
            parents.removeOne(folder);
            parents.prepend(folder);
        }
        for (QString &parent : parents)
            parent = condition("'%@' in parents", parent);
        // With 120 folders this runs at 0, 50 and 100 and makes three queries, of 50, 50 and 20.
        // The test for 0 makes one query even without parents, which then covers the whole drive.
        for (qsizetype first = 0; first == 0 || first < parents.size(); first += mostFoldersInQuery) {
            QStringList all = conditions;
            if (!parents.isEmpty())
                all.append(anyOf(parents.mid(first, mostFoldersInQuery)));
            queries.append(all.join(u" and "_s));
        }
    }
};

std::shared_ptr<PlatformProgress> KTNSFileManagerGoogleDrive::doSearch(const Url &url,
    const QString &itemsMatchingName, const QString &type, const QString &contains,
    const EnumerationBlock &enumerationBlock, const CompletionHandler &completionHandler) {
    const QStringList conditions = conditionsFor(itemsMatchingName, type, contains);
    const QString folder = url.pathComponents().size() < 2 ? QString() : url.lastPathComponent();
    // Shared by both functions below, which are copied but have to see the same tree and the same
    // remaining queries.
    const auto search = std::make_shared<Search>();
    const auto fetchPage = [=, this](CloudClient &client, const QString &next, Error *error,
                               const Step &step) -> std::optional<CloudClient::Page> {
        // Null marks the very start of the search; an empty text that isn't null marks the start
        // of a later query, for which nothing is prepared again.
        if (next.isNull()) {
            search->folders = findFolders(accountOf(url), folder, client, error, step);
            if (!search->folders)
                return std::nullopt;
            // Other threads may move or remove folders in the shared tree while its descendants
            // are gathered.
            const std::lock_guard lock(monitor());
            search->prepare(conditions, folder);
        }
        auto page =
            client.search({{"q", search->queries.first()}}, next.isEmpty() ? QString() : next, error, step);
        // A finished query makes way for the next, and the null is replaced by an empty text so
        // that the search goes on. With two queries, the values passed in are null, then empty;
        // after the second query, null stays and ends it.
        if (page && page->next.isNull()) {
            search->queries.removeFirst();
            // The first page of the next query.
            if (!search->queries.isEmpty())
                page->next = u""_s;
        }
        return page;
    };
    return start({.fetchPage = fetchPage,
                     .urlOfItem =
                         [this, search, root = KT_URLReplacingPath(url, {})](const QVariantMap &file) {
                             return urlOfFoundItem(file, root, *search->folders);
                         }},
        url, enumerationBlock, completionHandler);
}
