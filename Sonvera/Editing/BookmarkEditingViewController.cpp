/*
 * Shows one bookmark in a table and edits it, with a section of one row for each part that
 * shownRows() lists. Changes wait on the screen: the text in its view, the time in m_position, a
 * picture in m_newPicture. editedBookmark() puts them together with what the list has, and store()
 * writes the result into the list and makes it the new starting point. Leaving the editing state
 * saves; cancelAction() first resets the screen, so that the same path finds nothing to save.
 * init() has to come before the view loads, because show() reads the bookmark.
 */
#include "Sonvera/Editing/BookmarkEditingViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Controls/Sliders/KTUIScrubbingSlider.h"
#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Sonvera/Editing/BookmarkPictures.h"
#include "Sonvera/Editing/PictureCell.h"
#include "Sonvera/Sending/FinishedMemo.h"

#include <QGuiApplication>

#include <cmath>

namespace {
constexpr int TextHeight = 120, RowHeight = 44;
constexpr double FontSize = 14;
/// In seconds.
constexpr double KeyStep = 1;
} // namespace

class BookmarkEditingViewController::TextCell : public TableViewCell {
public:
    explicit TextCell(QWidget *parent)
        : TableViewCell(parent)
        , textView(new TextView(this)) {
        textView->setFont(Theme::font(FontSize));
        textView->setAccessibleName(localizedText("Bookmark"));
        textView->setPlaceholderText(localizedText("Bookmark-Text"));
    }
    TextView *const textView;

protected:
    void layoutContent(const QRect &content) override {
        // The text begins where other rows have theirs.
        const int margin = int(textView->document()->documentMargin());
        // With a document margin of 4, the view begins 4 to the left of the content and 10 below
        // its top, which puts the text itself at 0 and 14.
        textView->setGeometry(content.adjusted(-margin, 14 - margin, margin, -4));
    }
    void paintContent(QPainter &, const QRect &) override {}
};

BookmarkEditingViewController::BookmarkEditingViewController()
    : KTUITableViewOrientable(TableView::Style::Grouped) {}

void BookmarkEditingViewController::init(
    const BookmarkList::Pointer &bookmarks, const Bookmark::Pointer &bookmark, double maxPosition) {
    m_bookmarks = bookmarks;
    m_bookmark = bookmark;
    // Equal to the bookmark's own position from the start, so that hasUnsavedChanges() says no
    // even before the view has loaded.
    m_position = bookmark->position();
    m_maxPosition = maxPosition;
    setTitle(localizedText("Bookmark"));
    setPreferredContentSize({414, 460});
    setRightBarButtonItems(BarButtonItems{editButtonItem()}, 0);
    setLeftBarButtonItems(BarButtonItems(), 0);
    setLeftBarButtonItems(
        BarButtonItems{make<BarButtonItem>(localizedText("CancelButtonTitle"), [this] { cancelAction(); })},
        State::Editing);
}

