/*
 * Keeps items with a weight, date and context in sorted order, and drops those that are too old,
 * too many or too heavy. Changes keep the order by taking an entry out and inserting it again;
 * broken limits are only noted in m_needsUpdate. The cleanup itself, with decay, sorting and
 * removal, waits for the next query that asks for it or for the expiration timer. m_totalWeight
 * and m_texts mirror m_entries and must change together with it. Methods call each other with
 * monitor() held, so it must allow nesting, and the delegate is called under it too.
 */
#include "InHouseLibrary/Foundation/Collections/KTNSRecentItemList.h"

#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Exception.h"

namespace {
constexpr double secondsPerDay = 86400;
/// The timer comes a little late, so that the entry is surely too old by then.
constexpr double expirationDelay = 5;

/// A device without a battery for its clock begins in 1970 and learns the time later.
bool isFromWrongClock(Date date, Date now) {
    constexpr Date year2020(599'616'000);
    constexpr double day = 86400;
    // A date up to a day ahead of now still passes. One further ahead would stay until the clock
    // had caught up with it.
    return date < year2020 || date.secondsSince(now) > day;
}

// The fallback for entries that carry no class name. An archivable object names itself; what is
// neither that nor text nor number is stored as NSObject.
QString classNameOf(const QVariant &value) {
    if (const auto archivable = objectOf<Archivable>(value))
        return archivable->archivedClassName();
    if (isText(value))
        return u"NSString"_s;
    if (isNumber(value))
        return u"NSNumber"_s;
    return u"NSObject"_s;
}

/// Whether `left` belongs before `right`.
bool comesBefore(qint64 sortOrder, const KTNSRecentItemListItem &left, const KTNSRecentItemListItem &right) {
    switch (sortOrder) {
    case KTNSRecentItemList::IncreasingWeight:
        return left.weight != right.weight ? left.weight < right.weight : left.date < right.date;
    case KTNSRecentItemList::DecreasingDate:
        return left.date > right.date;
    case KTNSRecentItemList::IncreasingDate:
        return left.date < right.date;
    default:
        // None comes here too, so insertion then goes by falling weight. Of equal weights the
        // older entry comes first, as it does for IncreasingWeight.
        return left.weight != right.weight ? left.weight > right.weight : left.date < right.date;
    }
}
} // namespace

// Leaves the date at the member's default, so whoever copies an entry this way must set the date
// afterwards, as the list's encodeWith does.
std::shared_ptr<KTNSRecentItemListItem> KTNSRecentItemListItem::itemWithItem(const QVariant &item,
    qint64 weight, const QVariant &context, const QString &itemClass, const QString &contextClass) {
    auto entry = make<KTNSRecentItemListItem>();
    entry->item = item;
    entry->weight = weight;
    entry->context = context;
    entry->itemClass = itemClass;
    entry->contextClass = contextClass;
    return entry;
}

QString KTNSRecentItemListItem::normalizedClassNameFromName(const QString &name) {
    if (name.isEmpty())
        return u"NSObject"_s;
    // These are Foundation's private concrete classes behind strings and numbers. They become the
    // public names, so "__NSCFString" reads as "NSString"; an unknown name stays as it is.
    if (name == u"NSTaggedPointerString" || name == u"__NSCFString")
        return u"NSString"_s;
    return name == u"__NSCFNumber" ? u"NSNumber"_s : name;
}

QString KTNSRecentItemListItem::description() const {
    return format("<%@: 0x%llx; item: %@ weight: %ld date: %@ context: %@>", archivedClassName(),
        reinterpret_cast<quintptr>(this), item, weight, date, context);
}

void KTNSRecentItemListItem::encodeWith(ArchiveEncoder &encoder) const {
    encoder.encode(itemClass.isEmpty() ? classNameOf(item) : itemClass, u"itemClass"_s);
    encoder.encode(item, u"item"_s);
    encoder.encode(weight, u"weight"_s);
    encoder.encode(QVariant::fromValue(date), u"date"_s);
    // Without a context neither of its keys is written, and initWith takes the missing
    // "contextClass" as the sign that there is none.
    if (!context.isValid())
        return;
    encoder.encode(contextClass.isEmpty() ? classNameOf(context) : contextClass, u"contextClass"_s);
    encoder.encode(context, u"context"_s);
}

