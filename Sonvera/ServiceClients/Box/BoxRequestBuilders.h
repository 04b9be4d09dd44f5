#pragma once

#include "Platform/Kernel/Date.h"

#include <QVariantMap>

#include <optional>

/// What a call says beyond its address. What is null or missing isn't sent.
struct BoxAPIRequestBuilder {
    virtual ~BoxAPIRequestBuilder() = default;
    virtual QVariantMap bodyParameters() const { return {}; }
    static QString ISO8601StringWithDate(const Date &date);

    QVariantMap queryStringParameters;
};

/// Who else may see an item by a link.
struct BoxSharedObjectBuilder {
    QVariantMap bodyParameters() const;

    /// Must be given.
    QString access;
    std::optional<Date> unsharedAt;
    std::optional<bool> canDownload, canPreview;
};

struct BoxItemsRequestBuilder : BoxAPIRequestBuilder {
    QVariantMap bodyParameters() const override;

    QString name, description;
    std::optional<Date> contentCreatedAt, contentModifiedAt;
    QString parentID;
    std::optional<BoxSharedObjectBuilder> sharedLink;
};

struct BoxFilesRequestBuilder : BoxItemsRequestBuilder {
    /// What goes up before a new file's contents, or those of a new version.
    QVariantMap uploadAttributes(bool isNewVersion) const;
};

struct BoxFoldersRequestBuilder : BoxItemsRequestBuilder {
    BoxFoldersRequestBuilder() = default;
    /// For deleting a folder with its content.
    explicit BoxFoldersRequestBuilder(bool isRecursive) {
        queryStringParameters[u"recursive"_s] = isRecursive;
    }
    QVariantMap bodyParameters() const override;

    /// Who may send files by mail: "disabled", "collaborators" or "open".
    QString folderUploadEmailAccess;
};