void BookmarkEditingViewController::viewDidLoad() {
    KTUITableViewOrientable::viewDidLoad();
    QWidget *rows = tableView()->viewport();
    tableView()->setAllowsSelectionDuringEditing(true);

    m_textCell = new TextCell(rows);
    m_textCell->textView->setDelegate(sharedFrom(this));

    m_slider = new KTUIScrubbingSlider;
    m_slider->setScrubbingEnabled(true);
    m_slider->setValueFormatterType(KTUIScrubbingSlider::Duration);
    m_slider->setLabelConfigurations({SliderLabelValue | SliderLabelLeading | SliderLabelBeside});
    m_slider->setMovable(false);
    m_slider->addHandler(Control::ValueChanged, [this] { m_position = m_slider->value(); });
    m_timeCell = new KTUIDetailTableViewCell(KTUIDetailTableViewCell::Type::Plain, rows);
    m_timeCell->setNameSize(0);
    m_timeCell->setSlider(m_slider);
    m_timeCell->setType(KTUIDetailTableViewCell::Type::Slider);
    m_timeCell->setSliderContinuous(true);
    m_slider->setStep(KeyStep);
    m_timeCell->setAllowsEditionInNonEditingState(true);
    m_slider->setAccessibleName(localizedText("PlayBar-Position"));

    // Behind a camera, say, the system may end the program without a word.
    QObject::connect(qApp, &QGuiApplication::applicationStateChanged, m_textCell,
        whileAlive(this, [](BookmarkEditingViewController &self, Qt::ApplicationState state) {
            // A deleted bookmark must stay out of this: store() finds no old one in the list then,
            // and would add it again.
            if (state != Qt::ApplicationActive && self.isEditing() && !self.m_isDeleted)
                self.keepWhatIsTyped();
        }));

    m_pictureCell = new PictureCell(rows);
    m_pictureCell->setEditingAccessory(TableViewCell::Accessory::Disclosure);

    m_deleteCell = new TableViewCell(rows);
    m_deleteCell->setText(localizedText("DeleteButtonTitle"));
    m_deleteCell->setTextColor(Theme::Color::RedText);
    m_deleteCell->setTextAlignment(Qt::AlignHCenter);
    // Children of the viewport would appear along with it, also those that shownRows() leaves out,
    // such as Delete outside editing.
    for (QWidget *cell :
        std::initializer_list<QWidget *>{m_textCell, m_timeCell, m_pictureCell, m_deleteCell})
        cell->hide();
    show(m_bookmark);
}

// What it shows.

void BookmarkEditingViewController::show(const Bookmark::Pointer &bookmark) {
    // Drops whatever the user has changed and starts again from the bookmark given.
    m_position = bookmark->position();
    m_newPicture.reset();
    m_textCell->textView->setPlainText(bookmark->text());
    // Read back from the view, since a text document may return other characters than it was
    // given: "a\r\nb" comes back as "a\nb". Compared with the bookmark's own text, that would
    // count as a change.
    m_shownText = m_textCell->textView->toPlainText();
    // A bookmark may lie behind the end of the memo. At 65 seconds in a memo of 60, the slider
    // reaches to 65, so that its range holds the value set next.
    m_slider->setMaximumValue(std::max(m_maxPosition, m_position));
    m_timeCell->setSliderValue(m_position);
    showPicture();
}

// m_newPicture has three states: not set means that the picture is untouched, empty data that it
// was taken away, other data that it was replaced.
bool BookmarkEditingViewController::hasPicture() const {
    return m_newPicture ? !m_newPicture->isEmpty() : m_bookmark->isImageAvailable();
}

void BookmarkEditingViewController::showPicture() {
    m_pictureCell->setPicture({});
    m_pictureCell->setText(hasPicture() ? localizedText("Picture") : localizedText("NoPicture"));
    tableView()->reloadData();
    if (!hasPicture())
        return;
    // Includes a picture that was chosen but not saved yet, which m_bookmark doesn't have.
    const auto shown = editedBookmark();
    loadBookmarkPicture(shown, PictureCell::LargestPicture * 3,
        whileAlive(this, [picture = m_newPicture](BookmarkEditingViewController &self, const QImage &image) {
            // Loading takes a while, and another picture may have been chosen or this one removed
            // since. The result counts only if m_newPicture is what it was at the start.
            if (self.m_newPicture != picture)
                return;
            self.m_pictureCell->setPicture(image);
            // The height of the row depends on the picture, which heightForRow() can only ask for
            // now.
            self.tableView()->reloadData();
        }));
}

// The one place that decides which rows there are; a section's number is an index into this list.
// Without a picture and outside editing there are two sections, in editing four, with Delete as
// number 3. Since the answer changes with isEditing() and hasPicture(), the table has to be
// reloaded whenever one of them does.
QList<BookmarkEditingViewController::Row> BookmarkEditingViewController::shownRows() const {
    QList<Row> rows{Row::Text, Row::Time};
    if (isEditing() || hasPicture())
        rows << Row::Picture;
    if (isEditing())
        rows << Row::Delete;
    return rows;
}

