#include "Platform/Settings/ServiceSecrets.h"

#include "Platform/Kernel/Identity.h"

#include <QFile>

#include <mutex>

#include <libsecret/secret.h>

namespace {

// Marks our items among those of other programs.
const QString schemaKey = u"xdg:schema"_s;
const QString schemaName = Identity::bundleIdentifier;
constexpr const char *contentType = "application/octet-stream";

template <typename T>
struct Unref {
    void operator()(T *object) const { g_object_unref(object); }
};
using ServicePointer = std::unique_ptr<SecretService, Unref<SecretService>>;
using CollectionPointer = std::unique_ptr<SecretCollection, Unref<SecretCollection>>;
using ItemPointer = std::unique_ptr<SecretItem, Unref<SecretItem>>;
using ValuePointer = std::unique_ptr<SecretValue, decltype(&secret_value_unref)>;
using TablePointer = std::unique_ptr<GHashTable, decltype(&g_hash_table_unref)>;

/// Between looking for an item and adding it, nobody else of this program adds one.
std::mutex changes;

TablePointer tableOf(Secrets::Attributes attributes) {
    attributes.insert(schemaKey, schemaName);
    TablePointer table(g_hash_table_new_full(g_str_hash, g_str_equal, g_free, g_free), &g_hash_table_unref);
    for (auto pair = attributes.cbegin(); pair != attributes.cend(); ++pair)
        g_hash_table_insert(table.get(), g_strdup(pair.key().toUtf8().constData()),
            g_strdup(pair.value().toUtf8().constData()));
    return table;
}

Secrets::Attributes attributesOf(SecretItem *item) {
    const TablePointer table(secret_item_get_attributes(item), &g_hash_table_unref);
    Secrets::Attributes attributes;
    GHashTableIter pairs;
    gpointer key;
    gpointer value;
    g_hash_table_iter_init(&pairs, table.get());
    while (g_hash_table_iter_next(&pairs, &key, &value))
        attributes.insert(
            QString::fromUtf8(static_cast<char *>(key)), QString::fromUtf8(static_cast<char *>(value)));
    attributes.remove(schemaKey);
    return attributes;
}

ValuePointer valueOf(const QByteArray &secret) {
    return {secret_value_new(secret.constData(), secret.size(), contentType), &secret_value_unref};
}

/// Runs `call`, a second time with a new connection when the service had been started anew.
template <typename Call>
bool withService(const Call &call) {
    for (int attempt = 0; attempt < 2; ++attempt) {
        g_autoptr(GError) error = nullptr;
        const ServicePointer service(secret_service_get_sync(SECRET_SERVICE_OPEN_SESSION, nullptr, &error));
        // The program outlives the bus: it may be recording.
        if (service)
            g_dbus_connection_set_exit_on_close(
                g_dbus_proxy_get_connection(G_DBUS_PROXY(service.get())), false);
        if (service && call(service.get(), &error))
            return true;
        // No error means that the user refused, who is not to be asked twice.
        if (!error)
            return false;
        secret_service_disconnect();
    }
    return false;
}

CollectionPointer existingCollection(SecretService *service, GError **error) {
    return CollectionPointer(secret_collection_for_alias_sync(
        service, SECRET_COLLECTION_DEFAULT, SECRET_COLLECTION_NONE, nullptr, error));
}

using VariantPointer = std::unique_ptr<GVariant, decltype(&g_variant_unref)>;

/// Null when the service doesn't answer with the type.
VariantPointer answerOf(SecretService *service, const char *path, const char *interface, const char *method,
    GVariant *arguments, const char *type) {
    GDBusProxy *proxy = G_DBUS_PROXY(service);
    return {
        g_dbus_connection_call_sync(g_dbus_proxy_get_connection(proxy), g_dbus_proxy_get_name(proxy), path,
            interface, method, arguments, G_VARIANT_TYPE(type), G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr),
        &g_variant_unref};
}

VariantPointer propertyOf(
    SecretService *service, const char *path, const char *interface, const char *name, const char *type) {
    const VariantPointer answer = answerOf(service, path, "org.freedesktop.DBus.Properties", "Get",
        g_variant_new("(ss)", interface, name), "(v)");
    GVariant *value = nullptr;
    if (answer)
        g_variant_get(answer.get(), "(v)", &value);
    VariantPointer property(value, &g_variant_unref);
    if (property && !g_variant_is_of_type(value, G_VARIANT_TYPE(type)))
        property.reset();
    return property;
}

/// Whether there is a keyring, and none is locked. Asked anew each time, since what libsecret remembers may
/// be old. The one that ends with the session doesn't count.
bool isAllOpen(SecretService *service) {
    const char *path = g_dbus_proxy_get_object_path(G_DBUS_PROXY(service));
    const char *interface = "org.freedesktop.Secret.Service";
    const VariantPointer keyrings = propertyOf(service, path, interface, "Collections", "ao");
    const VariantPointer session =
        answerOf(service, path, interface, "ReadAlias", g_variant_new("(s)", "session"), "(o)");
    const char *sessionPath = nullptr;
    if (session)
        g_variant_get(session.get(), "(&o)", &sessionPath);
    bool isAnyThere = false;
    for (gsize index = 0; keyrings && index < g_variant_n_children(keyrings.get()); ++index) {
        const char *keyring = nullptr;
        g_variant_get_child(keyrings.get(), index, "&o", &keyring);
        if (g_strcmp0(keyring, sessionPath) == 0)
            continue;
        const VariantPointer isLocked =
            propertyOf(service, keyring, "org.freedesktop.Secret.Collection", "Locked", "b");
        if (!isLocked || g_variant_get_boolean(isLocked.get()))
            return false;
        isAnyThere = true;
    }
    return isAnyThere;
}

/// False without an error when the user refuses.
bool unlock(SecretService *service, SecretCollection *collection, GError **error) {
    if (Secrets::WithoutQuestions::apply())
        return false;
    GList locked{collection, nullptr, nullptr};
    return secret_service_unlock_sync(service, &locked, nullptr, nullptr, error) == 1;
}

bool searchOnce(SecretService *service, const Secrets::Attributes &attributes, GError **error,
    std::vector<ItemPointer> *items) {
    const int flags = SECRET_SEARCH_ALL | SECRET_SEARCH_LOAD_SECRETS |
                      (Secrets::WithoutQuestions::apply() ? 0 : SECRET_SEARCH_UNLOCK);
    GError *failure = nullptr;
    GList *found = secret_service_search_sync(
        service, nullptr, tableOf(attributes).get(), SecretSearchFlags(flags), nullptr, &failure);
    items->clear();
    for (GList *entry = found; entry; entry = entry->next)
        items->emplace_back(SECRET_ITEM(entry->data));
    g_list_free(found);
    if (failure)
        g_propagate_error(error, failure);
    return !failure;
}

bool search(SecretService *service, const Secrets::Attributes &attributes, GError **error,
    std::vector<ItemPointer> *items) {
    if (!searchOnce(service, attributes, error, items))
        return false;
    // Who refuses to unlock them isn't to be asked again at once.
    if (!items->empty())
        return std::none_of(items->begin(), items->end(),
            [](const ItemPointer &item) { return secret_item_get_locked(item.get()); });
    // A keyring that was never unlocked since its start doesn't find all that it has.
    const CollectionPointer collection = existingCollection(service, error);
    if (*error)
        return false;
    if (!collection || !secret_collection_get_locked(collection.get()))
        return true;
    return unlock(service, collection.get(), error) && searchOnce(service, attributes, error, items);
}

CollectionPointer defaultCollection(SecretService *service, GError **error) {
    CollectionPointer collection = existingCollection(service, error);
    // A user who refuses to have one isn't told from a failure.
    if (!collection && !*error && !Secrets::WithoutQuestions::apply())
        collection.reset(secret_collection_create_sync(
            service, "Default", SECRET_COLLECTION_DEFAULT, SECRET_COLLECTION_CREATE_NONE, nullptr, nullptr));
    const bool isLocked = collection && secret_collection_get_locked(collection.get());
    return isLocked && !unlock(service, collection.get(), error) ? nullptr : std::move(collection);
}

} // namespace

