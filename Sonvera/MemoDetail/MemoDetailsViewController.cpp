#include "Sonvera/MemoDetail/MemoDetailsViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "InHouseLibrary/Interface/Controls/KTUITipOverlay.h"
#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "InHouseLibrary/Usage/ReviewRequest.h"
#include "Platform/Formats/DatePattern.h"
#include "Platform/Interface/Slider.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Kernel/Format.h"
#include "Sonvera/MemoDetail/DetailCells.h"
#include "Sonvera/MemoDetail/TitleAndTagsSheets.h"
#include "Sonvera/PlayBar/BookmarkScreens.h"
#include "Sonvera/Transcription/TranscriptionEditCoordinator.h"
#include "SonveraShared/Model/TagList.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {
constexpr double MostBoost = 2;
/// A slider tells every step of a drag.
constexpr double SavingDelay = 1;

/// As many as a row may have room for.
QString firstWords(const SVTranscription &transcription) {
    constexpr qsizetype most = 80;
    QString words;
    for (const auto &segment : transcription.segments()) {
        words = (words + u' ' + segment.substring).simplified();
        if (words.size() > most)
            return words.first(most) + u'…';
    }
    return words;
}
} // namespace

void MemoDetailsViewController::chooseRows() {
    m_sections = {{Row::Title, Row::Tags, Row::Date, Row::Reminder}, {Row::Bookmarks, Row::Transcript},
        {Row::Star, Row::Sent}, {Row::Figures}};
    // The boost is a part of that.
    if (UserDefaults::isNormalizeVolumeFilterEnabled())
        m_sections[2] << Row::VolumeBoost;
}

void MemoDetailsViewController::viewDidLoad() {
    KTUITableViewWithDatePickerViewController::viewDidLoad();
    tableView()->setAccessibleName(localizedText("Detail-Memo"));
    m_settings =
        UserDefaults::follow({UserDefaults::isNormalizeVolumeFilterEnabled}, [this] { settingsDidChange(); });
}

void MemoDetailsViewController::viewDidAppear(bool animated) {
    KTUITableViewWithDatePickerViewController::viewDidAppear(animated);
    if (std::exchange(m_hasAppeared, true))
        return;
    if (KT_needsRandomAskUserForReview())
        KTUITipOverlayAskReview::presentAskForReviewWithStyle(
            KTUITipOverlay::Style::InsideTop, view(), animated);
    if (!UserDefaults::isShowStartupTips())
        return;
    // The tip lies over the end of the rows, so that nothing moves when it comes and goes.
    auto *tip = new KTUITipOverlay(view());
    tip->loadTipsFromResource(u"tips"_s);
    tip->setTipsArrayNextIndex(UserDefaults::nextTipIndex());
    tip->presentWithStyle(KTUITipOverlay::Style::InsideBottom, view(), false);
    UserDefaults::setNextTipIndex(tip->tipsArrayNextIndex());
}

void MemoDetailsViewController::setRecording(const Recording::Pointer &recording) {
    if (recording == m_recording)
        return;
    if (m_saving.isValid())
        save();
    m_observations.clear();
    m_recording = recording;
    if (isViewLoaded())
        dismissDatePicker();
    const auto follow = postedWhileAlive(this, [](MemoDetailsViewController &self) {
        if (!std::exchange(self.m_isUpdatePending, true))
            onMainWhileAlive(&self, &MemoDetailsViewController::memoDidChange);
    });
    for (const QString &key : {Recording::titleKey, Recording::tagsKey, Recording::dateKey,
             Recording::reminderDateKey, Recording::reminderActiveKey, Recording::starKey,
             Recording::downloadedKey, Recording::volumeKey, Recording::durationKey, Recording::fileSizeKey,
             Recording::fileNameKey, Recording::transcriptionTypeKey})
        m_observations.push_back(recording->observe(key, follow));
    m_observations.push_back(recording->bookmarks()->observe(KTNSSortedArrayArrayKey, follow));
    if (isViewLoaded())
        tableView()->reloadData();
}

void MemoDetailsViewController::settingsDidChange() {
    chooseRows();
    tableView()->reloadData();
}

void MemoDetailsViewController::memoDidChange() {
    m_isUpdatePending = false;
    if (!isViewLoaded() || !m_recording)
        return;
    for (int section = 0; section < m_sections.size(); ++section)
        for (int row = 0; row < m_sections[section].size(); ++row)
            if (auto *shown = tableView()->cellForRow(indexPathFromDataModelIndexPath({section, row})))
                show(m_sections[section][row], shown);
    fitTitle();
}