QVariant BookmarkEditingViewController::elementForRow(TableView *, const IndexPath &path) {
    // Names the kind of row, as section numbers shift in meaning. For a section that is out of
    // range, value() gives Row::Text, the zero of the enumeration.
    return int(shownRows().value(path.section));
}

TableViewCell *BookmarkEditingViewController::cellForRow(TableView *, const IndexPath &path) {
    switch (shownRows()[path.section]) {
    case Row::Text:
        return m_textCell;
    case Row::Time:
        return m_timeCell;
    case Row::Picture:
        return m_pictureCell;
    case Row::Delete:
        break;
    }
    return m_deleteCell;
}

int BookmarkEditingViewController::heightForRow(TableView *, const IndexPath &path) {
    const Row row = shownRows()[path.section];
    if (row == Row::Text)
        return TextHeight;
    // Until the picture has been loaded, the row is as high as the plain ones. A height of 150.3
    // is rounded up to 151 before the margins are added, so that nothing is cut off.
    if (row == Row::Picture && !m_pictureCell->picture().isNull())
        return int(std::ceil(m_pictureCell->pictureSize().height())) + 2 * PictureCell::Margin;
    return RowHeight;
}

bool BookmarkEditingViewController::canEditRow(TableView *, const IndexPath &path) {
    // Only a picture that exists can be removed this way. commitEditing() relies on that: it calls
    // setPicture() without looking at the path.
    return isEditing() && shownRows()[path.section] == Row::Picture && hasPicture();
}

// What the user does.

IndexPath BookmarkEditingViewController::willSelectRow(TableView *, const IndexPath &path) {
    const Row row = shownRows()[path.section];
    // Outside editing the time gets an empty path in place of its own, so that a tap doesn't lead
    // on to presentTimePicker().
    return row == Row::Time && !isEditing() ? IndexPath() : path;
}

void BookmarkEditingViewController::didSelectRow(TableView *table, const IndexPath &path) {
    table->deselectRow(path, true);
    switch (shownRows()[path.section]) {
    case Row::Time:
        presentTimePicker();
        break;
    case Row::Picture:
        if (isEditing())
            choosePictureFile(*this, whileAlive(this, &BookmarkEditingViewController::setPicture));
        else
            showBookmarkPicture(*this, m_bookmark, true);
        break;
    case Row::Delete:
        deleteAction();
        break;
    case Row::Text:
        // During editing this returns at once, and focusText() alone does the work.
        setEditing(true, true);
        focusText();
        break;
    }
}

void BookmarkEditingViewController::setPicture(const QByteArray &imageData) {
    if (!imageData.isEmpty())
        KTAKAnalyticsHelper::logEvent(u"Data/Set bookmark picture"_s, u"Origin"_s, u"BV library"_s);
    // Set even when the data is empty, since that is how a removal is remembered. The list isn't
    // touched before saveChanges().
    m_newPicture = imageData;
    showPicture();
}

void BookmarkEditingViewController::presentTimePicker() {
    m_timePicker = make<KTUIDatePickerController>();
    m_timePicker->setDelegate(sharedFrom(this));
    auto *picker = m_timePicker->datePicker();
    picker->setDisplayTimerPicker(true);
    // The picker is given whole seconds: a maximum of 59.6 becomes 60, and a position of 12.4 is
    // offered as 12.
    picker->timerPicker()->setMaxCountDownDuration(std::round(m_slider->maximumValue()));
    picker->setCountDownDuration(std::round(m_position));
    m_timePicker->presentation()->setAnchor(m_timeCell);
    present(m_timePicker);
}

