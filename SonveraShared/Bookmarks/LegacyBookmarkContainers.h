#pragma once

#include "SonveraShared/Bookmarks/BookmarkList.h"
#include "SonveraShared/Bookmarks/NumberWithValue.h"

#include <limits>

/// Moments in seconds, in order: how old versions stored the bookmarks of a memo. Kept so that their data can
/// be read.
class SortedFloats : public KTNSSortedArray {
public:
    float minValue() const { return m_minValue; }
    void setMinValue(float value) { m_minValue = value; }
    float maxValue() const { return m_maxValue; }
    void setMaxValue(float value) { m_maxValue = value; }
    /// How much further away than the moment asked for "before" and "after" begin; 0.01 stands for 1 %.
    float tolerancePercentage() const { return m_tolerance; }
    void setTolerancePercentage(float tolerance) { m_tolerance = tolerance; }

    // Places that don't exist are NotFound.
    qint64 addFloat(float value);
    qint64 removeFloat(float value);
    qint64 removeFloatNear(float value);
    bool containsFloat(float value) const;
    /// The limit when there is none.
    float floatAfter(float value) const;
    float floatBefore(float value) const;
    /// 0 when empty.
    float floatNear(float value) const;
    /// Answer how many went.
    qint64 trimBeforeFloat(double value);
    qint64 trimAfterFloat(double value);
    void addFloatToAllFloats(float shift);
    /// Only to those at or after `position`. Throws when that would change their order.
    void addFloatToAllFloats(float shift, float after);
    qint64 indexBelowFloat(double value) const;
    qint64 indexBelowOrEqualToFloat(double value) const;

    void encodeWith(ArchiveEncoder &encoder) const override;
    bool initWith(ArchiveDecoder &decoder) override;
    bool KT_initWithDictionary(const QVariantMap &dictionary) override;
    QVariantMap KT_dictionaryRepresentationUsingManager(const KTNSJSONClassManager &manager) const override;

protected:
    /// An element that stands at `value`, keeping what belongs to `old`, if any.
    virtual QVariant elementAt(double value, const QVariant &old = {}) const;
    virtual bool isElement(const QVariant &value) const { return isNumber(value); }
    /// For copies and parts.
    std::shared_ptr<KTNSSortedArray> configured(const std::shared_ptr<SortedFloats> &instance) const;
    static double valueOf(const QVariant &element);
    qint64 indexNearestTo(float value) const;
    static OrderingBlock orderAround(double value);

private:
    float m_minValue = std::numeric_limits<float>::lowest();
    float m_maxValue = std::numeric_limits<float>::max();
    float m_tolerance = 0.01f;
};

class KTNSSortedFloatArray : public SortedFloats {
public:
    QString archivedClassName() const override { return u"KTNSSortedFloatArray"_s; }

protected:
    std::shared_ptr<KTNSSortedArray> newInstance() const override {
        return configured(make<KTNSSortedFloatArray>());
    }
};

/// The oldest form.
class KTSortedFloatArray : public SortedFloats {
public:
    QString archivedClassName() const override { return u"KTSortedFloatArray"_s; }

protected:
    std::shared_ptr<KTNSSortedArray> newInstance() const override {
        return configured(make<KTSortedFloatArray>());
    }
};

class SortedFloatArray : public SortedFloats {
public:
    QString archivedClassName() const override { return u"SortedFloatArray"_s; }

protected:
    std::shared_ptr<KTNSSortedArray> newInstance() const override {
        return configured(make<SortedFloatArray>());
    }
};

/// Moments with something that belongs to each: `Element` is the number's class.
template <typename Element>
class SortedFloatsWith : public SortedFloats {
public:
    using SortedFloats::addFloat;
    qint64 addFloat(float value, const QVariant &belonging) {
        return addObject(variantOf(make<Element>(double(value), belonging)));
    }

protected:
    /// Of the element that is nearest.
    QVariant belongingTo(float value) const {
        const qint64 index = indexNearestTo(value);
        return index == NotFound ? QVariant() : objectAtIndex<Element>(index)->value();
    }
    void setBelonging(const QVariant &belonging, float value) {
        const qint64 index = indexNearestTo(value);
        if (index != NotFound)
            replaceObjectAtIndex(index, variantOf(make<Element>(valueOf(objectAtIndex(index)), belonging)));
    }
    QVariant elementAt(double value, const QVariant &old = {}) const override {
        const auto element = objectOf<Element>(old);
        return variantOf(make<Element>(value, element ? element->value() : QVariant()));
    }
    bool isElement(const QVariant &value) const override { return bool(objectOf<Element>(value)); }
};

/// Moments with texts. Read from an archive, it becomes a BookmarkList.
class KTNSSortedFloatWithDescriptionArray : public SortedFloatsWith<KTNSNumberWithDescription> {
public:
    QString descriptionForFloat(float value) const { return belongingTo(value).toString(); }
    void setDescription(const QString &description, float forFloat) { setBelonging(description, forFloat); }

    QString archivedClassName() const override { return u"KTNSSortedFloatWithDescriptionArray"_s; }
    bool initWith(ArchiveDecoder &decoder) override;
    ObjectPointer replacement() override;

protected:
    std::shared_ptr<KTNSSortedArray> newInstance() const override {
        return configured(make<KTNSSortedFloatWithDescriptionArray>());
    }
};

/// Moments with dictionaries, which describe bookmarks.
class KTNSSortedFloatWithDictionaryArray : public SortedFloatsWith<KTNSNumberWithDictionary> {
public:
    using Pointer = std::shared_ptr<KTNSSortedFloatWithDictionaryArray>;
    using Element = std::shared_ptr<KTNSNumberWithDictionary>;

    QVariantMap dictionaryForFloat(float value) const { return belongingTo(value).toMap(); }
    void setDictionary(const QVariantMap &dictionary, float forFloat) { setBelonging(dictionary, forFloat); }
    // Null when there is none.
    Element objectAfterFloat(float value) const;
    Element objectBeforeFloat(float value) const;
    Element objectBeforeOrEqualToFloat(float value) const;
    Element objectEqualToFloat(float value) const;
    Pointer objectsAfterFloat(float value) const;
    Pointer objectsBeforeFloat(float value) const;

    QString objectsClass() const override { return u"KTNSNumberWithDictionary"_s; }
    QString archivedClassName() const override { return u"KTNSSortedFloatWithDictionaryArray"_s; }

protected:
    std::shared_ptr<KTNSSortedArray> newInstance() const override {
        return configured(make<KTNSSortedFloatWithDictionaryArray>());
    }
};

/// The bookmarks in any of the containers that memos were stored with. Null for anything else.
std::shared_ptr<BookmarkList> bookmarkListFromStoredObject(const QVariant &stored);

/// Makes all classes of bookmarks known to archives and JSON.
void registerBookmarkClasses();
