/*
 * Finds the view that belongs to a slider's value in a sorted line of entries, and fetches missing
 * stretches from a data source. viewForValue looks the value up and, at a gap, starts a request
 * towards where the value is moving; receive links the answer, merge puts it into the line, and
 * the changed callback tells the owner. An entry linked to itself marks an end of the line. init
 * has to come before requests, which read the slider's limits.
 */
#include "InHouseLibrary/Interface/Controls/Sliders/KTUISliderValueLine.h"

#include "Platform/Interface/Slider.h"
#include "Platform/Kernel/MainLoop.h"

using Entry = KTUISliderValueLineEntry::Pointer;

Entry KTUISliderValueLineEntry::entryWithValue(double value, std::shared_ptr<QWidget> view) {
    auto entry = std::make_shared<KTUISliderValueLineEntry>();
    entry->value = value;
    entry->view = std::move(view);
    return entry;
}

namespace {
struct Cover {
    bool isCovered = false;
    /// Where entries are missing: below, above, or between this one and the next.
    int direction = 0;
};

// An entry covers the values from its own up to the next one's: with 10 linked to 20, 15 belongs
// to 10. The first and last entries, linked to themselves, also cover what lies beyond. An entry
// without a next one leaves even its own value uncovered.
Cover coverOf(const Entry &entry, double value) {
    if (value < entry->value)
        return {entry->previousEntry.lock() == entry, -1};
    const Entry next = entry->nextEntry.lock();
    if (!next)
        return {false, 1};
    return {next == entry || value < next->value, 0};
}

// The links are weak, so neighbours and entries linked to themselves don't keep each other alive;
// m_entries does.
void link(const Entry &first, const Entry &second) {
    first->nextEntry = second;
    second->previousEntry = first;
}
} // namespace

void KTUISliderValueLine::init(Slider *slider, std::function<void()> changed) {
    m_slider = slider;
    m_changed = std::move(changed);
}

void KTUISliderValueLine::clear() {
    if (const auto source = m_dataSource.lock(); source && m_reference)
        source->cancelGettingValueLineEntries(m_slider, m_reference);
    m_reference = nullptr;
    m_running = 0;
    // What is still on its way belongs to the old line.
    m_firstNumber = m_lastNumber + 1;
    m_entries.clear();
}

qsizetype KTUISliderValueLine::insertionIndex(double value) const {
    return std::lower_bound(m_entries.begin(), m_entries.end(), value, [](const Entry &entry, double value) {
        return entry->value < value;
    }) - m_entries.begin();
}

std::shared_ptr<QWidget> KTUISliderValueLine::viewForValue(double value, const double *speed) {
    const qsizetype index = insertionIndex(value);
    Entry nearest;
    Cover cover;
    // The entry at or above the value comes first, then the one below. If neither covers it, the
    // one below is preferred, and its view serves until an answer comes.
    for (qsizetype candidate : {index, index - 1}) {
        if (candidate < 0 || candidate >= m_entries.size())
            continue;
        nearest = m_entries[candidate];
        cover = coverOf(nearest, value);
        if (cover.isCovered)
            return nearest->view;
    }
    // Without a speed this just looks. A running request that spans the value is left to finish.
    if (speed && !(m_running != 0 && m_lower < value && value < m_upper))
        request(value, *speed, cover.direction, nearest);
    return nearest ? nearest->view : nullptr;
}

