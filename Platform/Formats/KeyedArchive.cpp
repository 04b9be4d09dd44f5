#include "Platform/Formats/KeyedArchive.h"

#include "Platform/Formats/BinaryPropertyList.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Url.h"
#include "Platform/Kernel/Values.h"

#include <vector>

// An archive is a list of objects, the first of which stands for "nothing". Texts, data and numbers are
// objects themselves; any other object is a map of its fields with a reference to the description of its
// class. References are numbers in the list. "$top" tells where to begin.

const QString Archivable::purpose = u"archive"_s;

namespace {

const QString classKey = u"$class"_s;
const QString nothing = u"$null"_s;

/// Names that begin with "$" belong to the format.
QString fieldKey(const QString &key) {
    return key.startsWith(u'$') ? u'$' + key : key;
}

class Writer final : public ArchiveEncoder {
public:
    explicit Writer(Error *error)
        : m_error(error) {}

    QByteArray write(const QVariant &value, const QString &rootKey) {
        const QVariantMap top{{fieldKey(rootKey), reference(value)}};
        if (m_hasFailed)
            return {};
        return PropertyList::write(
            QVariantMap{{u"$version"_s, 100000}, {u"$archiver"_s, u"NSKeyedArchiver"_s}, {u"$top"_s, top},
                {u"$objects"_s, m_objects}},
            PropertyList::Format::Binary, m_error);
    }

    void encode(const QVariant &value, const QString &key) override {
        m_fields.insert(fieldKey(key), isNumber(value) ? value : reference(value));
    }

    void fail(const Error &error) override {
        if (!std::exchange(m_hasFailed, true))
            ::fail(m_error, error);
    }

private:
    QVariant add(const QVariant &object) {
        m_objects.append(object);
        return QVariant::fromValue(ArchiveReference{quint64(m_objects.size() - 1)});
    }

    template <typename T>
    QVariant addOnce(const T &value, QHash<T, QVariant> &places) {
        const auto known = places.constFind(value);
        return known != places.cend() ? *known : *places.insert(value, add(value));
    }

    QVariant addText(const QString &text) { return addOnce(text, m_texts); }

    QVariant classNamed(const QString &name) {
        const auto known = m_classes.constFind(name);
        if (known != m_classes.cend())
            return *known;
        return *m_classes.insert(name,
            add(QVariantMap{{u"$classname"_s, name}, {u"$classes"_s, QStringList{name, u"NSObject"_s}}}));
    }

    QVariant addObject(const char *className, QVariantMap fields) {
        fields.insert(classKey, classNamed(QString::fromLatin1(className)));
        return add(fields);
    }

    QVariant references(const QVariantList &values) {
        QVariantList list;
        for (const QVariant &value : values)
            list.append(reference(value));
        return list;
    }

    QVariant reference(const QVariant &value) {
        if (!value.isValid())
            return QVariant::fromValue(ArchiveReference{0});
        if (isText(value))
            return addText(value.toString());
        if (isNumber(value))
            return add(value);
        // Many bookmarks may show one picture.
        if (isData(value))
            return addOnce(value.toByteArray(), m_data);
        if (isNullValue(value))
            return addObject("NSNull", {});
        if (isDate(value))
            return addObject("NSDate", {{u"NS.time"_s, value.value<Date>().secondsSince2001()}});
        if (value.metaType() == QMetaType::fromType<Url>())
            return addObject("NSURL", {{u"NS.base"_s, reference({})},
                                          {u"NS.relative"_s, reference(value.value<Url>().toString())}});
        if (m_depth >= BinaryPropertyList::maximumDepth)
            return refuse();
        ++m_depth;
        QVariant result;
        if (isList(value))
            result = addObject("NSArray", {{u"NS.objects"_s, references(value.toList())}});
        else if (isMap(value))
            result = addMap(value.toMap());
        else if (const ObjectPointer object = objectOf(value); dynamic_cast<Archivable *>(object.get()))
            result = addArchivable(object);
        else
            result = refuse();
        --m_depth;
        return result;
    }

    QVariant addMap(const QVariantMap &map) {
        QVariantList keys;
        for (auto pair = map.cbegin(); pair != map.cend(); ++pair)
            keys.append(addText(pair.key()));
        return addObject("NSDictionary", {{u"NS.keys"_s, keys}, {u"NS.objects"_s, references(map.values())}});
    }

    QVariant addArchivable(const ObjectPointer &object) {
        const auto known = m_places.constFind(object);
        if (known != m_places.cend())
            return *known;
        const QVariant place = add({});
        m_places.insert(object, place);
        const auto *archivable = dynamic_cast<const Archivable *>(object.get());
        const QVariantMap outer = std::exchange(m_fields, {});
        archivable->encodeWith(*this);
        m_fields.insert(classKey, classNamed(archivable->archivedClassName()));
        m_objects[place.value<ArchiveReference>().index] = std::exchange(m_fields, outer);
        return place;
    }

