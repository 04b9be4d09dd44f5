#include "Sonvera/Editing/RefactorRecordingViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "Platform/Formats/NumberText.h"
#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/InterfaceText.h"
#include "Platform/Interface/SecondPress.h"
#include "Platform/Interface/SegmentedControl.h"
#include "Platform/Interface/Slider.h"
#include "Platform/Kernel/Format.h"
#include "Sonvera/Coordinator/SafetyCopies.h"
#include "Sonvera/Editing/ConversionCells.h"
#include "Sonvera/Navigation/RootScreens.h"
#include "Sonvera/Navigation/Sheet.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/Audio/RecordingQuality.h"
#include "SonveraShared/Model/Editing/ConversionFailure.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QMenu>

#include <cmath>
#include <limits>

namespace {
constexpr int SheetWidth = 540, PortionHeight = 61, BookmarksHeight = 48, ExtractHeight = 52;
constexpr double SlowestRate = 0.5, FastestRate = 6;
constexpr double OfferedRates[] = {0.5, 1, 48000. / 44100, 1.5, 2, 3, 6};
constexpr double TickInterval = 0.1, MoveDelay = 0.2, EstimateDelay = 0.2, AnnouncementDelay = 0.1;
/// So shortly before its end, the part that is left out isn't skipped any more.
constexpr double AlmostSkipped = 0.1;
} // namespace

void RefactorRecordingViewController::init(const QList<Recording::Pointer> &recordings,
    const RecordingAudioManager::Pointer &coordinator, bool isPlaybackRateAdjustable) {
    m_recordings = recordings;
    m_coordinator = coordinator;
    m_isPlaybackRateAdjustable = isPlaybackRateAdjustable;
    setTitle(localizedText("Convert"));
    m_doneItem = make<BarButtonItem>(
        localizedText("DoneButtonTitle"), [this] { doneAction(); }, BarButtonItem::Style::Done);
    setLeftBarButtonItems(
        BarButtonItems{make<BarButtonItem>(localizedText("CancelButtonTitle"), [this] { cancelAction(); })},
        0);
    setRightBarButtonItems(BarButtonItems{m_doneItem}, 0);
}

RefactorRecordingViewController::Pointer RefactorRecordingViewController::presentFromViewController(
    const std::shared_ptr<ViewController> &presenter, const QList<Recording::Pointer> &recordings,
    const RecordingAudioManager::Pointer &coordinator, bool isPlaybackRateAdjustable) {
    const auto screen =
        make<RefactorRecordingViewController>(recordings, coordinator, isPlaybackRateAdjustable);
    const QSize size(SheetWidth, Theme::NavigationBarHeight + screen->tableView()->contentHeight());
    const auto sheet = sheetAround(screen, size, &RefactorRecordingViewController::leave);
    sheet->presentation()->setShouldEnd([weak = std::weak_ptr(screen)] {
        if (const auto screen = weak.lock())
            screen->doneAction();
        return false;
    });
    presenter->present(sheet);
    return screen;
}

// The rows

void RefactorRecordingViewController::viewDidLoad() {
    KTUITableViewOrientable::viewDidLoad();
    makeConversionCells();
    QList<Row> conversion{Row::Quality};
    if (single())
        makePortionCells();
    else
        conversion << Row::ChangeQuality;
    if (AudioFileConverter::AACEncoderAvailable())
        conversion << Row::Format;
    if (m_isPlaybackRateAdjustable)
        conversion << Row::PlaybackRate << Row::KeepPitch;
    m_sections = single() ? QList<QList<Row>>{{Row::Portion, Row::Bookmarks, Row::Extract}, conversion,
                                {Row::Length, Row::Size}}
                          : QList<QList<Row>>{conversion};
    for (TableViewCell *cell : std::as_const(m_cells))
        cell->hide();
    loadRecordings();
    tableView()->reloadData();
}

