#include "Sonvera/ServiceClients/Box/BoxRequestBuilders.h"

#include "Platform/Kernel/Values.h"
#include "Sonvera/ServiceClients/Box/BoxISO8601DateFormatter.h"

namespace {
void add(QVariantMap &values, const char *key, const QString &text) {
    if (!text.isNull())
        values[QString::fromLatin1(key)] = text;
}

void add(QVariantMap &values, const char *key, const std::optional<Date> &date) {
    if (date)
        values[QString::fromLatin1(key)] = BoxAPIRequestBuilder::ISO8601StringWithDate(*date);
}

void add(QVariantMap &values, const char *key, const std::optional<bool> &flag) {
    if (flag)
        values[QString::fromLatin1(key)] = *flag;
}
} // namespace

QString BoxAPIRequestBuilder::ISO8601StringWithDate(const Date &date) {
    return BoxISO8601DateFormatter{.includeTime = true}.stringFromDate(date, QTimeZone::utc());
}

QVariantMap BoxSharedObjectBuilder::bodyParameters() const {
    QVariantMap values = {{"access", access}}, permissions;
    add(values, "unshared_at", unsharedAt);
    add(permissions, "can_download", canDownload);
    add(permissions, "can_preview", canPreview);
    if (!permissions.isEmpty())
        values["permissions"] = permissions;
    return values;
}

QVariantMap BoxItemsRequestBuilder::bodyParameters() const {
    QVariantMap values;
    if (!parentID.isNull())
        values["parent"] = QVariantMap{{"id", parentID}};
    add(values, "name", name);
    add(values, "description", description);
    add(values, "content_created_at", contentCreatedAt);
    add(values, "content_modified_at", contentModifiedAt);
    if (sharedLink)
        values["shared_link"] = sharedLink->bodyParameters();
    return values;
}

QVariantMap BoxFilesRequestBuilder::uploadAttributes(bool isNewVersion) const {
    BoxItemsRequestBuilder accepted;
    accepted.name = name;
    accepted.contentModifiedAt = contentModifiedAt;
    if (!isNewVersion) {
        accepted.parentID = parentID;
        accepted.contentCreatedAt = contentCreatedAt;
    }
    return accepted.bodyParameters();
}

QVariantMap BoxFoldersRequestBuilder::bodyParameters() const {
    QVariantMap values = BoxItemsRequestBuilder::bodyParameters();
    if (!folderUploadEmailAccess.isNull())
        values["folder_upload_email"] = folderUploadEmailAccess == u"disabled"
                                            ? nullValue()
                                            : QVariantMap{{"access", folderUploadEmailAccess}};
    return values;
}
