/*
 * A bar of buttons that lists, adds and steps through the bookmarks of the coordinator's memo. The
 * buttons act on the coordinator and then announce the place reached or marked, for those who
 * can't see it. The bar keeps no state of the memo: showState() reads it from the coordinator and
 * enables the buttons accordingly. The neighbour buttons can be hidden, which halves the preferred
 * width and spreads the others over the room.
 */
#include "Sonvera/PlayBar/BookmarksBar.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "InHouseLibrary/Interface/Controls/KTUIViewWithPopup.h"
#include "Platform/Formats/NumberText.h"
#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/Button.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/SecondPress.h"
#include "Platform/Kernel/Format.h"
#include "Sonvera/PlayBar/BookmarkScreens.h"
#include "Sonvera/PlayBar/ControlRow.h"

#include <QBoxLayout>

BookmarksBar::BookmarksBar(const RecordingAudioManager::Pointer &coordinator, QWidget *parent)
    : QWidget(parent)
    , m_coordinator(coordinator)
    , m_list(Button::withIcon("bookmarks", localizedText("Bookmarks"), this))
    , m_previous(Button::withIcon("backward.fill", localizedText("Previous bookmark"), this))
    , m_add(Button::withIcon("bookmark-plus-fill", localizedText("PlayBar-AddBookmark")))
    , m_next(Button::withIcon("forward.fill", localizedText("Next bookmark"), this))
    , m_addWithPopup(new KTUIViewWithPopup(m_add, this)) {
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    // The list's button keeps the usual size of its icon.
    for (auto *button : {m_previous, m_add, m_next})
        button->setIconSize(22);
    m_list->addHandler(Control::PrimaryAction, [this] { presentBookmarks(m_coordinator, {.view = m_list}); });
    m_previous->addHandler(Control::PrimaryAction, [this] {
        m_coordinator->skipToPreviousBookmark();
        sayPosition();
    });
    m_next->addHandler(Control::PrimaryAction, [this] {
        // After the last one it would go to the end, and the place be lost.
        const auto &memo = m_coordinator->recording();
        // Without a later bookmark nothing moves, but the position is announced all the same, so
        // that the press has an answer.
        if (memo && memo->bookmarks()->bookmarkAfterPosition(m_coordinator->position()))
            m_coordinator->skipToNextBookmark();
        sayPosition();
    });
    m_add->addHandler(Control::PrimaryAction, [this] {
        // A double click marks one moment.
        SecondPress::ignore();
        addBookmark(0);
    });

    // The popup of the add button: it marks a moment 5 or 15 seconds back, for something that was
    // just heard.
    auto *earlier = new QWidget;
    auto *row = new QHBoxLayout(earlier);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(0);
    for (const double seconds : {5, 15}) {
        auto *button =
            new Button(format(localizedText("PlayBar-BookmarkEarlier"), NumberText::duration(seconds)));
        button->addHandler(Control::PrimaryAction, [this, seconds] { addBookmark(seconds); });
        button->setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Fixed);
        row->addWidget(button);
    }
    m_addWithPopup->popupView()->setContentView(earlier);
    // The bar doesn't watch the coordinator. After this first call showState() has to be called
    // whenever the memo changes or a take begins or ends.
    showState();
}

void BookmarksBar::addBookmark(double secondsBack) {
    // Nothing is announced when the coordinator gives no bookmark.
    if (const auto bookmark = m_coordinator->addBookmarkWithOffset(secondsBack))
        say(*bookmark);
}

void BookmarksBar::sayPosition() const {
    const auto &memo = m_coordinator->recording();
    const double position = m_coordinator->position();
    const auto all = memo ? memo->bookmarks()->bookmarks() : QList<Bookmark::Pointer>();
    // The position needn't match a bookmark exactly. With one at 12.340, a position of 12.345
    // counts as reached, while 12.360 is announced as a plain time.
    const auto reached = std::ranges::find_if(
        all, [position](const auto &bookmark) { return std::abs(bookmark->position() - position) < 0.01; });
    if (reached != all.end())
        say(**reached);
    else
        Accessibility::announce(KTNSNumberFormatter::stringFromTimeInterval(position));
}

void BookmarksBar::say(const Bookmark &bookmark) {
    Accessibility::announce(format(localizedText("PlayBar-BookmarkAt"),
        KTNSNumberFormatter::stringFromTimeInterval(bookmark.position())));
}

// Without a memo everything is disabled. During a take bookmarks can still be added and listed,
// but not stepped through.
void BookmarksBar::showState() {
    const bool hasMemo = m_coordinator->recording() != nullptr;
    const bool isTaking = m_coordinator->isTaking();
    m_list->setEnabled(hasMemo);
    m_add->setEnabled(hasMemo);
    m_addWithPopup->setCanShowPopup(hasMemo);
    // A recording goes on at its end.
    m_previous->setEnabled(hasMemo && !isTaking);
    m_next->setEnabled(hasMemo && !isTaking);
}

QSize BookmarksBar::sizeHint() const {
    // Both neighbours are shown and hidden together, so asking one is enough. isHidden() tells
    // what was set even before the window is shown, when isVisible() would still be false.
    return {(m_next->isHidden() ? 2 : 4) * Theme::TouchSize, Theme::TouchSize};
}

void BookmarksBar::setShowsNeighbours(bool shows) {
    m_previous->setVisible(shows);
    m_next->setVisible(shows);
    // The bar's own size may stay the same, and then no resize event would place the buttons.
    layOut();
}

void BookmarksBar::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    fillRounded(painter, rect(), Theme::CardRadius, Theme::color(Theme::Color::Fill));
}

void BookmarksBar::resizeEvent(QResizeEvent *) {
    layOut();
}

void BookmarksBar::layOut() {
    // Up to 12 at each side, less where room is short: 14 to spare give 7, and at the preferred
    // width none is left.
    const int margin = std::min(12, (width() - sizeHint().width()) / 2);
    // The add button is placed through the view that holds it and its popup.
    QList<QWidget *> buttons{m_list, m_previous, m_addWithPopup, m_next};
    // A hidden button would otherwise leave a gap in the row.
    buttons.removeIf([](const QWidget *button) { return button->isHidden(); });
    layOutEvenly(buttons, rect().adjusted(margin, 0, -margin, 0));
}
