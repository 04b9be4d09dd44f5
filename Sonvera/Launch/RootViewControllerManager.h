#pragma once

#include "Sonvera/Navigation/RootScreens.h"
#include "Sonvera/Recording/RecordingSession.h"

#include <QObject>

class ColumnsViewController;
class DetailViewController;
class FileListViewController;
class NavigationController;

/// The screens of the window: the memo list, the memo beside it or, where there is room for one column only,
/// above it, and the play bar below. Main thread only.
class RootViewControllerManager : public Object, public RootScreens {
public:
    void init(const RecordingList::Pointer &list, const RecordingSession::Pointer &session);
    ~RootViewControllerManager() override;

    /// For the window.
    const std::shared_ptr<ViewController> &rootViewController() const { return m_root; }
    const std::shared_ptr<DetailViewController> &detailViewController() const { return m_detail; }
    void showMemoList();
    /// The keyboard goes to the list's search.
    /// Without a text, that of the last search stays.
    void beginSearch(const QString &text = {});
    void memosDidLoad();
    /// The next start shows the memo that the user has chosen, too.
    void keepChosenRecording() const;
    /// Gives the keyboard to what one begins with.
    void focusStart();

    Recording::Pointer presentNewRecordingAndStartRecording(bool startsRecording) override;
    void presentRecordingAndStartPlaying(const Recording::Pointer &recording, bool startsPlaying) override;
    void presentRecordingAndStartRecording(
        const Recording::Pointer &recording, bool startsRecording) override;
    void dismissPresentedRecording() override;
    void showInList(const Recording::Pointer &recording) override;
    void toggleRecording() override;
    void focusRecording(Qt::FocusReason reason) override;
    void focusRow() override;
    bool isRecordingControllerHidden() const override;
    bool isRecordingOrWaitingForActivation() const override;
    bool isPresentedRecordingUnasked() const override;
    KTNSProgress::Pointer sendRecordingsToDefaultDestination(
        const QList<Recording::Pointer> &recordings) override;
    bool presentationDoneInPopover() const override;
    void presentViewController(const std::shared_ptr<ViewController> &controller, bool modally,
        const ScreenOrigin &origin = {}, bool animated = true) override;
    void presentBookmark(const Bookmark::Pointer &bookmark, const Recording::Pointer &recording,
        const ScreenOrigin &origin) override;

private:
    class Watch;
    void arrangeColumns();
    void showDetail();
    /// So that the list shows that memo.
    void endSearchWithout(const Recording::Pointer &recording);
    /// Beside the list, there is always a memo to be seen where any is listed.
    void fillDetail();
    void fillDetailSoon();
    /// The user hasn't chosen it, nor done anything with it, such as listen.
    bool isPresentedRecordingUntouched() const;

    RecordingList::Pointer m_list;
    RecordingSession::Pointer m_session;
    RecordingAudioManager::Pointer m_coordinator;
    std::shared_ptr<FileListViewController> m_memos;
    std::shared_ptr<DetailViewController> m_detail;
    std::shared_ptr<NavigationController> m_listNavigation, m_detailNavigation;
    std::shared_ptr<ColumnsViewController> m_columns;
    std::shared_ptr<ViewController> m_root;
    Observation m_detailBar, m_busyMemo, m_listState;
    /// The memo that was shown last, and its row.
    std::weak_ptr<Recording> m_lastMemo;
    int m_lastRow = 0;
    bool m_areMemosLoaded = false;
    /// The user hasn't chosen the memo that is shown.
    bool m_isFilled = false;
    /// That memo; another one may be loaded since.
    std::weak_ptr<Recording> m_filledMemo;
    /// Why recordings aren't sent, as the user has been told.
    QString m_toldDestination;
    /// The user has chosen one before, deleted it, or done something with the one that is shown.
    bool m_hasChosen = false;
    /// The list stood alone before there was room beside it, and the user has done nothing there since.
    bool m_isInList = false;
    std::unique_ptr<QObject> m_watch;
};