void RefactorRecordingViewController::makePortionCells() {
    QWidget *rows = tableView()->viewport();
    m_portion = new PortionCell(rows);
    m_portion->playButton()->addHandler(Control::PrimaryAction, [this] { togglePreview(); });
    m_portion->portionSlider()->addHandler(Control::ValueChanged, [this] { portionDidChange(); });
    m_portion->playSlider()->addHandler(Control::ValueChanged, [this] {
        if (!m_move.isValid())
            m_move = MainLoop::shared().after(MoveDelay, [this] { playSliderDidMove(); });
    });
    m_portion->playSlider()->addHandler(Control::TouchUpInside, [this] { playSliderDidMove(); });
    m_cells[Row::Portion] = m_portion;

    m_edge = new SegmentedControl({localizedText("Left"), localizedText("Right")});
    m_edge->setIcons({u"range.left"_s, u"range.right"_s});
    m_edge->setAccessibleName(localizedText("Convert-Edge"));
    auto *previous = Button::withIcon(u"backward.fill"_s, localizedText("Previous bookmark"));
    auto *next = Button::withIcon(u"forward.fill"_s, localizedText("Next bookmark"));
    previous->addHandler(Control::PrimaryAction, [this] { moveEdge(false); });
    next->addHandler(Control::PrimaryAction, [this] { moveEdge(true); });
    m_cells[Row::Bookmarks] =
        new ControlsCell(localizedText("Bookmarks"), {m_edge, previous, next}, nullptr, rows);

    m_extract =
        new SegmentedControl({localizedText("ExtractSegmentTitle"), localizedText("ExludeSegmentTitle")});
    m_extract->setAccessibleName(localizedText("SelectPortionToCopy"));
    m_extract->addHandler(Control::ValueChanged, [this] { portionDidChange(); });
    m_cells[Row::Extract] = new ControlsCell({}, {m_extract}, m_extract, rows);

    for (const auto &[row, name] : {std::pair(Row::Length, localizedText("RecordingIdLength")),
             {Row::Size, localizedText("ApproximateSize")}}) {
        auto *cell = new KTUIDetailTableViewCell(KTUIDetailTableViewCell::Type::Text, rows);
        cell->setName(name);
        cell->setValueEnabled(false);
        cell->setValueAlignment(Qt::AlignRight);
        m_cells[row] = cell;
    }
}

void RefactorRecordingViewController::makeConversionCells() {
    QWidget *rows = tableView()->viewport();
    m_quality = new QualitySlider;
    m_quality->addHandler(Control::ValueChanged, [this] {
        m_changeQuality->setToggle(true);
        showQuality();
        showEstimates();
    });
    auto *worse = Button::withIcon(u"minus"_s, localizedText("Convert-WorseQuality"));
    auto *better = Button::withIcon(u"plus"_s, localizedText("Convert-BetterQuality"));
    worse->addHandler(Control::PrimaryAction, [this] { m_quality->adjustTo(m_quality->value() - 1); });
    better->addHandler(Control::PrimaryAction, [this] { m_quality->adjustTo(m_quality->value() + 1); });
    m_cells[Row::Quality] =
        new ControlsCell(localizedText("Quality"), {worse, m_quality, better}, m_quality, rows);

    const auto makeSwitch = [&](Row row, const QString &name) {
        auto *cell = new KTUIDetailTableViewCell(KTUIDetailTableViewCell::Type::Switch, rows);
        cell->setName(name);
        cell->setAllowsEditionInNonEditingState(true);
        cell->setDelegate(std::weak_ptr<KTUIEditableTableViewCellDelegate>(sharedFrom(this)));
        m_cells[row] = cell;
        return cell;
    };
    m_changeQuality = makeSwitch(Row::ChangeQuality, localizedText("ChangeQuality"));
    m_keepPitch = makeSwitch(Row::KeepPitch, localizedText("Property-Audio-KeepPitch"));

    m_format = new SegmentedControl({u"wav"_s, u"m4a"_s});
    m_format->setAccessibleName(localizedText("Detail-Format"));
    m_format->setSelectedIndex(UserDefaults::isCompressNewRecordings());
    m_format->addHandler(Control::ValueChanged, [this] { showEstimates(); });
    m_cells[Row::Format] = new ControlsCell(localizedText("Detail-Format"), {m_format}, nullptr, rows);

    m_rate = new KTUIScrubbingSlider;
    m_rate->setRange(SlowestRate, FastestRate);
    m_rate->setStep(0.1);
    m_rate->setScrubbingEnabled(true);
    m_rate->setValueFormatterType(KTUIScrubbingSlider::Decimal);
    m_rate->setLabelConfigurations({SliderLabelValue | SliderLabelLeading | SliderLabelBeside});
    m_rate->setAccessibleName(localizedText("Property-Audio-PlaybackRate"));
    m_rate->addHandler(Control::ValueChanged, [this] {
        m_exactRate.reset();
        if (!m_estimate.isValid())
            m_estimate = MainLoop::shared().after(EstimateDelay, [this] { showEstimates(); });
    });
    m_cells[Row::PlaybackRate] =
        new ControlsCell(localizedText("Property-Audio-PlaybackRate"), {m_rate}, m_rate, rows);
}