ServiceSecrets::Availability ServiceSecrets::availability() {
    const QByteArray address = qgetenv("DBUS_SESSION_BUS_ADDRESS");
    // Without an address, GLib would start a bus of its own. "disabled:" is how users say that there is none.
    if (address == "disabled:" ||
        (address.isEmpty() && !QFile::exists(qEnvironmentVariable("XDG_RUNTIME_DIR") + u"/bus"_s)))
        return Availability::Absent;
    g_autoptr(GError) error = nullptr;
    g_autoptr(GDBusConnection) bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, &error);
    if (!bus)
        return Availability::Failing;
    const ServicePointer service(secret_service_get_sync(SECRET_SERVICE_OPEN_SESSION, nullptr, &error));
    if (service)
        return Availability::Present;
    const bool isAbsent = g_error_matches(error, G_DBUS_ERROR, G_DBUS_ERROR_SERVICE_UNKNOWN) ||
                          g_error_matches(error, G_DBUS_ERROR, G_DBUS_ERROR_NAME_HAS_NO_OWNER);
    return isAbsent ? Availability::Absent : Availability::Failing;
}

Secrets::Result ServiceSecrets::add(
    const Attributes &attributes, const QByteArray &secret, const QString &label) {
    const std::lock_guard lock(changes);
    Result result = Result::Unreachable;
    withService([&](SecretService *service, GError **error) {
        std::vector<ItemPointer> items;
        if (!search(service, attributes, error, &items))
            return false;
        for (const ItemPointer &item : items) {
            if (attributesOf(item.get()) == attributes) {
                result = Result::Exists;
                return true;
            }
        }
        const CollectionPointer collection = defaultCollection(service, error);
        if (!collection)
            return false;
        const ItemPointer item(secret_item_create_sync(collection.get(), nullptr, tableOf(attributes).get(),
            label.toUtf8().constData(), valueOf(secret).get(), SECRET_ITEM_CREATE_NONE, nullptr, error));
        if (item)
            result = Result::Done;
        return bool(item);
    });
    return result;
}