bool KTNSRecentItemListItem::initWith(ArchiveDecoder &decoder) {
    itemClass = normalizedClassNameFromName(decoder.decode(u"itemClass"_s).toString());
    item = decoder.decode(u"item"_s);
    weight = decoder.decode(u"weight"_s).toLongLong();
    // Without a usable date the entry keeps its default one. Decoding answers true even if the
    // item is missing; the list's initWith sorts such entries out.
    if (const QVariant stored = decoder.decode(u"date"_s); isDate(stored))
        date = stored.value<Date>();
    if (decoder.contains(u"contextClass"_s)) {
        contextClass = normalizedClassNameFromName(decoder.decode(u"contextClass"_s).toString());
        context = decoder.decode(u"context"_s);
    }
    return true;
}

void KTNSRecentItemList::init(
    const QVariantList &items, const QList<qint64> *weights, const QVariantList *contexts) {
    setItems(items, weights, contexts);
    // setItems marks the list as changed, but its first content needs no saving.
    setNeedsSave(false);
}

void KTNSRecentItemList::setItems(
    const QVariantList &items, const QList<qint64> *weights, const QVariantList *contexts) {
    // Checked before anything is removed, so a mismatch throws and leaves the list as it was. A
    // null pointer is fine: weights are then 0 and contexts empty.
    if ((weights && weights->size() != items.size()) || (contexts && contexts->size() != items.size()))
        throw Exception(
            InvalidArgumentException, u"Number of weights and contexts must match number of items"_s);
    std::lock_guard lock(monitor());
    removeAllItems();
    // addItem looks for an equal item first, so a repeated one gives a single entry with the last
    // weight: a, b, a with weights 1, 2, 3 leaves a with 3 and b with 2.
    for (qsizetype index = 0; index < items.size(); ++index)
        addItem(items[index], weights ? (*weights)[index] : 0, contexts ? (*contexts)[index] : QVariant());
    m_needsSave = true;
    setNeedsUpdateIfNeeded();
}

// An item that is already there keeps its date and its stored value; the weight is replaced, not
// added to, and the context only if the new one is valid. Answers the final place, or NotFound if
// the count limit leaves no room.
qint64 KTNSRecentItemList::addItem(const QVariant &item, qint64 weight, const QVariant &context) {
    std::lock_guard lock(monitor());
    const qint64 index = indexOfItem(item);
    return index == NotFound ? addOrUpdate(item, NotFound, weight, context, {})
                             : addOrUpdate({}, index, weight, context, {});
}

void KTNSRecentItemList::setWeight(qint64 weight, qint64 index) {
    addOrUpdate({}, index, weight, {}, {});
}

void KTNSRecentItemList::setDate(Date date, qint64 index) {
    addOrUpdate({}, index, {}, {}, date);
}

void KTNSRecentItemList::setContext(const QVariant &context, qint64 index) {
    std::lock_guard lock(monitor());
    // Set directly, since addOrUpdate takes an invalid context to mean "no change". Only this way
    // can a context be cleared.
    entryAtIndex(index)->context = context;
    m_needsSave = true;
}

