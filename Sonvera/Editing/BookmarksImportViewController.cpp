/*
 * Lets the user edit a list of bookmarks as text and reads the text back into that list. init()
 * writes the text and notes which bookmarks it covers. The button imports at once, while any other
 * way out except Cancel imports from viewDidDisappear() if hasChanges() agrees. m_isWanted is
 * shared by all of these and sees to it that the text is imported once at most.
 */
#include "Sonvera/Editing/BookmarksImportViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"

void BookmarksImportViewController::init(const BookmarkList::Pointer &bookmarks) {
    m_bookmarks = bookmarks;
    for (const auto &bookmark : bookmarks->bookmarks())
        m_knownUids.insert(bookmark->uid());
    setText(bookmarks->textRepresentationIncludingMilliseconds(false));
    setTitle(localizedText("Bookmarks"));
    setLeftBarButtonItems(
        BarButtonItems{make<BarButtonItem>(localizedText("CancelButtonTitle"), [this] { cancelAction(); })},
        0);
    setRightBarButtonItems(
        BarButtonItems{make<BarButtonItem>(
            localizedText("Import"), [this] { importAction(); }, BarButtonItem::Style::Done)},
        0);
    navigationItem()->setHidesBackButton(true);
}

void BookmarksImportViewController::viewDidAppear(bool animated) {
    TextEditViewController::viewDidAppear(animated);
    textView()->setFocus();
}

void BookmarksImportViewController::pasteTranscript(
    qsizetype location, qsizetype length, const QString &transcript) {
    // A transcript isn't inserted where the cursor is. Its bookmarks are added to those of the
    // remaining text, and the whole text is written anew from the result.
    const auto bookmarks = BookmarkList::bookmarkListWithTextRepresentation(text().remove(location, length));
    bookmarks->addObjectsFromSortedArray(*BookmarkList::bookmarkListWithTextRepresentation(transcript));
    replaceText(0, text().size(), bookmarks->textRepresentationIncludingMilliseconds(true));
}

void BookmarksImportViewController::cancelAction() {
    // Has to come before the screen goes, or viewDidDisappear() would import the text after all.
    m_isWanted = false;
    disappear();
}

void BookmarksImportViewController::viewDidDisappear(Departure departure, bool animated) {
    TextEditViewController::viewDidDisappear(departure, animated);
    // Whoever sends the screen away otherwise hasn't taken back what was typed.
    if (departure != Departure::Covered && hasChanges())
        importText();
}

bool BookmarksImportViewController::hasChanges() const {
    // An untouched text isn't imported again. One that was emptied would clear the list, so
    // leaving the screen isn't enough for that.
    return m_isWanted && textView() && textView()->document()->isModified() &&
           BookmarkList::bookmarkListWithTextRepresentation(text())->count() > 0;
}

void BookmarksImportViewController::importAction() {
    importText();
    disappear();
}

void BookmarksImportViewController::importText() {
    // After the button, viewDidDisappear() still follows and mustn't import a second time.
    if (!std::exchange(m_isWanted, false))
        return;
    const auto edited = BookmarkList::bookmarkListWithTextRepresentation(text());
    // Bookmarks that were added while the text was being edited aren't missing from it.
    for (const auto &bookmark : m_bookmarks->bookmarks())
        if (!m_knownUids.contains(bookmark->uid()))
            edited->addObject(variantOf(bookmark));
    // Suppose that the text began with A and B, the user deleted the line of B, and C was added
    // elsewhere meanwhile. The list then has A and C: B was known and is missing, C was never in
    // the text.
    m_bookmarks->replaceAndReuseBookmarksWithList(*edited);
}