int RefactorRecordingViewController::heightForRow(TableView *, const IndexPath &path) {
    switch (rowAt(path)) {
    case Row::Portion:
        return PortionHeight;
    case Row::Bookmarks:
        return BookmarksHeight;
    case Row::Extract:
        return ExtractHeight;
    default:
        return Theme::rowHeight();
    }
}

QString RefactorRecordingViewController::titleForHeader(TableView *, int section) {
    return m_sections[section].first() == Row::Portion ? localizedText("SelectPortionToCopy") : QString();
}

void RefactorRecordingViewController::fillContextMenu(TableView *, const IndexPath &path, QMenu &menu) {
    if (rowAt(path) != Row::PlaybackRate)
        return;
    for (const double rate : OfferedRates)
        menu.addAction(NumberText::decimal(rate, 1, 1), [this, rate] { setPlaybackRate(rate); });
}

// What is chosen

void RefactorRecordingViewController::loadRecordings() {
    double rate = 0;
    for (const auto &recording : std::as_const(m_recordings))
        rate = std::max(rate, recording->sampleRate());
    m_quality->setValue(double(qualityFromSampleRate(rate)));
    m_quality->setPresentRate(rate);
    showQuality();
    m_rate->setValue(1);
    if (const auto memo = single()) {
        auto *portion = m_portion->portionSlider();
        portion->setMaximumValue(memo->duration());
        portion->setRightValue(memo->duration());
        portion->setLeftValue(0);
    }
    showEstimates();
}

bool RefactorRecordingViewController::isExtracting() const {
    return !m_extract || m_extract->selectedIndex() == 0;
}

bool RefactorRecordingViewController::isCompressSelected() const {
    return m_format && m_format->selectedIndex() == 1;
}

void RefactorRecordingViewController::setCompressSelected(bool isSelected) {
    view();
    m_format->setSelectedIndex(isSelected);
    static_cast<ControlsCell *>(m_cells[Row::Format])->nameChoice();
    showEstimates();
}

double RefactorRecordingViewController::playbackRate() const {
    return m_exactRate.value_or(std::round(m_rate->value() * 10) / 10);
}

void RefactorRecordingViewController::setPlaybackRate(double rate) {
    m_rate->setValue(rate);
    static_cast<ControlsCell *>(m_cells[Row::PlaybackRate])->nameChoice();
    m_exactRate = rate;
    showEstimates();
}

Conversion RefactorRecordingViewController::conversion() const {
    Conversion conversion;
    if (m_portion) {
        const auto *portion = m_portion->portionSlider();
        const double end = portion->rightValue();
        // The memo may have become longer since it was shown.
        conversion.part = Conversion::Part{portion->leftValue(),
            end < portion->maximumValue() ? end : std::numeric_limits<double>::infinity(), !isExtracting()};
    }
    if (m_changeQuality->toggle())
        conversion.options.sampleRate = sampleRateFromQuality(quint64(m_quality->quality()));
    if (m_isPlaybackRateAdjustable) {
        conversion.options.playbackRate = playbackRate();
        conversion.options.pitchCorrectionEnabled = m_keepPitch->toggle();
    }
    conversion.options.format = isCompressSelected() ? u"m4a"_s : u"wav"_s;
    return conversion;
}