Secrets::Result ServiceSecrets::find(const Attributes &attributes, QList<Item> *items) {
    Result result = Result::Unreachable;
    withService([&](SecretService *service, GError **error) {
        std::vector<ItemPointer> found;
        if (!search(service, attributes, error, &found))
            return false;
        items->clear();
        for (const ItemPointer &item : found) {
            const ValuePointer value(secret_item_get_secret(item.get()), &secret_value_unref);
            // A user who doesn't unlock the store is not asked again at once.
            if (!value)
                return true;
            gsize size = 0;
            const char *bytes = secret_value_get(value.get(), &size);
            items->append({attributesOf(item.get()), QByteArray(bytes, size)});
        }
        result = !items->isEmpty()    ? Result::Done
                 : isAllOpen(service) ? Result::NotFound
                                      : Result::NotInSight;
        return true;
    });
    return result;
}

Secrets::Result ServiceSecrets::update(
    const Attributes &attributes, const QByteArray &secret, const Attributes &changed) {
    const std::lock_guard lock(changes);
    Result result = Result::Unreachable;
    withService([&](SecretService *service, GError **error) {
        std::vector<ItemPointer> items;
        if (!search(service, attributes, error, &items))
            return false;
        if (items.empty()) {
            result = Result::NotFound;
            return true;
        }
        SecretItem *item = items.front().get();
        if (!secret_item_set_secret_sync(item, valueOf(secret).get(), nullptr, error))
            return false;
        Attributes all = attributesOf(item);
        all.insert(changed);
        if (!changed.isEmpty() &&
            !secret_item_set_attributes_sync(item, nullptr, tableOf(all).get(), nullptr, error))
            return false;
        result = Result::Done;
        return true;
    });
    return result;
}

Secrets::Result ServiceSecrets::remove(const Attributes &attributes) {
    const std::lock_guard lock(changes);
    Result result = Result::Unreachable;
    withService([&](SecretService *service, GError **error) {
        std::vector<ItemPointer> items;
        if (!search(service, attributes, error, &items))
            return false;
        for (const ItemPointer &item : items) {
            if (!secret_item_delete_sync(item.get(), nullptr, error))
                return false;
        }
        result = items.empty() ? Result::NotFound : Result::Done;
        return true;
    });
    return result;
}