void BookmarkEditingViewController::datePickerControllerDidPickTimer(
    KTUIDatePickerController *controller, double seconds) {
    // Whole seconds that weren't changed stand for the moment between them.
    if (seconds != std::round(m_position)) {
        // With 12.4 offered as 12, picking 12 doesn't get here and keeps 12.4, while 13 does.
        // m_position takes what the slider made of the value, so that the two agree.
        m_slider->setValue(seconds);
        m_position = m_slider->value();
    }
    controller->disappear();
}

void BookmarkEditingViewController::datePickerControllerDidCancel(KTUIDatePickerController *controller) {
    controller->disappear();
}

bool BookmarkEditingViewController::textViewShouldBeginEditing(TextView *) {
    // Clicking into the text puts the whole screen into editing. When it is there already,
    // setEditing() returns at its first check.
    setEditing(true, true);
    return true;
}

// Editing.

bool BookmarkEditingViewController::isAlone() const {
    // Without a navigation controller, or as the only screen in it, there is nothing to go back
    // to.
    const auto navigation = navigationController();
    return !navigation || navigation->viewControllers().size() < 2;
}

void BookmarkEditingViewController::setEditing(bool isEditing, bool animated) {
    if (isEditing == this->isEditing())
        return;
    // The base class goes first, because reloadData() below asks shownRows(), which depends on
    // isEditing().
    KTUITableViewOrientable::setEditing(isEditing, animated);
    // Held while editing goes on, and let go by the null at its end. setMemo() has to be called
    // before editing begins for this to hold anything.
    m_unfinished = isEditing && m_memo ? nameMemo(*m_memo) : nullptr;
    navigationItem()->setHidesBackButton(isEditing);
    m_slider->setMovable(isEditing);
    tableView()->reloadData();
    if (isEditing) {
        // Before the screen has appeared, the focus is left to viewDidAppear().
        if (m_hasAppeared && !m_textCell->textView->hasFocus())
            focusText();
        return;
    }
    // From here on there is no way back to the state before a save in the background: editing has
    // ended, and hasChanges() mustn't report it any more.
    m_bookmarkBeforeBackground = nullptr;
    if (m_textCell->textView->hasFocus())
        tableView()->setFocus(Qt::OtherFocusReason);
    // After cancelAction() this finds no changes, as show() has reset them.
    saveChanges();
    if (isAlone() || m_isOnlyEdited)
        disappear();
}

void BookmarkEditingViewController::focusText() {
    m_textCell->textView->setFocus(Qt::OtherFocusReason);
    m_textCell->textView->moveCursor(QTextCursor::End);
}

void BookmarkEditingViewController::cancelAction() {
    // The list may already hold what was typed, from keepWhatIsTyped(). store() puts the earlier
    // bookmark in its place and makes it m_bookmark, which show() then displays. Only after that
    // may editing end, or setEditing() would save the text that was to be dropped.
    if (const auto before = std::exchange(m_bookmarkBeforeBackground, nullptr))
        store(before);
    show(m_bookmark);
    setEditing(false, true);
}

// Takes from the screen only what the user has changed, and the rest from the list. The identifier
// is kept, so that store() finds the bookmark to replace.
Bookmark::Pointer BookmarkEditingViewController::editedBookmark() const {
    // The bookmark may have moved with its sound since it was opened.
    const auto inList = bookmarkInList();
    const auto &latest = inList ? inList : m_bookmark;
    const QString text = isTextChanged() ? m_textCell->textView->toPlainText() : latest->text();
    // Suppose that the bookmark was opened at 10 seconds and its entry in the list has moved to 12
    // since. If the user changed only the text, the entry's time is used and it stays at 12; if
    // the slider was moved to 15, it goes there.
    const auto bookmark = m_position == m_bookmark->position()
                              ? Bookmark::bookmarkWithTime(latest->time(), text, {}, latest->uid())
                              : Bookmark::bookmarkWithPosition(m_position, text, {}, latest->uid());
    // A picture that stays keeps its file, which may be out of reach just now.
    if (m_newPicture)
        bookmark->setImageData(*m_newPicture);
    else if (!latest->imageFileName().isEmpty())
        bookmark->setImageFileName(latest->imageFileName());
    else
        bookmark->setImageData(latest->imageData());
    return bookmark;
}