void RefactorRecordingViewController::showQuality() {
    static_cast<ControlsCell *>(m_cells[Row::Quality])
        ->setValue(m_quality->accessibleValue(), localizedText("Settings-Quality44"));
}

void RefactorRecordingViewController::showEstimates() {
    m_estimate.invalidate();
    const auto memo = single();
    if (!memo || !m_portion)
        return;
    const Conversion conversion = this->conversion();
    const auto show = [this](Row row, const QString &text) {
        static_cast<KTUIDetailTableViewCell *>(m_cells[row])->setString(text);
    };
    show(Row::Length, KTNSNumberFormatter::stringFromTimeInterval(conversion.length(*memo)));
    show(Row::Size, KTNSNumberFormatter::stringFromFileSize(conversion.size(*memo)));
    const bool leavesSound = !conversion.ranges(memo).isEmpty();
    m_doneItem->setEnabled(leavesSound);
    m_portion->playButton()->setEnabled(leavesSound);
}

void RefactorRecordingViewController::leave() {
    const auto *portion = m_portion ? m_portion->portionSlider() : nullptr;
    if (portion && (portion->leftValue() > 0 || portion->rightValue() < portion->maximumValue()))
        askBeforeCancelling(sharedFrom(this), &RefactorRecordingViewController::cancelAction);
    else
        cancelAction();
}

// Converting

void RefactorRecordingViewController::doneAction() {
    if (!m_doneItem->isEnabled())
        return;
    using Alert = KTUIAlertControllerManager;
    const bool hasTrash = UserDefaults::isTrashcanEnabled();
    QString message = localizedText(hasTrash ? "Convert-ReplacedStays" : "Convert-ReplacedGoes");
    if (!hasTrash && SafetyCopies::mayBeLeft())
        message += u' ' + localizedText("Trash-MayHaveCopies");
    const auto alert = Alert::alertControllerWithTitle(
        localizedText(single() ? "Convert-ReplaceQuestion" : "Convert-ReplaceSeveral"), message,
        Alert::Style::ActionSheet);
    const auto add = [&](const QString &title, AlertAction::Style style, bool replaces) {
        alert->addActionWithTitle(
            title, style, whileAlive(this, [replaces](auto &self) { self.convert(replaces); }));
    };
    add(localizedText("CreateCopy"), AlertAction::Style::Default, false);
    add(localizedText("Replace"), AlertAction::Style::Destructive, true);
    alert->addCancelActionWithTitle();
    alert->presentFromViewController(sharedFrom(this), m_doneItem);
}

void RefactorRecordingViewController::convert(bool replaces) {
    Conversion conversion = this->conversion();
    const auto failures = conversion.options.failures = std::make_shared<ConversionFailures>();
    // Many others may have been begun before.
    conversion.options.beginsAtOnce = bool(single());
    const auto list = m_coordinator->recordingList();
    // A recording that was begun meanwhile goes on, and so does what is listened to beside several others.
    const bool isPlaying = !m_coordinator->isOpenForRecording() &&
                           (single() || m_recordings.contains(m_coordinator->recording()));
    if (isPlaying)
        m_coordinator->stop();
    Recording::Pointer copy;
    for (const auto &memo : std::as_const(m_recordings)) {
        // Who chooses all memos means those that aren't so yet.
        if (replaces && !single() && conversion.leavesAsItIs(memo))
            continue;
        const bool isBusy = replaces ? memo->hasWritePreventingProgress() : memo->isBeingCut();
        const auto made = replaces || !list ? nullptr : conversion.copy(memo, *list);
        if (made)
            copy = made;
        if (made || (replaces && conversion.replace(memo)))
            KTAKAnalyticsHelper::logEvent(u"Data/Refactored"_s);
        else
            failures->add(memo->title(), isBusy ? localizedText("Convert-Busy") : QString());
    }
    const auto self = sharedFrom(this);
    disappear();
    if (m_doneHandler)
        m_doneHandler();
    auto *screens = RootScreens::shared();
    if (screens && isPlaying)
        screens->dismissPresentedRecording();
    if (copy && single())
        Accessibility::announce(format(interfaceText("ItemAdded"), copy->title()));
    if (screens && copy)
        screens->showInList(copy);
}

// The preview

