/*
 * Offers a list of delays and a row with a date, and keeps the choice in m_date until the user
 * confirms it. Choosing a delay and using the picker both end in m_date and showDate(), so the
 * date row shows what would be saved. On confirmation, m_date is compared with m_before and with
 * the memo's present reminder, and the memo is written only if it differs from both.
 */
#include "Sonvera/MemoDetail/DateAndReminderValueSelector.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "InHouseLibrary/Interface/Settings/SettingsDescription.h"
#include "Platform/Formats/NumberText.h"
#include "Platform/Kernel/Format.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {
constexpr IndexPath DateRow{1, 0};
constexpr double UsualDelay = 3600;

/// The delays that the settings offer for new memos.
QVariantList delays() {
    const QVariantMap description = settingsDescriptionFromFile(u"Root"_s);
    for (const QVariant &entry : description.value(u"PreferenceSpecifiers"_s).toList())
        if (entry.toMap().value(u"Key"_s) == UserDefaults::defaultRecordingReminderDescription.key())
            return entry.toMap().value(u"Values"_s).toList();
    return {QString()};
}
} // namespace

void DateAndReminderValueSelector::init(const Recording::Pointer &recording) {
    m_recording = recording;
    m_date = m_before = recording->reminderDate();
    setTitle(localizedText("RecordingIdReminder"));
    const QVariantList values = delays();
    QStringList titles;
    for (const QVariant &value : values)
        titles << (value.toDouble() > 0
                       ? format(localizedText("Reminder-In"), NumberText::duration(value.toDouble()))
                       : localizedText("Settings-None"));
    setValues(values);
    setTitles(titles);
    // A reminder that is set is a date and matches no delay, so no row is marked. Without one the
    // first row is, which relies on the settings listing "none" first.
    setIndexForSelectedValue(m_date ? NotFound : 0);
    setShowsCancelButton(true);
    setShowsDoneButton(true);
}

int DateAndReminderValueSelector::numberOfRows(TableView *table, int section) {
    return section == DateRow.section ? 1 : KTUIValueSelectorController::numberOfRows(table, section);
}

QString DateAndReminderValueSelector::titleForFooter(TableView *, int section) {
    return section == DateRow.section ? localizedText("Reminder-WhileOpen") : QString();
}

QVariant DateAndReminderValueSelector::elementForRow(TableView *table, const IndexPath &path) {
    return path == DateRow ? QVariant(u"Date"_s) : KTUIValueSelectorController::elementForRow(table, path);
}

TableViewCell *DateAndReminderValueSelector::cellForRow(TableView *table, const IndexPath &path) {
    if (path != DateRow)
        return KTUIValueSelectorController::cellForRow(table, path);
    auto *cell = table->dequeue<KTUIDetailTableViewCell>(u"Date"_s);
    cell->setDelegate(std::weak_ptr<KTUIEditableTableViewCellDelegate>(sharedFrom(this)));
    cell->setName(localizedText("Reminder-At"));
    cell->setDate(m_date);
    return cell;
}

void DateAndReminderValueSelector::showDate() {
    // The row may have no cell just now, and the cast gives null then. cellForRow() sets the date
    // when a cell is made.
    if (auto *cell = dynamic_cast<KTUIDateCell *>(tableView()->cellForRow(DateRow)))
        static_cast<KTUIDetailTableViewCell *>(cell)->setDate(m_date);
}

void DateAndReminderValueSelector::didSelectRow(TableView *table, const IndexPath &path) {
    // The base class goes first, since the code below reads the selected value and whether the
    // picker is open.
    KTUIValueSelectorController::didSelectRow(table, path);
    if (path == DateRow) {
        // What is shown counts, touched or not.
        if (isDatePickerVisible() && !m_date)
            datePickerDidChangeValue(datePicker(), path);
        return;
    }
    dismissDatePicker();
    const double delay = selectedValue().toDouble();
    // The delay counts from the tap, not from the confirmation: 3600 chosen at 14:10 means 15:10,
    // however long the screen stays open.
    m_date = delay > 0 ? std::optional(Date::now().addingSeconds(delay)) : std::nullopt;
    showDate();
}

std::optional<Date> DateAndReminderValueSelector::dateForRow(const IndexPath &path) {
    if (path != DateRow)
        return std::nullopt;
    // Only a suggestion: m_date stays empty until datePickerDidChangeValue() takes it over.
    return m_date.value_or(Date::now().addingSeconds(UsualDelay));
}

void DateAndReminderValueSelector::datePickerDidChangeValue(KTUIDatePicker *picker, const IndexPath &) {
    m_date = picker->date();
    setIndexForSelectedValue(NotFound);
    showDate();
}

void DateAndReminderValueSelector::valueSelectorControllerDidSelectValue(
    KTUIValueSelectorController *, const QVariant &) {
    // Only a changed date is refused. An old reminder that has passed and wasn't touched lets the
    // screen close, while a short delay can run out before it is confirmed.
    if (m_date && m_date != m_before && m_date->secondsSinceNow() <= 0) {
        UserAlert{localizedText("Reminder-PastTitle"), localizedText("Reminder-PastMessage"), {}}.present();
        return;
    }
    // Another program may have set it meanwhile.
    if (m_date != m_before && m_date != m_recording->reminderDate()) {
        m_recording->setReminderDate(m_date);
        m_recording->commit();
    }
    disappear();
}
