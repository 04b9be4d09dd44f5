#include "SonveraShared/Bookmarks/LegacyBookmarkContainers.h"

#include "Platform/Kernel/SystemLog.h"

namespace {
const QString minValueKey = u"minValue"_s;
const QString maxValueKey = u"maxValue"_s;
const QString toleranceKey = u"tolerancePercentage"_s;
const QString archivedMinValueKey = u"SortedArrayMinValue"_s;
const QString archivedMaxValueKey = u"SortedArrayMaxValue"_s;
const QString archivedToleranceKey = u"SortedArrayTolerancePercentage"_s;

template <typename T>
void registerArchivedClass() {
    ClassRegistry::shared().add(
        make<T>()->archivedClassName(), [] { return make<T>(); }, Archivable::purpose);
}
} // namespace

double SortedFloats::valueOf(const QVariant &element) {
    auto number = objectOf<NumberWithValue>(element);
    return number ? number->doubleValue() : element.toDouble();
}

KTNSSortedArray::OrderingBlock SortedFloats::orderAround(double value) {
    return [value](const QVariant &element) {
        double place = valueOf(element);
        return place < value ? 1 : place > value ? -1 : 0;
    };
}

QVariant SortedFloats::elementAt(double value, const QVariant &) const {
    return value;
}

std::shared_ptr<KTNSSortedArray> SortedFloats::configured(
    const std::shared_ptr<SortedFloats> &instance) const {
    instance->m_minValue = m_minValue;
    instance->m_maxValue = m_maxValue;
    instance->m_tolerance = m_tolerance;
    return instance;
}

qint64 SortedFloats::indexNearestTo(float value) const {
    return indexOfObjectNearestToBlock([value](const QVariant &element) { return value - valueOf(element); });
}

qint64 SortedFloats::addFloat(float value) {
    return addObject(elementAt(value));
}

qint64 SortedFloats::removeFloat(float value) {
    if (!containsFloat(value))
        return NotFound;
    qint64 before = indexBelowFloat(value);
    qint64 index = before == NotFound ? 0 : before + 1;
    removeObjectAtIndex(index);
    return index;
}

qint64 SortedFloats::removeFloatNear(float value) {
    qint64 index = indexNearestTo(value);
    if (index != NotFound)
        removeObjectAtIndex(index);
    return index;
}

bool SortedFloats::containsFloat(float value) const {
    qint64 before = indexBelowFloat(value);
    qint64 index = before == NotFound ? 0 : before + 1;
    return index < count() && valueOf(objectAtIndex(index)) == value;
}

float SortedFloats::floatAfter(float value) const {
    qint64 index = indexOfObjectAfterBlock(orderAround(value * (1 + m_tolerance)));
    return index == NotFound ? m_maxValue : std::min(float(valueOf(objectAtIndex(index))), m_maxValue);
}

float SortedFloats::floatBefore(float value) const {
    qint64 index = indexBelowFloat(value * (1 - m_tolerance));
    return index == NotFound ? m_minValue : float(valueOf(objectAtIndex(index)));
}

float SortedFloats::floatNear(float value) const {
    qint64 index = indexNearestTo(value);
    return index == NotFound ? 0 : float(valueOf(objectAtIndex(index)));
}

qint64 SortedFloats::trimBeforeFloat(double value) {
    return trimBeforeObject(elementAt(value));
}
qint64 SortedFloats::trimAfterFloat(double value) {
    return trimAfterObject(elementAt(value));
}

void SortedFloats::addFloatToAllFloats(float shift) {
    addFloatToAllFloats(shift, -std::numeric_limits<float>::infinity());
}

void SortedFloats::addFloatToAllFloats(float shift, float after) {
    if (shift == 0)
        return;
    qint64 before = indexBelowFloat(after);
    qint64 first = before == NotFound ? 0 : before + 1;
    auto move = [&](qint64 index) {
        const QVariant old = objectAtIndex(index);
        replaceObjectAtIndex(index, elementAt(valueOf(old) + shift, old));
    };
    // From the end towards which they move, so that the order holds at every step.
    if (shift > 0) {
        for (qint64 index = count() - 1; index >= first; --index)
            move(index);
    } else {
        for (qint64 index = first; index < count(); ++index)
            move(index);
    }
}

qint64 SortedFloats::indexBelowFloat(double value) const {
    return indexOfObjectBeforeBlock(orderAround(value));
}

qint64 SortedFloats::indexBelowOrEqualToFloat(double value) const {
    return indexOfObjectBeforeOrEqualToObject(elementAt(value));
}

void SortedFloats::encodeWith(ArchiveEncoder &encoder) const {
    KTNSSortedArray::encodeWith(encoder);
    encoder.encode(m_minValue, archivedMinValueKey);
    encoder.encode(m_maxValue, archivedMaxValueKey);
    encoder.encode(m_tolerance, archivedToleranceKey);
}

bool SortedFloats::initWith(ArchiveDecoder &decoder) {
    if (!KTNSSortedArray::initWith(decoder))
        return false;
    m_minValue = decoder.decode(archivedMinValueKey).toFloat();
    m_maxValue = decoder.decode(archivedMaxValueKey).toFloat();
    m_tolerance = decoder.decode(archivedToleranceKey).toFloat();
    return true;
}