// A valid item is added without a search for an equal one, which is up to the caller; otherwise
// the entry at the index is changed. Empty optionals and an invalid context leave their field
// alone. Answers where the entry is afterwards, or NotFound if it fell out of the list.
qint64 KTNSRecentItemList::addOrUpdate(const QVariant &item, qint64 index, std::optional<qint64> weight,
    const QVariant &context, std::optional<Date> date) {
    if (!item.isValid() && index == NotFound)
        assertionFailure(u"Needs an item to add or a valid index to update."_s);
    std::lock_guard lock(monitor());
    if (item.isValid()) {
        const Entry entry =
            KTNSRecentItemListItem::itemWithItem(item, weight.value_or(0), context, itemClass, contextClass);
        if (date)
            entry->date = *date;
        const qint64 place = insertEntry(entry);
        if (const auto delegate = m_delegate.lock(); delegate && place != NotFound)
            delegate->recentItemListDidAddItem(this, entry, place);
        return place;
    }

    // A copy of the pointer, not a reference: the entry must outlive its removal from m_entries
    // below.
    const Entry entry = entryAtIndex(index);
    bool moves = false;
    if (context.isValid()) {
        entry->context = context;
        m_needsSave = true;
    }
    if (weight && *weight != entry->weight) {
        // Only the difference is added while the entry stays in place. With a total of 20, going
        // from 3 to 10 gives 27; if the entry then moves, its 10 are taken off and insertEntry
        // adds them again.
        m_totalWeight += *weight - entry->weight;
        entry->weight = *weight;
        m_needsSave = true;
        moves |= m_sortOrder == DecreasingWeight || m_sortOrder == IncreasingWeight;
    }
    if (date && *date != entry->date) {
        entry->date = *date;
        m_nextItemExpirationDate.reset(); // It may be too old already.
        m_needsSave = true;
        moves |= m_sortOrder == DecreasingDate || m_sortOrder == IncreasingDate;
    }
    if (!moves)
        return index;

    // Taken out before the search, because the binary search in insertEntry needs the other
    // entries in order, without one that has just changed its key. Text and weight go too, as
    // insertEntry notes both again.
    m_entries.removeAt(index);
    forgetText(entry);
    m_totalWeight -= entry->weight;
    const qint64 place = insertEntry(entry);
    if (const auto delegate = m_delegate.lock()) {
        // The count limit can refuse the entry at its new place. It is gone by then, so the
        // delegate hears of a removal at the old index.
        if (place == NotFound)
            delegate->recentItemListDidRemoveItems(this, {entry->item}, {index});
        else if (place != index)
            delegate->recentItemListDidMoveItem(this, entry, index, place);
    }
    return place;
}

// Finds the first place whose entry doesn't belong before the new one. By falling weight, a newer
// entry of weight 5 among 9, 5, 2 gets place 2. With a count limit of 2 it is refused and nothing
// changes; with 3 it goes in, and the fourth entry is left for the next cleanup.
qint64 KTNSRecentItemList::insertEntry(const Entry &entry) {
    const auto before = [this](const Entry &left, const Entry &right) {
        return comesBefore(m_sortOrder, *left, *right);
    };
    const qint64 place =
        std::lower_bound(m_entries.cbegin(), m_entries.cend(), entry, before) - m_entries.cbegin();
    if (m_countLimit >= 1 && place >= m_countLimit)
        return NotFound;
    m_needsSave = true;
    m_entries.insert(place, entry);
    noteText(entry);
    m_totalWeight += entry->weight;
    setNeedsUpdateIfNeeded();
    return place;
}

// Lets indexOfItem tell that a text is unknown without a walk through the list. The stored
// pointers own nothing, so an entry must be forgotten here before it goes.
void KTNSRecentItemList::noteText(const Entry &entry) {
    if (isText(entry->item))
        m_texts.insert(entry->item.toString(), entry.get());
}

void KTNSRecentItemList::forgetText(const Entry &entry) {
    // Removes only the pair of text and entry, so another entry with the same text stays known.
    if (isText(entry->item))
        m_texts.remove(entry->item.toString(), entry.get());
}

// The reference points into m_entries: it holds only while monitor() is locked and the list isn't
// changed.
const KTNSRecentItemList::Entry &KTNSRecentItemList::entryAtIndex(qint64 index) const {
    if (index < 0 || index >= m_entries.size())
        throw Exception(
            RangeException, u"Index %1 beyond bounds of %2 items"_s.arg(index).arg(m_entries.size()));
    return m_entries[index];
}

// Reading by index does no cleanup, so an index from indexOfItem still fits if nothing changed the
// list in between.
QVariant KTNSRecentItemList::itemAtIndex(qint64 index) const {
    std::lock_guard lock(monitor());
    return entryAtIndex(index)->item;
}

qint64 KTNSRecentItemList::weightOfItemAtIndex(qint64 index) const {
    std::lock_guard lock(monitor());
    return entryAtIndex(index)->weight;
}

QVariant KTNSRecentItemList::contextOfItemAtIndex(qint64 index) const {
    std::lock_guard lock(monitor());
    return entryAtIndex(index)->context;
}

Date KTNSRecentItemList::dateOfItemAtIndex(qint64 index) const {
    std::lock_guard lock(monitor());
    return entryAtIndex(index)->date;
}