void MemoDetailsViewController::fitTitle() {
    constexpr IndexPath title{0, 0};
    const auto *cell = isViewLoaded() ? tableView()->cellForRow(title) : nullptr;
    if (cell && heightForRow(tableView(), title) != cell->height())
        tableView()->reloadRows({title});
}

// The table

int MemoDetailsViewController::numberOfSections(TableView *) {
    return m_recording ? int(m_sections.size()) : 0;
}

int MemoDetailsViewController::numberOfRows(TableView *, int section) {
    return int(m_sections[section].size());
}

QVariant MemoDetailsViewController::elementForRow(TableView *, const IndexPath &path) {
    return int(rowAt(path));
}

int MemoDetailsViewController::heightForRow(TableView *table, const IndexPath &path) {
    switch (rowAt(path)) {
    case Row::Title: {
        TitleCell cell;
        cell.setText(m_recording->title());
        cell.setAccessory(TableViewCell::Accessory::Disclosure);
        return cell.heightForWidth(std::min(table->width() - 2 * Theme::OuterMargin, Theme::ReadableWidth));
    }
    case Row::Figures:
        return FiguresCell().heightForWidth(0);
    default:
        return Theme::rowHeight();
    }
}

TableViewCell *MemoDetailsViewController::cellForRow(TableView *table, const IndexPath &path) {
    const Row row = rowAt(path);
    TableViewCell *cell = nullptr;
    switch (row) {
    case Row::Title:
        cell = table->dequeue<TitleCell>(u"Title"_s);
        break;
    case Row::Tags:
        cell = table->dequeue<TagsCell>(u"Tags"_s);
        break;
    case Row::Figures:
        cell = table->dequeue<FiguresCell>(u"Figures"_s);
        break;
    default:
        cell = table->dequeue<KTUIDetailTableViewCell>(u"Detail%1"_s.arg(int(row)));
    }
    show(row, cell);
    return cell;
}

void MemoDetailsViewController::show(Row row, TableViewCell *cell) {
    switch (row) {
    case Row::Title:
        cell->setText(m_recording->title());
        cell->setAccessory(TableViewCell::Accessory::Disclosure);
        break;
    case Row::Tags:
        cell->setTextColor(Theme::Color::SecondaryLabel);
        cell->setText(localizedText("Tags"));
        cell->setAccessory(TableViewCell::Accessory::Disclosure);
        static_cast<TagsCell *>(cell)->setTags(
            TagList::tagsFromString(m_recording->tags()).value_or(QStringList()));
        break;
    case Row::Figures: {
        const double rate = m_recording->sampleRate();
        const double length = m_recording->duration();
        static_cast<FiguresCell *>(cell)->setFigures({
            {localizedText("RecordingIdLength"), KTNSNumberFormatter::stringFromTimeInterval(length)},
            {localizedText("Detail-Size"), KTNSNumberFormatter::stringFromFileSize(m_recording->fileSize())},
            {localizedText("Detail-Format"), m_recording->format().toUpper()},
            {localizedText("Quality"), rate > 0 ? textForSampleRate(rate) : u"–"_s},
        });
        break;
    }
    default:
        showDetail(row, *static_cast<KTUIDetailTableViewCell *>(cell));
    }
}

