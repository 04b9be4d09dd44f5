#include "Sonvera/MemoDetail/MemoDetailsViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "InHouseLibrary/Interface/Controls/KTUITipOverlay.h"
#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "InHouseLibrary/Usage/ReviewRequest.h"
#include "Platform/Formats/DatePattern.h"
#include "Platform/Interface/Slider.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Sonvera/MemoDetail/DetailCells.h"
#include "Sonvera/MemoDetail/TitleAndTagsSheets.h"
#include "Sonvera/PlayBar/BookmarkScreens.h"
#include "Sonvera/Transcription/TranscriptionEditCoordinator.h"
#include "SonveraShared/Audio/RecordingQuality.h"
#include "SonveraShared/Model/Files/PendingSends.h"
#include "SonveraShared/Model/TagList.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {
constexpr double MostBoost = 2;
/// A slider tells every step of a drag.
constexpr double SavingDelay = 1;

/// More than a row has room for: what would just fit were it smaller is made smaller.
QString firstWords(const SVTranscription &transcription) {
    constexpr qsizetype most = 120;
    QString words;
    for (const auto &segment : transcription.segments()) {
        words = (words + u' ' + segment.substring).simplified();
        if (words.size() > most)
            return words.first(most) + u'…';
    }
    return words;
}
} // namespace

using Details = MemoDetailsViewController;
using DetailCell = KTUIDetailTableViewCell;

/// One of the memo's details.
struct Details::Row {
    int section = 0;
    /// The key of the name before its value.
    const char *name = nullptr;
    /// Whether there is one now. Null for always.
    bool (*isThere)() = nullptr;
    void (*show)(Details &self, DetailCell &cell) = nullptr;
    /// Opens what changes the value, unless that is the date, whose picker comes below.
    void (*open)(Details &self, const QRect &row) = nullptr;
    bool isDate = false;
    /// Takes a value that is changed in the row itself.
    void (*take)(Recording &memo, const DetailCell &cell) = nullptr;

    /// For rows that look otherwise than by a name and a value.
    struct Look {
        TableViewCell *(*dequeue)(TableView &table, const QString &identifier);
        void (*show)(Details &self, TableViewCell &cell);
        int (*heightForWidth)(Details &self, int width) = nullptr;
    };
    std::optional<Look> look = {};

    bool opens() const { return open || isDate; }
};

template <typename Cell>
static TableViewCell *dequeue(TableView &table, const QString &identifier) {
    return table.dequeue<Cell>(identifier);
}