// Cleans up first, which can remove and reorder entries, so indexes obtained earlier may no longer
// fit.
qint64 KTNSRecentItemList::indexOfItem(const QVariant &item) {
    std::lock_guard lock(monitor());
    updateItemsRemovingNonCompliantIfNeeded();
    const auto known =
        isText(item) ? m_texts.values(item.toString()) : QList<const KTNSRecentItemListItem *>();
    if (isText(item) && known.isEmpty())
        return NotFound;
    // For text the entries are already known and the walk only finds the position by pointer.
    // Other values are compared one by one.
    const auto found = std::ranges::find_if(std::as_const(m_entries), [&](const Entry &entry) {
        return isText(item) ? known.contains(entry.get()) : valuesEqual(entry->item, item);
    });
    return found == m_entries.cend() ? NotFound : found - m_entries.cbegin();
}

qint64 KTNSRecentItemList::removeItem(const QVariant &item) {
    std::lock_guard lock(monitor());
    const qint64 index = indexOfItem(item);
    removeItemAtIndex(index);
    // The index from before the removal, or NotFound, which removeItemAtIndex ignores.
    return index;
}

void KTNSRecentItemList::removeItemAtIndex(qint64 index) {
    if (index != NotFound)
        removeItemsAtIndexes({index});
}

void KTNSRecentItemList::removeItemsAtIndexes(const IndexSet &indexes) {
    std::lock_guard lock(monitor());
    if (indexes.isEmpty())
        return;
    QVariantList items;
    // Weight and text are settled while the indexes still match; after removeIf the entries are
    // out of reach.
    for (qint64 index : indexes) {
        const Entry &entry = entryAtIndex(index);
        m_totalWeight -= entry->weight;
        forgetText(entry);
        if (entry->item.isValid())
            items.append(entry->item);
    }
    qint64 index = 0;
    // The counter follows the old positions, so {0, 2} of a, b, c, d leaves b and d. The delegate
    // gets these old indexes as well.
    m_entries.removeIf([&](const Entry &) { return indexes.contains(index++); });
    m_needsSave = true;
    if (const auto delegate = m_delegate.lock())
        delegate->recentItemListDidRemoveItems(this, items, indexes);
}

void KTNSRecentItemList::removeAllItems() {
    std::lock_guard lock(monitor());
    removeItemsAtIndexes(IndexSet::range(0, m_entries.size()));
    m_totalWeight = 0;
}

// Cleans up once and then holds further cleanups off, so that several queries in the block don't
// see entries expire between them. monitor() isn't held while the block runs, so other threads can
// still change the list.
void KTNSRecentItemList::queriesWithBlock(const std::function<void()> &block) {
    {
        std::lock_guard lock(monitor());
        updateItemsRemovingNonCompliantIfNeeded();
        ++m_preventsUpdateCount;
    }
    // Lowers the count even if the block throws. It is a count and not a flag so that calls can
    // nest.
    const auto allowAgain = qScopeGuard([this] {
        std::lock_guard lock(monitor());
        --m_preventsUpdateCount;
    });
    block();
}

QVariantList KTNSRecentItemList::sortedItems() {
    std::lock_guard lock(monitor());
    // The weights and contexts are read without this cleanup. For lists that match by position,
    // ask for them inside queriesWithBlock.
    updateItemsRemovingNonCompliantIfNeeded();
    QVariantList items;
    for (const Entry &entry : std::as_const(m_entries))
        items.append(entry->item);
    return items;
}

QList<qint64> KTNSRecentItemList::sortedWeights() const {
    std::lock_guard lock(monitor());
    QList<qint64> weights;
    for (const Entry &entry : m_entries)
        weights.append(entry->weight);
    return weights;
}

QVariantList KTNSRecentItemList::sortedContexts() const {
    std::lock_guard lock(monitor());
    QVariantList contexts;
    // A null value fills the gap of a missing context, so positions stay in line with the items.
    for (const Entry &entry : m_entries)
        contexts.append(entry->context.isValid() ? entry->context : nullValue());
    return contexts;
}

qint64 KTNSRecentItemList::count() const {
    std::lock_guard lock(monitor());
    return m_entries.size();
}

qint64 KTNSRecentItemList::totalWeight() const {
    std::lock_guard lock(monitor());
    return m_totalWeight;
}

// Removes nothing by itself: entries that break the new limit go at the next cleanup. Setting the
// same value again asks for a cleanup but not for saving.
template <typename Value>
void KTNSRecentItemList::setLimit(Value &field, Value value) {
    std::lock_guard lock(monitor());
    if (field != value)
        m_needsSave = true;
    field = value;
    m_needsUpdate = true;
}

