#include "Tests/Scenes/SampleMemos.h"
#include "Tests/Scenes/Scene.h"

#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Sonvera/Editing/BookmarkEditingViewController.h"
#include "Sonvera/Editing/BookmarksImportViewController.h"
#include "Sonvera/Editing/BookmarksViewController.h"
#include "Sonvera/PlayBar/OverlayViewController.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QPainter>

namespace {

QImage sketch() {
    QImage picture(480, 330, QImage::Format_RGB32);
    picture.fill(QColor(0xcfd8dc));
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.fillRect(38, 36, 404, 222, QColor(0xfafaf7));
    painter.setPen(QPen(QColor(0x39568c), 12));
    for (const auto &[y, length] : {std::pair(90, 150), {140, 100}, {200, 170}})
        painter.drawLine(84, y, 84 + length, y);
    painter.setPen(QPen(QColor(0xb0403c), 14));
    painter.drawPolyline(QPolygon({{290, 212}, {340, 150}, {370, 176}, {410, 90}}));
    return picture;
}

BookmarkList::Pointer fillBookmarks(const SampleMemos &memos) {
    UserDefaults::setShowStartupTips(false);
    const auto bookmarks = memos.interview()->bookmarks();
    bookmarks->removeAllObjects();
    for (const auto &[position, text] : {std::pair(123., "Who she is"), {506., "First field season, 2019"},
             {896., "Whiteboard sketch\nThe red line is the flood. Ask her for the original."},
             {1504., "Funding"}, {1967., "Quote for the introduction"},
             {2516., "Ask for the 2021 data set"}}) {
        auto bookmark = Bookmark::bookmarkWithPosition(position, QString::fromUtf8(text));
        if (position == 896)
            bookmark = bookmark->bookmarkByChangingImage(sketch());
        bookmarks->addObject(variantOf(bookmark));
    }
    memos.coordinator->setRecording(memos.interview());
    memos.coordinator->setPosition(1106);
    return bookmarks;
}

/// As a phone shows it over everything, and a desktop beside the button.
void show(Stage &stage, const SampleMemos &memos, const QList<std::shared_ptr<ViewController>> &screens) {
    auto overlay = make<OverlayViewController>(make<ViewController>(), memos.coordinator);
    auto stack = make<NavigationController>();
    stack->setViewControllers(screens);
    stack->setPreferredContentSize(screens.back()->preferredContentSize());
    if (stage.window().width() < Theme::CompactWidth) {
        stage.show(make<OverlayViewController>(stack, memos.coordinator));
    } else {
        stage.show(overlay);
        stack->presentation()->setStyle(Presentation::Style::Popover);
        stack->presentation()->setAnchor(overlay->view(), {932, 742, 44, 44});
        overlay->present(stack);
    }
    // Pictures are read elsewhere.
    for (int i = 0; i < 20; ++i) {
        stage.wait(0.1);
        MainLoop::shared().runUntil([] { return false; }, 0.02);
    }
}

const Scene list("bookmarks-list", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    fillBookmarks(memos);
    show(stage, memos, {make<BookmarksViewController>(memos.coordinator)});
});

const Scene none("bookmarks-none", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    fillBookmarks(memos)->removeAllObjects();
    show(stage, memos, {make<BookmarksViewController>(memos.coordinator)});
});

const Scene import("bookmarks-import", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    const auto bookmarks = fillBookmarks(memos);
    show(stage, memos,
        {make<BookmarksViewController>(memos.coordinator), make<BookmarksImportViewController>(bookmarks)});
});

const Scene editor("bookmarks-editor", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    const auto bookmarks = fillBookmarks(memos);
    auto editor = make<BookmarkEditingViewController>(bookmarks, bookmarks->bookmarkAtIndex(2), 2892);
    editor->setEditing(true);
    show(stage, memos, {editor});
});

const Scene shown("bookmarks-shown", [](Stage &stage) {
    auto &memos = SampleMemos::fresh();
    const auto bookmarks = fillBookmarks(memos);
    show(stage, memos,
        {make<BookmarksViewController>(memos.coordinator),
            make<BookmarkEditingViewController>(bookmarks, bookmarks->bookmarkAtIndex(2), 2892)});
});

} // namespace