const QList<Details::Row> &Details::rows() {
    static const QList<Row> rows{
        {.section = 0,
            .open = [](Details &self,
                        const QRect &) { presentTitleSheet(self.sharedFrom(&self), self.m_recording); },
            .look = Row::Look{dequeue<TitleCell>,
                [](Details &self, TableViewCell &cell) { cell.setText(self.m_recording->title()); },
                [](Details &self, int width) {
                    TitleCell cell;
                    cell.setText(self.m_recording->title());
                    cell.setAccessory(TableViewCell::Accessory::Disclosure);
                    return cell.heightForWidth(width);
                }}},
        {.section = 0,
            .open = [](Details &self,
                        const QRect &) { presentTagsSheet(self.sharedFrom(&self), self.m_recording); },
            .look = Row::Look{dequeue<TagsCell>,
                [](Details &self, TableViewCell &cell) {
                    cell.setTextColor(Theme::Color::SecondaryLabel);
                    cell.setText(localizedText("Tags"));
                    static_cast<TagsCell &>(cell).setTags(
                        TagList::tagsFromString(self.m_recording->tags()).value_or(QStringList()));
                }}},
        {.section = 0,
            .name = "RecordingIdDate",
            .show =
                [](Details &self, DetailCell &cell) {
                    if (!cell.isInlineEditing())
                        cell.setDate(self.m_recording->date());
                },
            .isDate = true},
        {.section = 0,
            .name = "RecordingIdReminder",
            .show =
                [](Details &self, DetailCell &cell) {
                    cell.setString(self.reminderText(true));
                    cell.rightTF()->setShorterText(self.reminderText(false));
                },
            .open = [](Details &self,
                        const QRect &) { presentReminderSheet(self.sharedFrom(&self), self.m_recording); }},
        {.section = 1,
            .name = "Bookmarks",
            .show =
                [](Details &self, DetailCell &cell) {
                    const auto bookmarks = self.m_recording->bookmarks();
                    cell.setString(bookmarks->isEmpty() ? localizedText("Settings-None")
                                                        : QString::number(bookmarks->count()));
                },
            .open =
                [](Details &self, const QRect &row) {
                    presentBookmarks(self.m_coordinator, {.view = self.tableView()->viewport(), .part = row});
                }},
        {.section = 1,
            .name = "Property-Transcription",
            .show =
                [](Details &self, DetailCell &cell) {
                    const QString words = firstWords(self.m_recording->transcription());
                    // A transcript that is still being read has an origin.
                    cell.setString(words.isEmpty() && self.m_recording->transcriptionType() == 0
                                       ? localizedText("Settings-None")
                                       : words);
                },
            .open =
                [](Details &self, const QRect &) {
                    const auto transcript =
                        make<TranscriptionEditCoordinator>(self.sharedFrom(&self), self.m_recording);
                    self.m_transcript = transcript;
                    transcript->setPosition(self.m_coordinator->position());
                    transcript->startCoordinator();
                }},
        {.section = 2,
            .name = "RecordingIdStar",
            .show = [](Details &self, DetailCell &cell) { cell.setToggle(self.m_recording->star() != 0); },
            .take = [](Recording &memo, const DetailCell &cell) { memo.setStar(cell.toggle()); }},
        {.section = 2,
            .name = "Detail-MarkAsSent",
            .show = [](Details &self, DetailCell &cell) { cell.setToggle(self.m_recording->downloaded()); },
            .take =
                [](Recording &memo, const DetailCell &cell) {
                    memo.setDownloaded(cell.toggle());
                    // It need not be sent any more.
                    if (cell.toggle())
                        DispatchQueue::global()->async([uid = memo.uid()] { PendingSends::removeMemo(uid); });
                }},
        {.section = 2,
            .name = "Detail-VolumeBoost",
            // The boost is a part of that.
            .isThere = [] { return UserDefaults::isNormalizeVolumeFilterEnabled(); },
            .show =
                [](Details &self, DetailCell &cell) {
                    if (cell.slider()->isTracking())
                        return;
                    cell.setSliderContinuous(true);
                    cell.setSliderMaxValue(MostBoost);
                    cell.setSliderValue(self.m_recording->dBIVolume());
                },
            .take = [](Recording &memo, const DetailCell &cell) { memo.setDBIVolume(cell.sliderValue()); }},
        {.section = 3,
            .look = Row::Look{dequeue<FiguresCell>,
                [](Details &self, TableViewCell &cell) {
                    const Recording &memo = *self.m_recording;
                    const double rate = memo.sampleRate();
                    static_cast<FiguresCell &>(cell).setFigures({
                        {localizedText("RecordingIdLength"),
                            KTNSNumberFormatter::stringFromTimeInterval(memo.duration())},
                        {localizedText("Detail-Size"),
                            KTNSNumberFormatter::stringFromFileSize(memo.fileSize())},
                        {localizedText("Detail-Format"), memo.format().toUpper()},
                        {localizedText("Quality"), rate > 0 ? textForSampleRate(rate) : u"–"_s},
                    });
                },
                [](Details &, int width) { return FiguresCell().heightForWidth(width); }}},
    };
    return rows;
}

const Details::Row &Details::rowAt(const IndexPath &path) const {
    return rows()[numberOfRowAt(path)];
}

void MemoDetailsViewController::chooseRows() {
    m_sections.clear();
    for (int i = 0; i < rows().size(); ++i) {
        const Row &row = rows()[i];
        m_sections.resize(std::max<qsizetype>(m_sections.size(), row.section + 1));
        if (!row.isThere || row.isThere())
            m_sections[row.section].append(i);
    }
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
    if (!UserDefaults::isShowStartupTips() || isLow())
        return;
    // The tip lies over the end of the rows, so that nothing moves when it comes and goes.
    auto *tip = new KTUITipOverlay(view());
    tip->loadTipsFromResource(u"tips"_s);
    tip->setTipsArrayNextIndex(UserDefaults::nextTipIndex());
    tip->presentWithStyle(KTUITipOverlay::Style::InsideBottom, view(), false);
    m_tip = tip;
    const auto note = [tip = QPointer(tip)] {
        if (tip)
            UserDefaults::setNextTipIndex(tip->tipsArrayNextIndex());
    };
    note();
    // Others may come in its place.
    m_end = NotificationCenter::defaultCenter().addObserver(
        AppLifecycle::willTerminate, [note](const Notification &) { note(); });
}