void RefactorRecordingViewController::viewWillAppear(bool animated) {
    KTUITableViewOrientable::viewWillAppear(animated);
    const auto memo = single();
    if (!memo || m_preview)
        return;
    m_preview = std::make_unique<MemoPreview>(m_coordinator);
    m_preview->load(memo);
    m_running = m_coordinator->observe(
        RecordingAudioManager::runningKey, [this](const Change &) { runningDidChange(); });
}

void RefactorRecordingViewController::viewWillDisappear(Departure departure, bool animated) {
    KTUITableViewOrientable::viewWillDisappear(departure, animated);
    if (!m_preview)
        return;
    m_preview->pause();
    if (departure == Departure::Covered)
        return;
    m_ticks.invalidate();
    m_move.invalidate();
    m_running.end();
    m_preview.reset();
}

void RefactorRecordingViewController::portionDidChange() {
    const auto *portion = m_portion->portionSlider();
    auto *play = m_portion->playSlider();
    if (isExtracting())
        play->setRange(portion->leftValue(), portion->rightValue());
    else
        play->setRange(0, portion->maximumValue());
    m_portion->portionSlider()->setMarksRest(!isExtracting());
    m_portion->placePlaySlider(isExtracting());
    if (isPlaying())
        playSliderDidMove();
    showEstimates();
}

void RefactorRecordingViewController::moveEdge(bool isForward) {
    const auto memo = single();
    auto *portion = m_portion->portionSlider();
    const bool isRight = m_edge->selectedIndex() == 1;
    const double edge = isRight ? portion->rightValue() : portion->leftValue();
    const double moved = isForward ? memo->bookmarks()->positionAfterPosition(edge, memo->duration())
                                   : memo->bookmarks()->positionBeforePosition(edge, 0);
    if (isRight)
        portion->setRightValue(moved);
    else
        portion->setLeftValue(moved);
    portion->showMovedEnd(isRight);
    if (isPlaying())
        return;
    m_announcement = MainLoop::shared().after(AnnouncementDelay, [portion, isRight] {
        Accessibility::announce(
            portion->descriptionForValue(isRight ? portion->rightValue() : portion->leftValue()));
    });
}

bool RefactorRecordingViewController::pressSpace(TableView *, const IndexPath &path) {
    if (rowAt(path) != Row::Portion || !m_portion->playButton()->isEnabled())
        return false;
    togglePreview();
    return true;
}

void RefactorRecordingViewController::togglePreview() {
    // A double click plays, too.
    SecondPress::ignore();
    if (isPlaying())
        return m_preview->pause();
    if (!m_preview->load(single()))
        return;
    portionDidChange();
    auto *play = m_portion->playSlider();
    play->setValue(play->minimumValue());
    m_coordinator->setPosition(play->value());
    followPosition();
    m_coordinator->start();
}

void RefactorRecordingViewController::runningDidChange() {
    const bool isRunning = isPlaying();
    m_portion->playSlider()->setVisible(isRunning);
    m_portion->playButton()->setSelected(isRunning);
    m_portion->playButton()->setAccessibleName(
        localizedText(isRunning ? "PauseButtonTitle" : "PlayButtonTitle"));
    m_portion->placePlaySlider(isExtracting());
    m_ticks.invalidate();
    if (isRunning)
        m_ticks = MainLoop::shared().repeat(TickInterval, [this] { followPosition(); });
}

void RefactorRecordingViewController::followPosition() {
    if (!m_preview->isLoaded(single()))
        return;
    const auto *portion = m_portion->portionSlider();
    const double position = m_coordinator->position();
    m_portion->playSlider()->setValue(position, isPlaying() ? TickInterval : 0);
    if (isExtracting()) {
        if (position >= portion->rightValue() && isPlaying())
            m_preview->pause();
    } else if (position >= portion->leftValue() && position < portion->rightValue() - AlmostSkipped) {
        m_coordinator->setPosition(portion->rightValue());
    }
}

void RefactorRecordingViewController::playSliderDidMove() {
    m_move.invalidate();
    if (m_preview->isLoaded(single()))
        m_coordinator->setPosition(m_portion->playSlider()->value());
}