void KTUISliderValueLine::request(double value, double speed, int direction, const Entry &nearest) {
    const auto source = m_dataSource.lock();
    if (!source)
        return;
    if (m_reference)
        source->cancelGettingValueLineEntries(m_slider, m_reference);
    const double minimum = m_slider->minimumValue(), maximum = m_slider->maximumValue();
    const double little = (maximum - minimum) * 0.02;
    // Asks as far ahead as the speed goes, unless that leads away from the gap; then it takes a
    // fiftieth of the range towards it. In 0 to 100, at 50 with the gap above, a speed of 8 asks
    // up to 58, one of -8 up to 52.
    const double way = direction == 0 || direction * speed > 0 ? speed : direction * little;
    const Request asked{value, std::max(minimum, std::min(value + way, maximum)), nearest};
    m_lower = std::min(asked.from, asked.to);
    m_upper = std::max(asked.from, asked.to);
    const quint64 number = m_running = ++m_lastNumber;
    m_reference = nullptr;
    auto reference = source->getValueLineEntries(m_slider, asked.from, asked.to, nearest,
        [receive = postedWhileAlive(this, &KTUISliderValueLine::receive), number, asked](
            const KTUISliderDataSource::Entries &entries, bool stopsShort) {
            receive(number, asked, entries, stopsShort);
        });
    // If the answer is already in, receive has set m_running to 0, and a finished request must not
    // be kept for cancelling.
    if (m_running == number)
        m_reference = std::move(reference);
}

void KTUISliderValueLine::receive(
    quint64 number, const Request &request, KTUISliderDataSource::Entries entries, bool stopsShort) {
    // Drops answers from before the last clear. One from a request that was merely replaced is
    // still merged, but leaves the running one alone.
    if (number < m_firstNumber)
        return;
    if (m_running == number) {
        m_running = 0;
        m_reference = nullptr;
    }
    if (entries.isEmpty() ||
        (entries.size() == 1 && request.nearest && entries.first()->value == request.nearest->value))
        return;
    const bool isUpward = request.to >= request.from;
    // Entries come in the direction of the request; linking and merging need them rising.
    if (!isUpward)
        std::reverse(entries.begin(), entries.end());
    for (qsizetype index = 1; index < entries.size(); ++index)
        link(entries[index - 1], entries[index]);

    const double minimum = m_slider->minimumValue(), maximum = m_slider->maximumValue();
    const double lower = std::min(request.from, request.to), upper = std::max(request.from, request.to);
    const Entry first = entries.first(), last = entries.last();
    // The line starts here if the request touched the minimum and nothing can be missing before
    // it: an upward one began there, a downward one must not have stopped short. Asked from 30
    // down to 0, entries 20 and 5 make 5 the start.
    if (first->value <= minimum || (lower <= minimum && (isUpward || !stopsShort)))
        first->previousEntry = first;
    if (last->value >= maximum || (upper >= maximum && (!isUpward || !stopsShort)))
        last->nextEntry = last;
    merge(entries);
    if (const double value = m_slider->value(); lower <= value && value <= upper)
        m_changed();
}

// Needs rising entries, at least one. Known entries strictly inside the new stretch give way,
// those at its ends stay: 10, 20, 30 merged with 10, 15, 30 gives 10, 15, 30, with the old 10 and
// 30 linked to the new 15.
void KTUISliderValueLine::merge(KTUISliderDataSource::Entries entries) {
    const qsizetype index = insertionIndex(entries.first()->value);
    KTUISliderDataSource::Entries before = m_entries.first(index), after = m_entries.sliced(index);
    // An entry that is known stays, and takes over the neighbour that the new one brought.
    if (!after.isEmpty() && after.first()->value == entries.first()->value) {
        before.append(after.takeFirst());
        const Entry &known = before.last(), dropped = entries.takeFirst();
        if (!entries.isEmpty())
            link(known, entries.first());
        else if (dropped->nextEntry.lock() == dropped)
            known->nextEntry = known;
        if (dropped->previousEntry.lock() == dropped)
            known->previousEntry = known;
    }
    while (!after.isEmpty() && !entries.isEmpty() && after.first()->value < entries.last()->value)
        after.removeFirst();
    if (!after.isEmpty() && !entries.isEmpty() && after.first()->value == entries.last()->value) {
        const Entry dropped = entries.takeLast();
        // With no new entry left, the neighbour is the last one before the stretch, or null if
        // there is none.
        if (const Entry previous = entries.isEmpty() ? before.value(before.size() - 1) : entries.last())
            link(previous, after.first());
        if (dropped->nextEntry.lock() == dropped)
            after.first()->nextEntry = after.first();
    }
    m_entries = before + entries + after;
}
