#include "SonveraShared/Model/Recording.h"

namespace {
template <typename T>
int compareValues(const T &one, const T &other) {
    return one < other ? -1 : other < one ? 1 : 0;
}
} // namespace

// Of two memos from the same moment, the title decides, so that they stand in the same order each time.

int RecordingSortKeys::compareDatesOlderFirst(const RecordingSortKeys &one, const RecordingSortKeys &other) {
    const int order = compareValues(one.date, other.date);
    return order ? order : compareNames(one, other);
}

int RecordingSortKeys::compareDates(const RecordingSortKeys &one, const RecordingSortKeys &other) {
    const int order = compareValues(other.date, one.date);
    return order ? order : compareNames(one, other);
}

int RecordingSortKeys::compareNames(const RecordingSortKeys &one, const RecordingSortKeys &other) {
    return compareValues(one.title, other.title);
}

int RecordingSortKeys::compareNamesZA(const RecordingSortKeys &one, const RecordingSortKeys &other) {
    return compareNames(other, one);
}

int RecordingSortKeys::compareReminderDates(const RecordingSortKeys &one, const RecordingSortKeys &other) {
    // Memos without a reminder are the earliest, and so come last.
    const int order = compareValues(other.reminderDate, one.reminderDate);
    return order || one.reminderDate ? order : compareDates(one, other);
}

int RecordingSortKeys::compareStarsAndDates(const RecordingSortKeys &one, const RecordingSortKeys &other) {
    const int order = compareValues(other.star, one.star);
    return order ? order : compareDates(one, other);
}

int RecordingSortKeys::compareDuration(const RecordingSortKeys &one, const RecordingSortKeys &other) {
    const int order = compareValues(one.duration, other.duration);
    return order ? order : compareDates(one, other);
}

RecordingSortKeys Recording::sortKeys() const {
    hydrate();
    const std::lock_guard lock(m_valuesLock);
    // The separator comes before every character, so that the second title only decides between equal ones.
    const QString folded = m_row.title.normalized(QString::NormalizationForm_C).toCaseFolded();
    return {m_row.date, folded + QChar(QChar::Null) + m_row.title, m_row.reminderDate, m_row.star,
        m_row.duration};
}

int Recording::compareDates(const Recording &other) const {
    return RecordingSortKeys::compareDates(sortKeys(), other.sortKeys());
}

int Recording::compareDatesOlderFirst(const Recording &other) const {
    return RecordingSortKeys::compareDatesOlderFirst(sortKeys(), other.sortKeys());
}

int Recording::compareNames(const Recording &other) const {
    return RecordingSortKeys::compareNames(sortKeys(), other.sortKeys());
}

int Recording::compareNamesZA(const Recording &other) const {
    return RecordingSortKeys::compareNamesZA(sortKeys(), other.sortKeys());
}

int Recording::compareReminderDates(const Recording &other) const {
    return RecordingSortKeys::compareReminderDates(sortKeys(), other.sortKeys());
}

int Recording::compareStarsAndDates(const Recording &other) const {
    return RecordingSortKeys::compareStarsAndDates(sortKeys(), other.sortKeys());
}

int Recording::compareDuration(const Recording &other) const {
    return RecordingSortKeys::compareDuration(sortKeys(), other.sortKeys());
}