void MemoDetailsViewController::setRecording(const Recording::Pointer &recording) {
    if (recording == m_recording)
        return;
    if (m_saving.isValid())
        save();
    m_observations.clear();
    m_recording = recording;
    // The play bar below it goes from memo to memo.
    if (const auto transcript = m_transcript.lock())
        transcript->setRecording(recording, !m_coordinator->hasJustMovedOn());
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
    if (!isViewLoaded())
        return;
    tableView()->reloadData();
    // Another memo is read from its title on.
    tableView()->goOnFrom({0, 0});
    tableView()->scrollToRow({0, 0}, TableView::Scroll::Nearest, false);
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
                show(rowAt({section, row}), *shown);
    fitTitle();
}

bool MemoDetailsViewController::isLow() {
    return view()->window()->height() < Theme::CompactHeight;
}

void MemoDetailsViewController::fit() {
    if (m_tip && isLow())
        m_tip->disappear(false);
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
    return numberOfRowAt(path);
}

int MemoDetailsViewController::heightForRow(TableView *table, const IndexPath &path) {
    const Row &row = rowAt(path);
    if (row.look)
        return row.look->heightForWidth
                   ? row.look->heightForWidth(
                         *this, std::min(table->width() - 2 * Theme::OuterMargin, Theme::ReadableWidth))
                   : Theme::rowHeight();
    // When they are enlarged, a long value stands below its name.
    return row.opens() ? Theme::heightFor(Theme::rowHeight(), 20) : Theme::rowHeight();
}

TableViewCell *MemoDetailsViewController::cellForRow(TableView *table, const IndexPath &path) {
    const Row &row = rowAt(path);
    TableViewCell *cell =
        (row.look ? row.look->dequeue : dequeue<DetailCell>)(*table, u"Detail%1"_s.arg(numberOfRowAt(path)));
    show(row, *cell);
    return cell;
}

void MemoDetailsViewController::show(const Row &row, TableViewCell &cell) {
    if (row.opens())
        cell.setAccessory(TableViewCell::Accessory::Disclosure);
    if (row.look)
        return row.look->show(*this, cell);
    auto &detail = static_cast<DetailCell &>(cell);
    detail.setDelegate(std::weak_ptr<KTUIEditableTableViewCellDelegate>(sharedFrom(this)));
    detail.setInfo(int(&row - rows().constData()));
    detail.setNameSize(detailNameWidth());
    detail.setAllowsEditionInNonEditingState(true);
    detail.setName(localizedText(row.name));
    row.show(*this, detail);
    if (row.open)
        detail.setValueEnabled(false);
}

QString MemoDetailsViewController::reminderText(bool hasTime) const {
    using Style = DatePattern::Style;
    static const DatePattern full = DatePattern::styled(Style::Medium, Style::Short),
                             day = DatePattern::styled(Style::Medium, Style::None);
    const auto date = m_recording->reminderDate();
    return date ? (hasTime ? full : day).text(*date) : localizedText("Settings-None");
}

bool MemoDetailsViewController::shouldHighlightRow(TableView *, const IndexPath &path) {
    return rowAt(path).opens();
}

void MemoDetailsViewController::didSelectRow(TableView *table, const IndexPath &path) {
    const Row &row = rowAt(path);
    if (row.isDate)
        return KTUITableViewWithDatePickerViewController::didSelectRow(table, path);
    const IndexPath shown = indexPathFromDataModelIndexPath(path);
    table->deselectRow(shown, true);
    if (row.open)
        row.open(*this, table->rectForRow(shown));
}

bool MemoDetailsViewController::pressSpace(TableView *table, const IndexPath &) {
    // Where no row is seen to have the keyboard, the memo has it.
    if (table->showsFocus())
        return false;
    m_coordinator->toggleStartPause();
    return true;
}

// Changes

std::optional<Date> MemoDetailsViewController::dateForRow(const IndexPath &path) {
    return rowAt(path).isDate ? std::optional(m_recording->date().value_or(Date::now())) : std::nullopt;
}

void MemoDetailsViewController::datePickerDidChangeValue(KTUIDatePicker *picker, const IndexPath &path) {
    KTUITableViewWithDatePickerViewController::datePickerDidChangeValue(picker, path);
    m_recording->setDate(picker->date());
    m_saving = MainLoop::shared().after(SavingDelay, [this] { save(); });
}

void MemoDetailsViewController::cellDidChange(KTUIEditableTableViewCell *changed) {
    const auto &cell = static_cast<const DetailCell &>(*changed);
    const Row &row = rows()[cell.info().toInt()];
    if (!row.take)
        return;
    row.take(*m_recording, cell);
    m_saving = MainLoop::shared().after(SavingDelay, [this] { save(); });
}

void MemoDetailsViewController::save() {
    m_saving.invalidate();
    m_recording->commit();
}