    QVariant refuse() {
        fail(Error::cocoa(CocoaError::PropertyListWriteInvalid));
        return {};
    }

    Error *m_error;
    bool m_hasFailed = false;
    int m_depth = 0;
    QVariantList m_objects{nothing};
    QVariantMap m_fields;
    QHash<QString, QVariant> m_texts;
    QHash<QByteArray, QVariant> m_data;
    QHash<QString, QVariant> m_classes;
    /// Keeps the objects too, so that the address of one that a field just made is not used again.
    QHash<ObjectPointer, QVariant> m_places;
};

/// The reference that a field holds, also in the form that XML archives write.
std::optional<quint64> referenceIn(const QVariant &value) {
    if (value.metaType() == QMetaType::fromType<ArchiveReference>())
        return value.value<ArchiveReference>().index;
    if (isMap(value)) {
        const QVariantMap map = value.toMap();
        const QVariant index = map.value(u"CF$UID"_s);
        if (map.size() == 1 && isInteger(index))
            return index.toULongLong();
    }
    return {};
}

class Reader final : public ArchiveDecoder {
public:
    Reader(const QVariantList &objects, const QStringList &allowedClasses)
        : m_source(objects)
        , m_objects(objects.size())
        , m_allowed(allowedClasses) {}

    QVariant read(const QVariantMap &top, const QString &rootKey, Error *error) {
        m_fields = top;
        if (!contains(rootKey))
            fail(Error::cocoa(CocoaError::CoderValueNotFound));
        const QVariant value = decode(rootKey);
        if (!m_error)
            return value;
        ::fail(error, m_error);
        return {};
    }

    bool contains(const QString &key) const override { return m_fields.contains(fieldKey(key)); }
    QVariant decode(const QString &key) override { return resolve(m_fields.value(fieldKey(key))).value; }
    void fail(const Error &error) override {
        if (!m_error)
            m_error = error;
    }

private:
    struct Item {
        QVariant value;
        /// Counted as in BinaryPropertyList::maximumValues.
        quint64 values = 1;
        enum { Unread, BeingRead, Read } state = Unread;
    };

    Item corrupt() {
        fail(Error::cocoa(CocoaError::CoderReadCorrupt));
        return {};
    }

    Item resolve(const QVariant &field) {
        if (m_error)
            return {};
        const std::optional<quint64> index = referenceIn(field);
        if (!index)
            return isMap(field) || isList(field) ? corrupt() : Item{field};
        if (*index == 0)
            return {};
        if (*index >= m_objects.size() || m_depth >= BinaryPropertyList::maximumDepth)
            return corrupt();
        Item &item = m_objects[*index];
        // An object may refer to itself by way of others; a list or map can't.
        if (item.state == Item::BeingRead && !item.value.isValid())
            return corrupt();
        if (item.state == Item::Unread) {
            item.state = Item::BeingRead;
            ++m_depth;
            const Item read = build(m_source[*index], item);
            --m_depth;
            item.value = read.value;
            item.values = read.values;
            item.state = Item::Read;
        }
        return item;
    }

    Item build(const QVariant &object, Item &place) {
        if (!isMap(object))
            return isList(object) ? corrupt() : Item{object};
        const QVariantMap fields = object.toMap();
        const auto classIndex = referenceIn(fields.value(classKey));
        if (!classIndex || *classIndex >= quint64(m_source.size()))
            return corrupt();
        const QVariantMap description = m_source[*classIndex].toMap();
        QStringList names{description.value(u"$classname"_s).toString()};
        names += description.value(u"$classhints"_s).toStringList();
        for (const QString &name : names) {
            if (m_allowed.contains(name) && ClassRegistry::shared().contains(name, Archivable::purpose))
                return buildObject(name, fields, place);
        }
        // Platform types are also archived under the names of their subclasses.
        names += description.value(u"$classes"_s).toStringList();
        for (const QString &name : names) {
            if (const auto builder = builders().constFind(name); builder != builders().cend())
                return (this->**builder)(fields);
        }
        fail(Error(CocoaErrorDomain, CocoaError::CoderReadCorrupt,
            u"The class \"%1\" is not expected in this archive."_s.arg(names.first())));
        return {};
    }

    Item buildObject(const QString &name, const QVariantMap &fields, Item &place) {
        const ObjectPointer object = ClassRegistry::shared().make(name, Archivable::purpose);
        auto *archivable = dynamic_cast<Archivable *>(object.get());
        if (!archivable)
            return corrupt();
        place.value = variantOf(object);
        const QVariantMap outer = std::exchange(m_fields, fields);
        const bool isSound = archivable->initWith(*this);
        m_fields = outer;
        if (!isSound)
            return corrupt();
        const ObjectPointer replacement = archivable->replacement();
        return {replacement ? variantOf(replacement) : place.value};
    }