double KTNSRecentItemList::itemExpirationTime() const {
    std::lock_guard lock(monitor());
    return m_itemExpirationTime;
}
void KTNSRecentItemList::setItemExpirationTime(double seconds) {
    setLimit(m_itemExpirationTime, seconds);
}
qint64 KTNSRecentItemList::countLimit() const {
    std::lock_guard lock(monitor());
    return m_countLimit;
}
void KTNSRecentItemList::setCountLimit(qint64 limit) {
    setLimit(m_countLimit, limit);
}
quint64 KTNSRecentItemList::weightLimit() const {
    std::lock_guard lock(monitor());
    return m_weightLimit;
}
void KTNSRecentItemList::setWeightLimit(quint64 limit) {
    setLimit(m_weightLimit, limit);
}
qint64 KTNSRecentItemList::weightDecayType() const {
    std::lock_guard lock(monitor());
    return m_weightDecayType;
}
void KTNSRecentItemList::setWeightDecayType(qint64 type) {
    setLimit(m_weightDecayType, type);
}
qint64 KTNSRecentItemList::sortOrder() const {
    std::lock_guard lock(monitor());
    return m_sortOrder;
}

void KTNSRecentItemList::setSortOrder(qint64 order) {
    std::lock_guard lock(monitor());
    setLimit(m_sortOrder, order);
    // The sorting waits for the cleanup that setLimit has just asked for.
    m_needsSort |= !m_entries.isEmpty();
}

void KTNSRecentItemList::setDelegate(const std::shared_ptr<KTNSRecentItemListDelegate> &delegate) {
    std::lock_guard lock(monitor());
    m_delegate = delegate;
}

bool KTNSRecentItemList::needsSave() const {
    std::lock_guard lock(monitor());
    return m_needsSave;
}

void KTNSRecentItemList::setNeedsSave(bool needsSave) {
    std::lock_guard lock(monitor());
    m_needsSave = needsSave;
}

// A limit of 0 is no limit, and reaching one is still fine: with a count limit of 3, three entries
// pass and four don't. Decay can make the total negative, which would become huge as quint64,
// hence the check before the cast. An unknown expiration date counts as broken, so that a cleanup
// works it out.
bool KTNSRecentItemList::breaksLimits() const {
    return (m_countLimit > 0 && m_entries.size() > m_countLimit) ||
           (m_weightLimit > 0 && m_totalWeight > 0 && quint64(m_totalWeight) > m_weightLimit) ||
           (m_itemExpirationTime > 0 &&
               (!m_nextItemExpirationDate || *m_nextItemExpirationDate < Date::now()));
}

void KTNSRecentItemList::setNeedsUpdateIfNeeded() {
    // Only ever sets the flag, since it may also stand for a changed limit or a pending sort.
    m_needsUpdate |= breaksLimits();
}

void KTNSRecentItemList::updateItemsRemovingNonCompliantIfNeeded() {
    std::lock_guard lock(monitor());
    setNeedsUpdateIfNeeded();
    if (m_needsUpdate)
        updateItemsRemovingNonCompliant();
}

