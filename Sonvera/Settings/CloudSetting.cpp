/*
 * Moves the memos into or out of iCloud when the setting changes. Switching it on starts the move
 * at once; switching it off asks first whether the memos come back or stay there. A move runs
 * through moveMemos, beginMoving and didMove, and only then is the setting compared again. The
 * list and the folders have a state of their own, which can differ from the setting in the
 * meantime.
 */
#include "Sonvera/Settings/CloudSetting.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Interface/Controllers/KTUIProgressViewController.h"
#include "Platform/Interface/Window.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Settings/Defaults.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {
/// Whether memos are on their way back from the cloud.
const QString bringingBackKey = u"BringingMemosBack"_s;
/// A few memos are there before a sheet would have come and gone.
constexpr double SheetDelay = 0.5;

// The list and the folders have to agree on where memos live, so they are switched together.
void use(bool isUsed) {
    RecordingList::sharedRecordingList()->setUseiCloud(isUsed);
    MemoFolders::setUseiCloud(isUsed);
}
} // namespace

const std::shared_ptr<CloudSetting> &CloudSetting::shared() {
    // Lives as long as the program.
    static const auto &setting = *new auto(make<CloudSetting>());
    return setting;
}

void CloudSetting::init() {
    m_observation = UserDefaults::follow({UserDefaults::isUseiCloud}, [this] { settingDidChange(); });
}

void CloudSetting::finishBringingBack() {
    // With the setting on again, nothing is to be brought back. A key left over then does no harm,
    // as the next move sets or removes it.
    if (Defaults::standard().boolean(bringingBackKey) && !UserDefaults::isUseiCloud() && !m_isMoving)
        moveMemos(false);
}

void CloudSetting::setBringingBack(bool isBringingBack) {
    if (isBringingBack)
        Defaults::standard().set(bringingBackKey, true);
    else
        Defaults::standard().remove(bringingBackKey);
}

void CloudSetting::settingDidChange() {
    // While memos move, or the user is asked, the choice waits: it is looked at again afterwards.
    if (!m_isMoving && !m_isAsking &&
        UserDefaults::isUseiCloud() != RecordingList::sharedRecordingList()->useiCloud())
        followChoice();
}

void CloudSetting::followChoice() {
    if (UserDefaults::isUseiCloud())
        moveMemos(true);
    else
        askWhereMemosGo();
}

// On the way into the cloud, use(true) waits for didMove, so a move that fails leaves the list and
// the folders as they were.
void CloudSetting::moveMemos(bool intoCloud) {
    // While they leave, no scan may bring them back.
    if (!intoCloud)
        use(false);
    m_isMoving = true;
    setBringingBack(!intoCloud);
    // The disk has it before the first memo moves.
    DispatchQueue::global()->async([begin = postedWhileAlive(this, &CloudSetting::beginMoving), intoCloud] {
        // Runs in the background because writing may take a while; begin then leads back to the
        // main thread.
        Defaults::standard().synchronize();
        begin(intoCloud);
    });
}

void CloudSetting::beginMoving(bool intoCloud) {
    const auto progress = RecordingList::sharedRecordingList()->setRecordingsAreUbiquitous(intoCloud);
    progress->setName(localizedText("Settings-CloudMoving"));
    // Only this direction can be cancelled and gets a sheet. Memos that come back do so without
    // either.
    if (intoCloud) {
        progress->setCancelable(true);
        m_waiting = MainLoop::shared().after(SheetDelay, [this, progress] {
            if (const auto *window = Window::keyWindow())
                m_sheet = KTUIProgressViewController::presentSheet(
                    progress, localizedText("iCloud"), window->rootViewController());
        });
    }
    progress->addProgressListeningBlock([self = sharedFrom(this), intoCloud](const auto &ended) {
        // The progress may end on another thread, but the timer and the sheet belong to the main
        // one.
        MainLoop::shared().post([self, intoCloud, ended] {
            // Stopped first, or a move that ends within half a second would still bring up its
            // sheet afterwards.
            self->m_waiting.invalidate();
            KTUIProgressViewController::endSheet(std::exchange(self->m_sheet, nullptr),
                [self, intoCloud, ended] { self->didMove(intoCloud, *ended); });
        });
    });
}

void CloudSetting::didMove(bool intoCloud, const KTNSProgress &progress) {
    m_isMoving = false;
    setBringingBack(false);
    // Who cancels too late has them there.
    if (!progress.error()) {
        use(intoCloud);
        // The user may have changed the setting during the move, when settingDidChange ignored it.
        // Switched on and then off again, it is false here while intoCloud is true, so the
        // question comes up now.
        if (UserDefaults::isUseiCloud() != intoCloud)
            followChoice();
        else if (intoCloud)
            // For what other devices have there.
            RecordingList::sharedRecordingList()->updateAndAddRecordingsForReferenceLocations();
        return;
    }
    // A failed move into the cloud switches the setting off again, a failed move out switches it
    // on. Cancelling does the same, but without an alert.
    setBack(!intoCloud);
    if (!progress.error().isCancelled())
        UserAlert::ofFailure(
            intoCloud ? localizedText("Settings-CloudOnFailed") : localizedText("Settings-CloudOffFailed"),
            progress.error())
            .present();
}

void CloudSetting::askWhereMemosGo() {
    using Alert = KTUIAlertControllerManager;
    const auto alert = Alert::alertControllerWithTitle(localizedText("Settings-CloudOffQuestion"),
        localizedText("Settings-CloudOffMessage"), Alert::Style::Alert);
    const auto self = sharedFrom(this);
    // Shared by the actions and the completion handler. If it is still false at the end, the user
    // cancelled or never saw the question, and the setting goes back to on.
    const auto isAnswered = std::make_shared<bool>(false);
    alert->addActionWithTitle(localizedText("Settings-CloudBringBack"), AlertAction::Style::Default,
        [self, isAnswered](const Alert::Action &) {
            *isAnswered = true;
            self->moveMemos(false);
        });
    alert->addActionWithTitle(localizedText("Settings-CloudLeaveThere"), AlertAction::Style::Default,
        [isAnswered](const Alert::Action &) {
            *isAnswered = true;
            use(false);
            // Only the entries leave the list; the files stay in the cloud.
            RecordingList::sharedRecordingList()->removeUbiquitousRecordingsWithoutDeletingFiles();
        });
    alert->addCancelActionWithTitle();
    // Set before the alert is posted, so that a change in between doesn't raise a second question.
    m_isAsking = true;
    // Also when the question could never be asked.
    alert->setCompletionHandler([self, isAnswered](bool) {
        self->m_isAsking = false;
        if (!*isAnswered)
            self->setBack(true);
        // Has to come after m_isAsking is cleared, or it would return without looking.
        self->settingDidChange();
    });
    // The settings are about to go, with all that lies above them.
    MainLoop::shared().post([alert] { alert->tryPresentInKeyWindow(); });
}

void CloudSetting::setBack(bool isUsed) {
    UserDefaults::setUseiCloud(isUsed);
    use(isUsed);
}
