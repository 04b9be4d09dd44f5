#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIDatePickerController.h"
#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"
#include "Platform/Interface/TextView.h"
#include "Sonvera/Editing/EditedScreen.h"
#include "SonveraShared/Model/Recording.h"

class KTUIDetailTableViewCell;
class KTUIScrubbingSlider;
class PictureCell;

/// One bookmark of a memo: its text, its time and its picture.
///
/// What was changed is written into the memo's list when editing ends, also because the screen goes, and when
/// the program leaves the front; Cancel takes the latter back. Alone on its stack, the screen leaves
/// with the end of editing.
class BookmarkEditingViewController : public KTUITableViewOrientable,
                                      public TextViewDelegate,
                                      public KTUIDatePickerControllerDelegate,
                                      public EditedScreen {
public:
    BookmarkEditingViewController();
    /// The position can't be chosen beyond `maxPosition`, the memo's length in seconds.
    void init(const BookmarkList::Pointer &bookmarks, const Bookmark::Pointer &bookmark, double maxPosition);
    /// Whose bookmark it is. Until the end of editing, that isn't sent by itself.
    void setMemo(const Recording::Pointer &memo) { m_memo = memo; }

    void setEditing(bool isEditing, bool animated = false) override;
    /// For a bookmark that is still empty: the screen is there for typing only, and goes with that.
    void beginWithEditing() {
        m_isOnlyEdited = true;
        setEditing(true);
    }
    /// As the screen shows it.
    Bookmark::Pointer editedBookmark() const;
    void focusText();
    void cancelAction();
    void deleteAction();
    /// JPEG data; none takes the picture away.
    void setPicture(const QByteArray &imageData);

    int numberOfSections(TableView *) override { return int(shownRows().size()); }
    int numberOfRows(TableView *, int) override { return 1; }
    QVariant elementForRow(TableView *, const IndexPath &path) override;
    TableViewCell *cellForRow(TableView *, const IndexPath &path) override;
    int heightForRow(TableView *, const IndexPath &path) override;
    bool canEditRow(TableView *, const IndexPath &path) override;
    bool shouldIndentWhileEditing(TableView *, const IndexPath &) override { return false; }
    void commitEditing(TableView *, EditingStyle, const IndexPath &) override { setPicture({}); }
    IndexPath willSelectRow(TableView *, const IndexPath &path) override;
    void didSelectRow(TableView *table, const IndexPath &path) override;

    bool hasChanges() const override { return m_bookmarkBeforeBackground || hasUnsavedChanges(); }
    void keepChanges() override { setEditing(false, true); }
    void discardChanges() override { cancelAction(); }

    bool textViewShouldBeginEditing(TextView *) override;
    void datePickerControllerDidCancel(KTUIDatePickerController *) override;
    void datePickerControllerDidPickDate(KTUIDatePickerController *, Date) override {}
    void datePickerControllerDidPickTimer(KTUIDatePickerController *, double seconds) override;

    QString pageViewName() const override { return u"Bookmark"_s; }
    void viewDidLoad() override;
    void viewDidAppear(bool animated) override;
    void viewDidDisappear(Departure departure, bool animated) override;

private:
    class TextCell;
    enum class Row { Text, Time, Picture, Delete };
    QList<Row> shownRows() const;
    bool hasPicture() const;
    bool isAlone() const;
    void show(const Bookmark::Pointer &bookmark);
    void showPicture();
    /// The list's bookmark with this identifier, whatever else there is at its time; null when it's gone.
    Bookmark::Pointer bookmarkInList() const;
    bool isTextChanged() const;
    bool hasUnsavedChanges() const;
    /// Into the list, in the place of the one with the same identifier.
    void store(const Bookmark::Pointer &bookmark);
    void saveChanges();
    /// The program leaves the front, and may end there without a word.
    void keepWhatIsTyped();
    void presentTimePicker();

    Recording::Pointer m_memo;
    std::shared_ptr<const void> m_unfinished;
    BookmarkList::Pointer m_bookmarks;
    /// As the list has it.
    Bookmark::Pointer m_bookmark;
    /// As it was before a save in the background.
    Bookmark::Pointer m_bookmarkBeforeBackground;
    double m_maxPosition = 0;
    /// As the text view gives it back before any change.
    QString m_shownText;
    // What the user has changed.
    double m_position = 0;
    std::optional<QByteArray> m_newPicture;

    // The table's.
    TextCell *m_textCell = nullptr;
    KTUIDetailTableViewCell *m_timeCell = nullptr;
    KTUIScrubbingSlider *m_slider = nullptr;
    PictureCell *m_pictureCell = nullptr;
    TableViewCell *m_deleteCell = nullptr;
    std::shared_ptr<KTUIDatePickerController> m_timePicker;
    Observation m_leavingObservation;
    bool m_hasAppeared = false, m_isDeleted = false, m_isOnlyEdited = false;
};