void KTNSRecentItemList::updateItemsRemovingNonCompliant() {
    std::lock_guard lock(monitor());
    // Returns with m_needsUpdate untouched, so a noted cleanup is made up for after the block of
    // queriesWithBlock.
    if (m_preventsUpdateCount > 0)
        return;
    // First, since a delegate that is told of removals may query again.
    m_needsUpdate = false;
    const Date now = Date::now();
    // Comes before sorting and limits, because both depend on the weights that it lowers.
    updateWeightsForDecay(now);
    // Their time begins anew: else they'd go at once, or never.
    if (m_itemExpirationTime > 0)
        for (const Entry &entry : std::as_const(m_entries))
            if (isFromWrongClock(entry->date, now)) {
                entry->date = now;
                m_needsSort = m_needsSave = true;
            }
    // With None the request is dropped and the entries stay as they are.
    if (std::exchange(m_needsSort, false) && m_sortOrder != None)
        std::stable_sort(m_entries.begin(), m_entries.end(), [this](const Entry &left, const Entry &right) {
            return comesBefore(m_sortOrder, *left, *right);
        });

    // May lie behind the clock while a jump of the date isn't trusted yet.
    const Date expirationNow = dateForExpiration();
    qint64 remaining = m_totalWeight;
    std::optional<Date> oldest;
    IndexSet broken;
    // Goes from the end, so the last in order fall first. Weights 5, 4, 3 with a weight limit of 8
    // start at 12: the 3 goes, leaving 9, then the 4, leaving 5, which fits. The first entry never
    // goes for its weight, even if it alone is over the limit; age can still remove it.
    for (qint64 index = m_entries.size() - 1; index >= 0; --index) {
        const KTNSRecentItemListItem &entry = *m_entries[index];
        const bool expired =
            m_itemExpirationTime > 0 && expirationNow.secondsSince(entry.date) > m_itemExpirationTime;
        const bool overCount = m_countLimit > 0 && index >= m_countLimit;
        const bool overWeight =
            m_weightLimit > 0 && index != 0 && remaining > 0 && quint64(remaining) > m_weightLimit;
        if (expired || overCount || overWeight) {
            broken.insert(index);
            remaining = std::max<qint64>(0, remaining - entry.weight);
        } else {
            oldest = std::min(oldest.value_or(entry.date), entry.date);
        }
    }
    // The oldest entry that stays decides when to look again. With a lifetime of 3600 seconds and
    // an entry from 10:00, a cleanup at 10:20 sets the date to 11:00 and the timer to 2405
    // seconds.
    if (m_itemExpirationTime > 0 && oldest) {
        m_nextItemExpirationDate = oldest->addingSeconds(m_itemExpirationTime);
        if (m_jumpDate)
            m_nextItemExpirationDate =
                std::max(*m_nextItemExpirationDate, m_jumpDate->addingSeconds(secondsPerDay));
        m_expirationTimer =
            MainLoop::shared().after(m_nextItemExpirationDate->secondsSince(now) + expirationDelay,
                whileAlive(this, &KTNSRecentItemList::updateItemsRemovingNonCompliant));
    } else {
        m_nextItemExpirationDate.reset();
        m_expirationTimer.invalidate();
    }
    // Comes last, since the delegate may query the list again and must find flags, dates and timer
    // settled. The indexes count in the order after sorting.
    removeItemsAtIndexes(broken);
}

// A clock that is far ahead at one start, and set right later, must cost no entry: a jump that this list
// hasn't lived through counts only once it was seen a day ago.
Date KTNSRecentItemList::dateForExpiration() {
    std::lock_guard lock(monitor());
    const Date now = Date::now();
    const double uptime = MainLoop::shared().uptime();
    const double lived = uptime - std::exchange(m_trustedUptime, uptime);
    const std::optional<Date> formerJump = std::exchange(m_jumpDate, {});
    // The former trusted date plus the time this process has run since the last call is the date
    // to expect. The clock caps it, so a clock set back takes the trusted date back too.
    Date trusted = m_trustedDate ? std::min(m_trustedDate->addingSeconds(lived), now) : now;
    const bool isJumpOld = formerJump && now.secondsSince(*formerJump) >= secondsPerDay;
    if (isJumpOld)
        trusted = *formerJump;
    // Up to a day of difference is accepted at once. If 12:10 is expected and the clock is three
    // days ahead, the jump is noted and 12:10 is answered, so entries age only up to then. Later
    // calls keep the noted date, unless it is a day old or lies ahead of the clock.
    if (now.secondsSince(trusted) > secondsPerDay)
        m_jumpDate = formerJump && !isJumpOld && *formerJump <= now ? formerJump : now;
    else
        trusted = now;
    // The trusted date moves with almost every call; marking each move would have the list saved
    // after mere queries.
    m_needsSave |= m_jumpDate != formerJump || !m_trustedDate;
    m_trustedDate = trusted;
    return trusted;
}

void KTNSRecentItemList::updateWeightsForDecay(Date date) {
    if (m_weightDecayType == 0)
        return;
    // The first call only starts the count, so weights fall a full day later at the earliest.
    if (!m_weightUpdateDate)
        m_weightUpdateDate = date;
    const qint64 days = qint64(std::floor(date.secondsSince(*m_weightUpdateDate) / secondsPerDay));
    if (days < 1)
        return;
    // Type 2 takes 1 however long the pause was, other types 1 for each full day: after 3.5 days
    // that is 1 or 3. The half day isn't carried over, as the count starts again from the given
    // date.
    const qint64 loss = m_weightDecayType == 2 ? 1 : days;
    for (const Entry &entry : std::as_const(m_entries)) {
        // Entries from within the last day are spared. The others may fall below zero.
        if (date.secondsSince(entry->date) <= secondsPerDay)
            continue;
        entry->weight -= loss;
        m_totalWeight -= loss;
    }
    m_needsSave = true;
    m_needsSort = true;
    m_weightUpdateDate = date;
}

