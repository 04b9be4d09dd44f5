#pragma once

#include "Sonvera/Editing/TextEditViewController.h"
#include "SonveraShared/Bookmarks/BookmarkList.h"

/// A memo's bookmarks as text, a line for each. Importing makes them what the text says; those whose line
/// stays, stay what they are.
class BookmarksImportViewController : public TextEditViewController, public TextViewDelegate {
public:
    void init(const BookmarkList::Pointer &bookmarks);

    void viewDidLoad() override;
    void viewDidAppear(bool animated) override;
    bool textViewShouldChangeText(
        TextView *, qsizetype location, qsizetype length, const QString &replacement) override;

private:
    void importAction();
    void replaceText(qsizetype location, qsizetype length, const QString &replacement);
    void pasteTranscript(qsizetype location, qsizetype length, const QString &transcript);

    BookmarkList::Pointer m_bookmarks;
    /// Those that the text began with.
    QSet<QString> m_knownUids;
};