void MemoDetailsViewController::showDetail(Row row, KTUIDetailTableViewCell &cell) {
    cell.setDelegate(std::weak_ptr<KTUIEditableTableViewCellDelegate>(sharedFrom(this)));
    cell.setInfo(int(row));
    cell.setNameSize(detailNameWidth());
    cell.setAllowsEditionInNonEditingState(true);
    switch (row) {
    case Row::Date:
        cell.setName(localizedText("RecordingIdDate"));
        cell.setAccessory(TableViewCell::Accessory::Disclosure);
        if (!cell.isInlineEditing())
            cell.setDate(m_recording->date());
        break;
    case Row::Reminder:
        cell.setName(localizedText("RecordingIdReminder"));
        cell.setString(reminderText(true));
        cell.rightTF()->setShorterText(reminderText(false));
        cell.setValueEnabled(false);
        cell.setAccessory(TableViewCell::Accessory::Disclosure);
        break;
    case Row::Bookmarks:
        cell.setName(localizedText("Bookmarks"));
        cell.setString(m_recording->bookmarks()->isEmpty()
                           ? localizedText("Settings-None")
                           : QString::number(m_recording->bookmarks()->count()));
        cell.setValueEnabled(false);
        cell.setAccessory(TableViewCell::Accessory::Disclosure);
        break;
    case Row::Transcript: {
        const QString words = firstWords(m_recording->transcription());
        cell.setName(localizedText("Property-Transcription"));
        // A transcript that is still being read has an origin.
        cell.setString(words.isEmpty() && m_recording->transcriptionType() == 0
                           ? localizedText("Settings-None")
                           : words);
        cell.setValueEnabled(false);
        cell.setAccessory(TableViewCell::Accessory::Disclosure);
        break;
    }
    case Row::Star:
        cell.setName(localizedText("RecordingIdStar"));
        cell.setToggle(m_recording->star() != 0);
        break;
    case Row::Sent:
        cell.setName(localizedText("RecordingIdDownloaded"));
        cell.setToggle(m_recording->downloaded());
        break;
    case Row::VolumeBoost:
        cell.setName(localizedText("Detail-VolumeBoost"));
        if (!cell.slider()->isTracking()) {
            cell.setSliderContinuous(true);
            cell.setSliderMaxValue(MostBoost);
            cell.setSliderValue(m_recording->dBIVolume());
        }
        break;
    default:
        break;
    }
}

QString MemoDetailsViewController::reminderText(bool hasTime) const {
    using Style = DatePattern::Style;
    static const DatePattern full = DatePattern::styled(Style::Medium, Style::Short),
                             day = DatePattern::styled(Style::Medium, Style::None);
    const auto date = m_recording->reminderDate();
    return date ? (hasTime ? full : day).text(*date) : localizedText("Settings-None");
}

bool MemoDetailsViewController::shouldHighlightRow(TableView *, const IndexPath &path) {
    switch (rowAt(path)) {
    case Row::Title:
    case Row::Tags:
    case Row::Date:
    case Row::Reminder:
    case Row::Bookmarks:
    case Row::Transcript:
        return true;
    default:
        return false;
    }
}

void MemoDetailsViewController::didSelectRow(TableView *table, const IndexPath &path) {
    const Row row = rowAt(path);
    if (row == Row::Date)
        return KTUITableViewWithDatePickerViewController::didSelectRow(table, path);
    const IndexPath shown = indexPathFromDataModelIndexPath(path);
    table->deselectRow(shown, true);
    switch (row) {
    case Row::Title:
        return presentTitleSheet(sharedFrom(this), m_recording);
    case Row::Tags:
        return presentTagsSheet(sharedFrom(this), m_recording);
    case Row::Reminder:
        return presentReminderSheet(sharedFrom(this), m_recording);
    case Row::Bookmarks:
        return presentBookmarks(m_coordinator, {.view = table->viewport(), .part = table->rectForRow(shown)});
    case Row::Transcript:
        return make<TranscriptionEditCoordinator>(sharedFrom(this), m_recording)->startCoordinator();
    default:
        break;
    }
}

// Changes

std::optional<Date> MemoDetailsViewController::dateForRow(const IndexPath &path) {
    return rowAt(path) == Row::Date ? std::optional(m_recording->date().value_or(Date::now())) : std::nullopt;
}

void MemoDetailsViewController::datePickerDidChangeValue(KTUIDatePicker *picker, const IndexPath &path) {
    KTUITableViewWithDatePickerViewController::datePickerDidChangeValue(picker, path);
    m_recording->setDate(picker->date());
    m_saving = MainLoop::shared().after(SavingDelay, [this] { save(); });
}

void MemoDetailsViewController::cellDidChange(KTUIEditableTableViewCell *changed) {
    const auto *cell = static_cast<KTUIDetailTableViewCell *>(changed);
    switch (Row(cell->info().toInt())) {
    case Row::Star:
        m_recording->setStar(cell->toggle());
        break;
    case Row::Sent:
        m_recording->setDownloaded(cell->toggle());
        break;
    case Row::VolumeBoost:
        m_recording->setDBIVolume(cell->sliderValue());
        break;
    default:
        return;
    }
    m_saving = MainLoop::shared().after(SavingDelay, [this] { save(); });
}

void MemoDetailsViewController::save() {
    m_saving.invalidate();
    m_recording->commit();
}
