/*
 * Reads typed values from the JSON fields of Box's answers. In text(), number() and mapOrNull(), a
 * value of an unexpected type comes back as nothing and not as an error, and modelAtIndex() picks
 * the class for a list's entry by its "type".
 */
#include "Sonvera/ServiceClients/Box/BoxModel.h"

#include "Sonvera/ServiceClients/Box/BoxISO8601DateFormatter.h"

std::optional<Date> BoxModel::dateWithISO8601String(const QString &text) {
    return BoxISO8601DateFormatter{.parsesStrictly = true}.dateFromString(text);
}

QString BoxModel::text(const char *key) const {
    const QVariant found = value(key);
    return isText(found) ? found.toString() : QString();
}

std::optional<double> BoxModel::number(const char *key) const {
    const QVariant found = value(key);
    return isNumber(found) ? std::optional(found.toDouble()) : std::nullopt;
}

QVariant BoxModel::mapOrNull(const char *key) const {
    const QVariant found = value(key);
    // A JSON null stays apart from a missing key, which gives an invalid QVariant.
    return isMap(found) || isNullValue(found) ? found : QVariant();
}

std::optional<BoxCollection> BoxItem::pathCollection() const {
    return model<BoxCollection>("path_collection");
}

std::optional<BoxUser> BoxItem::createdBy() const {
    return model<BoxUser>("created_by");
}

std::optional<BoxUser> BoxItem::modifiedBy() const {
    return model<BoxUser>("modified_by");
}

std::optional<BoxUser> BoxItem::ownedBy() const {
    return model<BoxUser>("owned_by");
}

std::optional<BoxFolder> BoxItem::parent() const {
    return model<BoxFolder>("parent");
}

std::optional<BoxCollection> BoxFolder::itemCollection() const {
    return model<BoxCollection>("item_collection");
}

std::optional<double> BoxCollection::totalCount() const {
    bool isNumber = false;
    const double count = value("total_count").toDouble(&isNumber);
    return isNumber ? std::optional(count) : std::nullopt;
}

std::unique_ptr<const BoxModel> BoxCollection::modelAtIndex(qsizetype index) const {
    // An index out of range gives an invalid value and so no model.
    const QVariant entry = m_entries.value(index);
    if (!isMap(entry))
        return nullptr;
    const QVariantMap fields = entry.toMap();
    const QVariant type = fields.value(u"type"_s);
    if (type == u"file"_s)
        return std::make_unique<BoxFile>(fields, true);
    if (type == u"folder"_s)
        return std::make_unique<BoxFolder>(fields, true);
    if (type == u"web_link"_s)
        return std::make_unique<BoxWebLink>(fields, true);
    // An unknown type still gives a model, but one that isn't a BoxItem, by which callers can tell
    // it.
    return std::make_unique<BoxModel>(fields, true);
}
