#pragma once

#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/Url.h"
#include "Platform/Kernel/Values.h"

#include <memory>
#include <optional>

class BoxCollection;
class BoxFolder;
class BoxUser;

/// One object of the service's answers, read where it is asked for. What is missing, null or of another kind
/// is nothing.
class BoxModel {
public:
    /// A mini model was told within another, with less than all fields.
    explicit BoxModel(const QVariantMap &responseJSON = {}, bool isMini = false)
        : m_rawResponseJSON(responseJSON)
        , m_isMini(isMini) {}
    virtual ~BoxModel() = default;

    const QVariantMap &rawResponseJSON() const { return m_rawResponseJSON; }
    bool isMini() const { return m_isMini; }
    QString type() const { return text("type"); }
    QString modelID() const { return text("id"); }

    /// Nothing for what is no date.
    static std::optional<Date> dateWithISO8601String(const QString &text);

protected:
    QVariant value(const char *key) const { return m_rawResponseJSON.value(QString::fromLatin1(key)); }
    QString text(const char *key) const;
    std::optional<Date> date(const char *key) const { return dateWithISO8601String(text(key)); }
    std::optional<double> number(const char *key) const;
    /// A map, or a null value where the service says that there is none; else invalid.
    QVariant mapOrNull(const char *key) const;
    template <typename Model>
    std::optional<Model> model(const char *key) const {
        const QVariant found = value(key);
        return isMap(found) ? std::optional<Model>(std::in_place, found.toMap(), true) : std::nullopt;
    }

private:
    QVariantMap m_rawResponseJSON;
    bool m_isMini;
};

class BoxItem : public BoxModel {
public:
    using BoxModel::BoxModel;

    QString sequenceID() const { return text("sequence_id"); }
    QString ETag() const { return text("etag"); }
    QString name() const { return text("name"); }
    std::optional<Date> createdAt() const { return date("created_at"); }
    std::optional<Date> modifiedAt() const { return date("modified_at"); }
    std::optional<Date> contentCreatedAt() const { return date("content_created_at"); }
    std::optional<Date> contentModifiedAt() const { return date("content_modified_at"); }
    std::optional<Date> trashedAt() const { return date("trashed_at"); }
    std::optional<Date> purgedAt() const { return date("purged_at"); }
    QString description() const { return text("description"); }
    /// In bytes.
    std::optional<double> size() const { return number("size"); }
    /// The folders above, the highest first.
    std::optional<BoxCollection> pathCollection() const;
    std::optional<BoxUser> createdBy() const;
    std::optional<BoxUser> modifiedBy() const;
    std::optional<BoxUser> ownedBy() const;
    QVariant sharedLink() const { return mapOrNull("shared_link"); }
    std::optional<BoxFolder> parent() const;
    QString itemStatus() const { return text("item_status"); }
};

class BoxFile : public BoxItem {
public:
    using BoxItem::BoxItem;
    QString SHA1() const { return text("sha1"); }
};

class BoxFolder : public BoxItem {
public:
    using BoxItem::BoxItem;
    QVariant folderUploadEmail() const { return mapOrNull("folder_upload_email"); }
    std::optional<BoxCollection> itemCollection() const;
    QString syncState() const { return text("sync_state"); }
};

class BoxWebLink : public BoxItem {
public:
    using BoxItem::BoxItem;
    Url URL() const { return Url::fromString(text("url")); }
};

class BoxUser : public BoxModel {
public:
    using BoxModel::BoxModel;
};

/// A list, or a page of one.
class BoxCollection : public BoxModel {
public:
    explicit BoxCollection(const QVariantMap &responseJSON = {}, bool isMini = false)
        : BoxModel(responseJSON, isMini)
        , m_entries(value("entries").toList()) {}

    /// Of all pages.
    std::optional<double> totalCount() const;
    qsizetype numberOfEntries() const { return m_entries.size(); }
    /// Of the class that its type names: items are a BoxItem. Null for what is no object.
    std::unique_ptr<const BoxModel> modelAtIndex(qsizetype index) const;

private:
    QVariantList m_entries;
};
