#pragma once

#include "InHouseLibrary/Foundation/Formats/KTNSJSON.h"
#include "Platform/Formats/KeyedArchive.h"
#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Values.h"

#include <functional>

inline const QString KTNSSortedArrayArrayKey = u"array"_s;

/// An element that can say which of two comes first: -1, 0 or 1.
class KTNSComparing {
public:
    virtual ~KTNSComparing() = default;
    virtual int compare(const QVariant &other) const = 0;
};

/// An element that stands somewhere on a line: its distance from another one is negative when it comes before
/// it.
class KTNSDistanceMeasuring {
public:
    virtual ~KTNSDistanceMeasuring() = default;
    virtual double distanceTo(const QVariant &other) const = 0;
};

/// A collection that its comparator keeps in order. Elements are plain values or objects (see variantOf()).
///
/// Belongs to one thread at a time; `array()` hands out snapshots for others. The key "array" is observable,
/// with the places inserted, removed or replaced. Places that don't exist are NotFound.
class KTNSSortedArray : public Object, public Archivable, public KTNSJSONProtocol {
public:
    /// Answers -1 when the first comes before the second, 1 when it comes after, else 0.
    using Comparator = std::function<int(const QVariant &, const QVariant &)>;
    /// Where the target lies as seen from an element: 1 when the element comes before it, -1 when after.
    using OrderingBlock = std::function<int(const QVariant &)>;
    using DistanceBlock = std::function<double(const QVariant &)>;
    using ReplacementBlock = std::function<QVariant(const QVariant &element, qint64 index, bool *stop)>;

    KTNSSortedArray();
    virtual void init();
    virtual void init(const QVariantList &elements, const Comparator &comparator = {});

    const Comparator &comparator() const { return m_comparator; }
    /// Sorts anew; observers hear of it only when the order changes. Without one, elements are compared by
    /// what they are: values by value, objects as KTNSComparing or KTNSDistanceMeasuring say.
    void setComparator(const Comparator &comparator);
    /// The class of the elements as archives name it; empty until it is set or the first object is added.
    virtual QString objectsClass() const { return m_objectsClass; }
    void setObjectsClass(const QString &name) { m_objectsClass = name; }

    QVariantList array() const { return m_elements; }
    qint64 count() const { return m_elements.size(); }
    bool isEmpty() const { return m_elements.isEmpty(); }
    QVariant firstObject() const { return m_elements.value(0); }
    QVariant lastObject() const { return m_elements.value(m_elements.size() - 1); }
    /// Throws a range exception for a place that doesn't exist.
    const QVariant &objectAtIndex(qint64 index) const;
    template <typename T>
    std::shared_ptr<T> objectAtIndex(qint64 index) const {
        return objectOf<T>(objectAtIndex(index));
    }
    auto begin() const { return m_elements.cbegin(); }
    auto end() const { return m_elements.cend(); }

    // Where the target has equals in the array, "or equal" answers the equal that lies nearest to the array's
    // end on the side named: the first one for "before", the last one for "after".
    qint64 indexOfObjectBeforeBlock(const OrderingBlock &block) const;
    qint64 indexOfObjectAfterBlock(const OrderingBlock &block) const;
    /// The block answers the target's place minus the element's. Of two equally near ones, the later.
    qint64 indexOfObjectNearestToBlock(const DistanceBlock &block) const;
    qint64 indexOfObjectBeforeObject(const QVariant &object) const;
    qint64 indexOfObjectBeforeOrEqualToObject(const QVariant &object) const;
    qint64 indexOfObjectAfterObject(const QVariant &object) const;
    qint64 indexOfObjectAfterOrEqualToObject(const QVariant &object) const;
    qint64 indexOfObjectNearestToObject(const QVariant &object) const;
    // Invalid when there is none.
    QVariant objectBeforeObject(const QVariant &object) const;
    QVariant objectBeforeOrEqualToObject(const QVariant &object) const;
    QVariant objectAfterObject(const QVariant &object) const;
    QVariant objectAfterOrEqualToObject(const QVariant &object) const;
    std::shared_ptr<KTNSSortedArray> objectsBeforeObject(const QVariant &object) const;
    std::shared_ptr<KTNSSortedArray> objectsAfterObject(const QVariant &object) const;
    std::shared_ptr<KTNSSortedArray> objectsAtIndexes(const IndexSet &indexes) const;
    std::shared_ptr<KTNSSortedArray> copy() const;
    /// The object itself, even if it changed and now stands out of order; without it, the first of its
    /// equals.
    qint64 indexOfObject(const QVariant &object) const;
    bool containsObject(const QVariant &object) const { return indexOfObject(object) != NotFound; }

    /// Goes before its equals. Answers its place.
    virtual qint64 addObject(const QVariant &object);
    virtual void removeObjectAtIndex(qint64 index);
    virtual void removeObjectsAtIndexes(const IndexSet &indexes);
    /// Answers the place it had.
    virtual qint64 removeObject(const QVariant &object);
    void removeAllObjects();
    /// Remove what comes before or after the object, its equals apart; answer how many went.
    qint64 trimBeforeObject(const QVariant &object);
    qint64 trimAfterObject(const QVariant &object);
    /// Throws when the new element would break the order.
    void replaceObjectAtIndex(qint64 index, const QVariant &object);
    /// The block must keep the order. Without indexes, all elements.
    void replaceObjectsAtIndexes(const IndexSet *indexes, const ReplacementBlock &block);
    void setArray(const QVariantList &elements);
    void setSortedArray(const KTNSSortedArray &other);
    void setPreSortedArray(const QVariantList &elements);
    /// The other one must be sorted by the same rule.
    void addObjectsFromSortedArray(const KTNSSortedArray &other);

    QVariant valueForKey(const QString &key) const override;

    QString archivedClassName() const override { return u"KTNSSortedArray"_s; }
    void encodeWith(ArchiveEncoder &encoder) const override;
    /// The elements stay in their stored order.
    bool initWith(ArchiveDecoder &decoder) override;
    bool KT_initWithDictionary(const QVariantMap &dictionary) override;
    QVariantMap KT_dictionaryRepresentationUsingManager(const KTNSJSONClassManager &manager) const override;

protected:
    /// A new array of the receiver's class, for copies and parts.
    virtual std::shared_ptr<KTNSSortedArray> newInstance() const;

private:
    std::shared_ptr<KTNSSortedArray> part(const QVariantList &elements) const;
    bool isBefore(qint64 index, const OrderingBlock &block) const { return block(m_elements[index]) == 1; }

    QVariantList m_elements;
    Comparator m_comparator;
    QString m_objectsClass;
};
