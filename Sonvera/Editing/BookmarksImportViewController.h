#pragma once

#include "Sonvera/Editing/EditedScreen.h"
#include "Sonvera/Transcription/TextEditViewController.h"
#include "SonveraShared/Bookmarks/BookmarkList.h"

/// A memo's bookmarks as text, a line for each. Importing makes them what the text says; those whose line
/// stays, stay what they are.
class BookmarksImportViewController : public TextEditViewController, public EditedScreen {
public:
    void init(const BookmarkList::Pointer &bookmarks);

    QString pageViewName() const override { return u"Bookmark import"_s; }
    void viewDidAppear(bool animated) override;
    void viewDidDisappear(Departure departure, bool animated) override;
    /// A text without bookmarks counts only with the button.
    bool hasChanges() const override;
    void keepChanges() override { importAction(); }
    void discardChanges() override { cancelAction(); }

protected:
    void pasteTranscript(qsizetype location, qsizetype length, const QString &transcript) override;

private:
    void importAction();
    void cancelAction();
    /// Once, unless the user has cancelled.
    void importText();

    BookmarkList::Pointer m_bookmarks;
    /// The bookmarks that the text began with.
    QSet<QString> m_knownUids;
    bool m_isWanted = true;
};