void KTNSRecentItemList::encodeWith(ArchiveEncoder &encoder, const ItemReplacer &replacer) const {
    std::lock_guard lock(monitor());
    encoder.encode(m_itemExpirationTime, u"itemExpirationTime"_s);
    encoder.encode(m_weightDecayType, u"weightDecayType"_s);
    encoder.encode(m_countLimit, u"countLimit"_s);
    encoder.encode(m_weightLimit, u"weightLimit"_s);
    encoder.encode(m_sortOrder, u"sortOrder"_s);
    if (m_weightUpdateDate)
        encoder.encode(QVariant::fromValue(*m_weightUpdateDate), u"weightUpdateDate"_s);
    if (m_trustedDate)
        encoder.encode(QVariant::fromValue(*m_trustedDate), u"trustedDate"_s);
    if (m_jumpDate)
        encoder.encode(QVariant::fromValue(*m_jumpDate), u"jumpDate"_s);
    QVariantList entries;
    for (const Entry &entry : m_entries) {
        // A replacer gets a new entry to work on, so the live one keeps its own item. The date is
        // copied separately, as itemWithItem doesn't take one.
        Entry stored = entry;
        if (replacer) {
            stored = KTNSRecentItemListItem::itemWithItem(
                replacer(entry->item), entry->weight, entry->context, entry->itemClass, entry->contextClass);
            stored->date = entry->date;
        }
        entries.append(variantOf(stored));
    }
    encoder.encode(entries, u"itemElements"_s);
}

bool KTNSRecentItemList::initWith(ArchiveDecoder &decoder, const ItemReplacer &replacer) {
    m_itemExpirationTime = decoder.decode(u"itemExpirationTime"_s).toDouble();
    m_weightDecayType = decoder.decode(u"weightDecayType"_s).toLongLong();
    m_countLimit = decoder.decode(u"countLimit"_s).toLongLong();
    m_weightLimit = decoder.decode(u"weightLimit"_s).toULongLong();
    // A missing limit reads as 0, which means none, but a missing order must keep the default
    // instead of turning into 0.
    if (decoder.contains(u"sortOrder"_s))
        m_sortOrder = decoder.decode(u"sortOrder"_s).toLongLong();
    if (const QVariant date = decoder.decode(u"weightUpdateDate"_s); isDate(date))
        m_weightUpdateDate = date.value<Date>();
    if (const QVariant date = decoder.decode(u"trustedDate"_s); isDate(date))
        m_trustedDate = date.value<Date>();
    if (const QVariant date = decoder.decode(u"jumpDate"_s); isDate(date))
        m_jumpDate = date.value<Date>();
    // Counts from now, so the time between saving and loading isn't taken as lived. After a pause
    // of more than a day dateForExpiration therefore sees a jump, and entries get a day of grace.
    m_trustedUptime = MainLoop::shared().uptime();
    // Entries are taken in their stored order, past insertEntry and the delegate, so total and
    // texts are kept up here. Foreign elements are skipped, as are entries without an item, which
    // is also how a replacer can drop one.
    for (const QVariant &element : decoder.decode(u"itemElements"_s).toList()) {
        const auto entry = objectOf<KTNSRecentItemListItem>(element);
        if (!entry)
            continue;
        if (replacer)
            entry->item = replacer(entry->item);
        if (!entry->item.isValid())
            continue;
        m_totalWeight += entry->weight;
        m_entries.append(entry);
        noteText(entry);
    }
    setNeedsUpdateIfNeeded();
    return true;
}

// The factories make empty objects, since initWith fills them from the archive.
void registerRecentItemListClasses() {
    ClassRegistry &registry = ClassRegistry::shared();
    registry.add(
        u"KTNSRecentItemListItem"_s, [] { return make<KTNSRecentItemListItem>(); }, Archivable::purpose);
    registry.add(
        u"KTNSRecentItemList"_s, [] { return make<KTNSRecentItemList>(); }, Archivable::purpose);
}
