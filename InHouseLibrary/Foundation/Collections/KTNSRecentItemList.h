#pragma once

#include "Platform/Formats/KeyedArchive.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Values.h"

#include <optional>

/// One entry: the item, its weight, when it came, and what its owner keeps with it.
class KTNSRecentItemListItem : public Object, public Archivable {
public:
    static std::shared_ptr<KTNSRecentItemListItem> itemWithItem(const QVariant &item, qint64 weight = 0,
        const QVariant &context = {}, const QString &itemClass = {}, const QString &contextClass = {});
    /// The public name of a class, whatever private one an archive gives.
    static QString normalizedClassNameFromName(const QString &name);

    QVariant item;
    qint64 weight = 0;
    Date date = Date::now();
    QVariant context;
    QString itemClass;
    QString contextClass;

    QString description() const override;
    QString archivedClassName() const override { return u"KTNSRecentItemListItem"_s; }
    void encodeWith(ArchiveEncoder &encoder) const override;
    bool initWith(ArchiveDecoder &decoder) override;
};

class KTNSRecentItemList;

/// Called on the changing thread while the list holds its lock.
class KTNSRecentItemListDelegate {
public:
    virtual ~KTNSRecentItemListDelegate() = default;
    virtual void recentItemListDidAddItem(
        KTNSRecentItemList *list, const std::shared_ptr<KTNSRecentItemListItem> &entry, qint64 index) = 0;
    virtual void recentItemListDidRemoveItems(
        KTNSRecentItemList *list, const QVariantList &items, const IndexSet &indexes) = 0;
    virtual void recentItemListDidMoveItem(KTNSRecentItemList *list,
        const std::shared_ptr<KTNSRecentItemListItem> &entry, qint64 fromIndex, qint64 toIndex) = 0;
};

/// Items with a weight and a date, in order, of which those that break a limit are removed: at the next
/// query, or by a timer when they grow too old. The first entry is never removed for its weight alone. May be
/// used from any thread.
class KTNSRecentItemList : public Object, public Archivable {
public:
    /// `None` inserts by decreasing weight and never sorts again.
    enum SortOrder : qint64 {
        None = 0,
        DecreasingWeight = 1,
        IncreasingWeight = 2,
        DecreasingDate = 3,
        IncreasingDate = 4
    };
    using Entry = std::shared_ptr<KTNSRecentItemListItem>;
    using ItemReplacer = std::function<QVariant(const QVariant &item)>;

    void init() {}
    void init(const QVariantList &items, const QList<qint64> *weights, const QVariantList *contexts);
    /// Throws when weights or contexts are given and aren't as many as the items.
    void setItems(const QVariantList &items, const QList<qint64> *weights, const QVariantList *contexts);

    /// Answers the entry's place; NotFound when it would lie beyond the count limit. An item that is in the
    /// list gets the new weight and context, and keeps its date.
    qint64 addItem(const QVariant &item, qint64 weight = 0, const QVariant &context = {});
    void setWeight(qint64 weight, qint64 index);
    void setDate(Date date, qint64 index);
    void setContext(const QVariant &context, qint64 index);
    QVariant itemAtIndex(qint64 index) const;
    qint64 weightOfItemAtIndex(qint64 index) const;
    QVariant contextOfItemAtIndex(qint64 index) const;
    Date dateOfItemAtIndex(qint64 index) const;
    qint64 indexOfItem(const QVariant &item);
    qint64 removeItem(const QVariant &item);
    void removeItemAtIndex(qint64 index);
    void removeItemsAtIndexes(const IndexSet &indexes);
    void removeAllItems();

    /// Places that the block reads stay valid until it ends, as far as limits go.
    void queriesWithBlock(const std::function<void()> &block);
    QVariantList sortedItems();
    QList<qint64> sortedWeights() const;
    /// The null marker stands where there is no context.
    QVariantList sortedContexts() const;
    qint64 count() const;
    qint64 totalWeight() const;

    // Limits; 0 means none.
    double itemExpirationTime() const;
    void setItemExpirationTime(double seconds);
    qint64 countLimit() const;
    void setCountLimit(qint64 limit);
    quint64 weightLimit() const;
    void setWeightLimit(quint64 limit);
    /// 0: weights stay; 2: each loses one when a day or more has gone; else one for each day.
    qint64 weightDecayType() const;
    void setWeightDecayType(qint64 type);
    qint64 sortOrder() const;
    void setSortOrder(qint64 order);
    // Names of the declared classes that archives carry for new entries.
    QString itemClass, contextClass;

    void setDelegate(const std::shared_ptr<KTNSRecentItemListDelegate> &delegate);
    /// Set by every change; the owner clears it after saving.
    bool needsSave() const;
    void setNeedsSave(bool needsSave);
    void updateItemsRemovingNonCompliantIfNeeded();
    /// The date by which entries are too old. Where the clock is suddenly far ahead, it is an earlier one for
    /// a day.
    Date dateForExpiration();

    QString archivedClassName() const override { return u"KTNSRecentItemList"_s; }
    void encodeWith(ArchiveEncoder &encoder) const override { encodeWith(encoder, {}); }
    bool initWith(ArchiveDecoder &decoder) override { return initWith(decoder, {}); }
    // With a replacer, archives hold what it makes of each item.
    void encodeWith(ArchiveEncoder &encoder, const ItemReplacer &replacer) const;
    bool initWith(ArchiveDecoder &decoder, const ItemReplacer &replacer);

private:
    qint64 addOrUpdate(const QVariant &item, qint64 index, std::optional<qint64> weight,
        const QVariant &context, std::optional<Date> date);
    qint64 insertEntry(const Entry &entry);
    const Entry &entryAtIndex(qint64 index) const;
    template <typename Value>
    void setLimit(Value &field, Value value);
    bool breaksLimits() const;
    void setNeedsUpdateIfNeeded();
    void updateItemsRemovingNonCompliant();
    void updateWeightsForDecay(Date date);

    /// After an entry came.
    void noteText(const Entry &entry);
    /// After it went.
    void forgetText(const Entry &entry);

    QList<Entry> m_entries;
    /// By the texts that are their items, so that one of thousands is found without a look at the others.
    QMultiHash<QString, const KTNSRecentItemListItem *> m_texts;
    qint64 m_totalWeight = 0;
    double m_itemExpirationTime = 0;
    qint64 m_weightDecayType = 0;
    qint64 m_countLimit = 0;
    quint64 m_weightLimit = 0;
    qint64 m_sortOrder = DecreasingWeight;
    std::weak_ptr<KTNSRecentItemListDelegate> m_delegate;
    bool m_needsSave = false;
    bool m_needsSort = false;
    bool m_needsUpdate = false;
    int m_preventsUpdateCount = 0;
    std::optional<Date> m_weightUpdateDate;
    std::optional<Date> m_nextItemExpirationDate;
    /// How far time has surely gone, and when it was noted.
    std::optional<Date> m_trustedDate;
    double m_trustedUptime = 0;
    /// What the clock said when it first was far ahead of that.
    std::optional<Date> m_jumpDate;
    Timer m_expirationTimer;
};

/// Makes both classes known to archives.
void registerRecentItemListClasses();