    using Builder = Item (Reader::*)(const QVariantMap &);
    static const QHash<QString, Builder> &builders() {
        static const QHash<QString, Builder> builders{
            {u"NSString"_s, &Reader::buildText},
            {u"NSData"_s, &Reader::buildData},
            {u"NSDate"_s, &Reader::buildDate},
            {u"NSURL"_s, &Reader::buildUrl},
            {u"NSNull"_s, &Reader::buildNull},
            {u"NSArray"_s, &Reader::buildList},
            {u"NSSet"_s, &Reader::buildList},
            {u"NSOrderedSet"_s, &Reader::buildList},
            {u"NSDictionary"_s, &Reader::buildMap},
        };
        return builders;
    }

    Item buildText(const QVariantMap &fields) {
        const QVariant text = fields.value(u"NS.string"_s);
        const QVariant bytes = fields.value(u"NS.bytes"_s);
        const Item item = resolve(text.isValid() ? text : bytes);
        return isData(item.value)   ? Item{QString::fromUtf8(item.value.toByteArray())}
               : isText(item.value) ? item
                                    : corrupt();
    }

    Item buildData(const QVariantMap &fields) {
        const QVariant data = fields.value(u"NS.data"_s);
        const Item item = resolve(data.isValid() ? data : fields.value(u"NS.bytes"_s));
        return isData(item.value) ? item : corrupt();
    }

    Item buildDate(const QVariantMap &fields) {
        const QVariant seconds = fields.value(u"NS.time"_s);
        return isNumber(seconds) ? Item{QVariant::fromValue(Date(seconds.toDouble()))} : corrupt();
    }

    Item buildUrl(const QVariantMap &fields) {
        const QVariant base = resolve(fields.value(u"NS.base"_s)).value;
        const QVariant relative = resolve(fields.value(u"NS.relative"_s)).value;
        if (!isText(relative))
            return corrupt();
        const Url url = base.metaType() == QMetaType::fromType<Url>()
                            ? Url::fromString(relative.toString(), base.value<Url>())
                            : Url::fromString(relative.toString());
        return {url ? QVariant::fromValue(url) : QVariant()};
    }

    Item buildNull(const QVariantMap &) { return {nullValue()}; }

    /// The elements stand in one list, or, in old archives, each in a field of its own.
    QVariantList elements(const QVariantMap &fields, const QString &name) {
        const QVariant list = fields.value(name + u's');
        if (isList(list))
            return list.toList();
        QVariantList found;
        for (int i = 0;; ++i) {
            const auto field = fields.constFind(name + u'.' + QString::number(i));
            if (field == fields.cend())
                return found;
            found.append(*field);
        }
    }

    bool addTo(Item &collection, const Item &element) {
        collection.values += element.values;
        if (collection.values > BinaryPropertyList::maximumValues)
            corrupt();
        return !m_error;
    }

    Item buildList(const QVariantMap &fields) {
        QVariantList list;
        Item result;
        for (const QVariant &field : elements(fields, u"NS.object"_s)) {
            const Item element = resolve(field);
            if (!addTo(result, element))
                return {};
            if (element.value.isValid())
                list.append(element.value);
        }
        result.value = list;
        return result;
    }

    Item buildMap(const QVariantMap &fields) {
        const QVariantList keys = elements(fields, u"NS.key"_s);
        const QVariantList values = elements(fields, u"NS.object"_s);
        if (keys.size() != values.size())
            return corrupt();
        QVariantMap map;
        Item result;
        for (qsizetype i = 0; i < keys.size(); ++i) {
            const QVariant key = resolve(keys[i]).value;
            const Item element = resolve(values[i]);
            if (!isText(key) && !isNumber(key))
                return corrupt();
            if (!addTo(result, element))
                return {};
            if (element.value.isValid())
                map.insert(key.toString(), element.value);
        }
        result.value = map;
        return result;
    }

    const QVariantList &m_source;
    std::vector<Item> m_objects;
    const QStringList &m_allowed;
    QVariantMap m_fields;
    Error m_error;
    int m_depth = 0;
};

} // namespace

QByteArray KeyedArchive::archive(const QVariant &value, const QString &rootKey, Error *error) {
    return Writer(error).write(value, rootKey);
}

QVariant KeyedArchive::unarchive(
    const QByteArray &data, const QStringList &allowedClasses, const QString &rootKey, Error *error) {
    Error damage;
    const QVariantMap archive = PropertyList::read(data, &damage).toMap();
    const QVariantList objects = archive.value(u"$objects"_s).toList();
    const QVariant top = archive.value(u"$top"_s);
    if (damage || objects.isEmpty() || !isMap(top)) {
        fail(error, Error::cocoa(CocoaError::CoderReadCorrupt).withUnderlying(damage));
        return {};
    }
    return Reader(objects, allowedClasses).read(top.toMap(), rootKey, error);
}