bool SortedFloats::KT_initWithDictionary(const QVariantMap &dictionary) {
    bool isSound =
        KTNSSortedArray::KT_initWithDictionary(dictionary) &&
        std::all_of(begin(), end(), [this](const QVariant &element) { return isElement(element); });
    for (auto [key, field] : {std::pair(minValueKey, &m_minValue), std::pair(maxValueKey, &m_maxValue),
             std::pair(toleranceKey, &m_tolerance)}) {
        QVariant value = dictionary.value(key);
        isSound = isSound && (!value.isValid() || isNumber(value));
        if (value.isValid())
            *field = value.toFloat();
    }
    if (!isSound)
        systemLog("KTLibrary: error in JSON for %@", archivedClassName());
    return isSound;
}

QVariantMap SortedFloats::KT_dictionaryRepresentationUsingManager(const KTNSJSONClassManager &manager) const {
    QVariantMap dictionary = KTNSSortedArray::KT_dictionaryRepresentationUsingManager(manager);
    dictionary.insert(minValueKey, m_minValue);
    dictionary.insert(maxValueKey, m_maxValue);
    dictionary.insert(toleranceKey, m_tolerance);
    return dictionary;
}

bool KTNSSortedFloatWithDescriptionArray::initWith(ArchiveDecoder &decoder) {
    // What can't be read is no bookmark; the list that takes this one's place is then empty.
    if (!SortedFloats::initWith(decoder))
        removeAllObjects();
    return true;
}

ObjectPointer KTNSSortedFloatWithDescriptionArray::replacement() {
    QList<Bookmark::Pointer> bookmarks;
    for (const QVariant &element : array()) {
        if (auto number = objectOf<KTNSNumberWithDescription>(element))
            bookmarks.append(Bookmark::bookmarkWithPosition(number->doubleValue(), number->description()));
    }
    return BookmarkList::listWithBookmarks(bookmarks);
}

KTNSSortedFloatWithDictionaryArray::Element KTNSSortedFloatWithDictionaryArray::objectAfterFloat(
    float value) const {
    qint64 index = indexOfObjectAfterBlock(orderAround(value * (1 + tolerancePercentage())));
    return index == NotFound ? nullptr : objectAtIndex<KTNSNumberWithDictionary>(index);
}

KTNSSortedFloatWithDictionaryArray::Element KTNSSortedFloatWithDictionaryArray::objectBeforeFloat(
    float value) const {
    qint64 index = indexBelowFloat(value * (1 - tolerancePercentage()));
    return index == NotFound ? nullptr : objectAtIndex<KTNSNumberWithDictionary>(index);
}

KTNSSortedFloatWithDictionaryArray::Element KTNSSortedFloatWithDictionaryArray::objectBeforeOrEqualToFloat(
    float value) const {
    return objectOf<KTNSNumberWithDictionary>(objectBeforeOrEqualToObject(elementAt(value, {})));
}

KTNSSortedFloatWithDictionaryArray::Element KTNSSortedFloatWithDictionaryArray::objectEqualToFloat(
    float value) const {
    auto element = objectBeforeOrEqualToFloat(value);
    return element && float(element->doubleValue()) == value ? element : nullptr;
}

KTNSSortedFloatWithDictionaryArray::Pointer KTNSSortedFloatWithDictionaryArray::objectsAfterFloat(
    float value) const {
    return std::static_pointer_cast<KTNSSortedFloatWithDictionaryArray>(
        objectsAfterObject(elementAt(value * (1 + tolerancePercentage()), {})));
}

KTNSSortedFloatWithDictionaryArray::Pointer KTNSSortedFloatWithDictionaryArray::objectsBeforeFloat(
    float value) const {
    return std::static_pointer_cast<KTNSSortedFloatWithDictionaryArray>(
        objectsBeforeObject(elementAt(value * (1 - tolerancePercentage()), {})));
}

std::shared_ptr<BookmarkList> bookmarkListFromStoredObject(const QVariant &stored) {
    auto list = objectOf<KTNSSortedArray>(stored);
    if (!list)
        return nullptr;
    QList<Bookmark::Pointer> converted;
    // Some lists were stored with the elements of the class before, so each element tells what it is.
    for (const QVariant &element : list->array()) {
        if (auto bookmark = objectOf<Bookmark>(element)) {
            converted.append(bookmark);
        } else if (auto number = objectOf<KTNSNumberWithDictionary>(element)) {
            const QVariantMap dictionary = number->dictionary();
            auto old = make<Bookmark>();
            if (!old->KT_initWithDictionary(dictionary))
                continue;
            old->setImageFileName(dictionary.value(u"image"_s).toString());
            converted.append(old->bookmarkByChangingPosition(number->doubleValue()));
        } else if (isNumber(element)) {
            converted.append(Bookmark::bookmarkWithPosition(element.toDouble(), {}));
        }
    }
    return BookmarkList::listWithBookmarks(converted);
}

void registerBookmarkClasses() {
    registerArchivedClass<Bookmark>();
    registerArchivedClass<BookmarkList>();
    registerArchivedClass<KTNSNumberWithDictionary>();
    registerArchivedClass<KTNSNumberWithDescription>();
    registerArchivedClass<KTNSSortedFloatArray>();
    registerArchivedClass<KTSortedFloatArray>();
    registerArchivedClass<SortedFloatArray>();
    registerArchivedClass<KTNSSortedFloatWithDescriptionArray>();
    registerArchivedClass<KTNSSortedFloatWithDictionaryArray>();
    registerJSONClass<Bookmark>(u"Bookmark"_s);
    registerJSONClass<BookmarkList>(u"BookmarkList"_s);
    registerJSONClass<KTNSNumberWithDictionary>(u"KTNSNumberWithDictionary"_s);
    registerJSONClass<KTNSSortedFloatWithDictionaryArray>(u"KTNSSortedFloatWithDictionaryArray"_s);
}