bool BookmarkEditingViewController::isTextChanged() const {
    // Without a cell the view hasn't loaded, and nothing can have been typed.
    return m_textCell && m_textCell->textView->toPlainText() != m_shownText;
}

bool BookmarkEditingViewController::hasUnsavedChanges() const {
    return m_newPicture || m_position != m_bookmark->position() || isTextChanged();
}

Bookmark::Pointer BookmarkEditingViewController::bookmarkInList() const {
    const auto all = m_bookmarks->bookmarks();
    const auto found = std::find_if(
        all.begin(), all.end(), [&](const auto &other) { return other->uid() == m_bookmark->uid(); });
    return found == all.end() ? nullptr : *found;
}

void BookmarkEditingViewController::saveChanges() {
    if (hasUnsavedChanges())
        store(editedBookmark());
}

void BookmarkEditingViewController::store(const Bookmark::Pointer &bookmark) {
    // Looked up before anything is added: the new bookmark has the same identifier and could be
    // found instead.
    const auto old = bookmarkInList();
    if (old && old->time() == bookmark->time()) {
        m_bookmarks->replaceObjectAtIndex(m_bookmarks->indexOfObject(variantOf(old)), variantOf(bookmark));
    } else {
        // The new one is there before the old one goes, so that their picture always belongs to somebody.
        m_bookmarks->addObject(variantOf(bookmark));
        if (old)
            m_bookmarks->removeObject(variantOf(old));
    }
    // The stored bookmark is what later changes are measured against, so a second save right after
    // this one does nothing.
    m_bookmark = bookmark;
    m_position = bookmark->position();
    m_newPicture.reset();
    if (m_textCell)
        m_shownText = m_textCell->textView->toPlainText();
}

void BookmarkEditingViewController::deleteAction() {
    if (const auto bookmark = bookmarkInList())
        m_bookmarks->removeObject(variantOf(bookmark));
    // Has to be set before the screen goes: viewDidDisappear() would otherwise save pending
    // changes and so bring the bookmark back.
    m_isDeleted = true;
    disappear();
}

// Coming and going.

void BookmarkEditingViewController::viewDidAppear(bool animated) {
    KTUITableViewOrientable::viewDidAppear(animated);
    // Only the first time; coming back from a picture or the time picker leaves the focus alone.
    if (!std::exchange(m_hasAppeared, true) && isEditing())
        focusText();
    m_leavingObservation = NotificationCenter::defaultCenter().addObserver(
        AppLifecycle::willResignActive, [this](const Notification &) { keepWhatIsTyped(); });
}

void BookmarkEditingViewController::viewDidDisappear(Departure departure, bool animated) {
    KTUITableViewOrientable::viewDidDisappear(departure, animated);
    m_leavingObservation.end();
    // Something lies on top and the screen will be back, so editing goes on and nothing is saved
    // yet.
    if (departure == Departure::Covered)
        return;
    if (isEditing() && !m_isDeleted)
        saveChanges();
    m_unfinished = nullptr;
}

void BookmarkEditingViewController::keepWhatIsTyped() {
    // Both the notification and the change of the application's state lead here. Whichever comes
    // second finds everything stored.
    if (!hasUnsavedChanges())
        return;
    // Only the first save sets this. If "a" became "b", was saved, became "c" and was saved again,
    // Cancel still returns to "a".
    if (!m_bookmarkBeforeBackground)
        m_bookmarkBeforeBackground = m_bookmark;
    // The file of a picture that is replaced goes with it; Cancel can still bring the picture back.
    if (const QByteArray picture = m_newPicture ? m_bookmarkBeforeBackground->imageData() : QByteArray();
        !picture.isEmpty())
        m_bookmarkBeforeBackground = m_bookmarkBeforeBackground->bookmarkByChangingImageData(picture);
    saveChanges();
}
