#include "SonveraShared/Runners/AudioRunnerCoordinator.h"

#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorCoordinator.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/WeakObject.h"
#include "SonveraShared/Audio/AudioDeviceSelectorCoordinator.h"
#include "SonveraShared/Audio/RecorderFiles.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Recording.h"
#include "SonveraShared/Settings/TitleFormat.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {
constexpr double MetersInterval = 0.1;
constexpr int ProgressUnits = 100, RenamingUnits = 10;

/// A file that has gone needn't be moved or removed any more. One that is out of reach may still be there.
void forgetMissing(Error &error) {
    if (error.is(CocoaErrorDomain, CocoaError::FileNoSuchFile))
        error = {};
}
} // namespace

/// One writing of the file: what is to be written, and what has come of it.
struct AudioRunnerCoordinator::Save {
    std::shared_ptr<PlatformProgress> progress;
    AudioFileMetadata changes;
    Url url, target;
    MediaTime time;
    qint64 backgroundTask = 0;
    bool wasRenamed = false, isWritten = false;
    Error error;
};

void AudioRunnerCoordinator::init(const Controller &presenter, const QString &controllerIdentifier,
    const Url &fileURL, Completion completion) {
    KTUIControllerCoordinator::init(
        presenter, controllerIdentifier, QVariant::fromValue(WeakObject(sharedFrom(this))));
    m_fileURL = fileURL;
    m_completion = std::move(completion);
}

const std::shared_ptr<DispatchQueue> &AudioRunnerCoordinator::fileOperationQueue() {
    static const auto queue = DispatchQueue::serial(u"File Operation Queue"_s);
    return queue;
}

// The screen

AudioRunnerController *AudioRunnerCoordinator::screen() const {
    return dynamic_cast<AudioRunnerController *>(m_screen.lock().get());
}

void AudioRunnerCoordinator::setupController(const Controller &controller) {
    m_screen = controller;
    observeSession();
    Error error;
    startAudioSession(&error);
    if (auto *screen = this->screen()) {
        screen->setAudioRunner(this);
        screen->setDelegate(this);
        screen->setAudioMetadata(m_metadata);
    }
    showError(error);
    createRunner(MediaTime::zero());
}

void AudioRunnerCoordinator::finishCoordinator() {
    const bool wasRunning = m_runner && m_runner->rate() != 0;
    ++m_opening;
    closeRunner();
    m_observations.clear();
    Error error;
    stopAudioSession(&error);
    showError(error);
    if (auto *screen = this->screen()) {
        screen->setAudioRunner(nullptr);
        screen->setDelegate(nullptr);
    }
    m_screen.reset();
    if (const auto rename = std::exchange(m_rename, nullptr))
        rename->stopCoordinator();
    if (const auto selector = std::exchange(m_deviceSelector, nullptr))
        selector->stopCoordinator();
    KTUIControllerCoordinator::finishCoordinator();
    updateFileMetadataIfNeeded(
        [self = sharedFrom(this), wasRunning](const Url &url, bool, const Error &error) {
            if (const auto completion = std::exchange(self->m_completion, {}))
                completion(self->m_result, url, wasRunning, error);
        });
}

void AudioRunnerCoordinator::showError(const Error &error) {
    if (auto *screen = this->screen(); screen && error && !error.isCancelled())
        screen->showErrorMessage(UserAlert::reasonOf(error));
}

void AudioRunnerCoordinator::updateState() {
    if (auto *screen = this->screen(); screen && m_runner)
        screen->setAudioRunnerState(m_runner->audioRunnerState());
}

void AudioRunnerCoordinator::rateDidChange() {
    const float rate = m_runner ? m_runner->rate() : 0;
    if (std::exchange(m_shownRate, rate) == rate)
        return;
    updateState();
    const auto state = AppLifecycle::shared()->state();
    if (rate == 0 && state == AppLifecycle::State::Background && canRecreateAudioRunner())
        updateFileMetadataIfNeeded();
}

void AudioRunnerCoordinator::recordingDidFinish() {
    if (m_result != Result::Deleted)
        m_result = Result::Recorded;
}

// The runner

void AudioRunnerCoordinator::createRunner(const MediaTime &time) {
    openRunner(m_fileURL,
        whileAlive(this, [opening = ++m_opening, time](AudioRunnerCoordinator &self, const Opened &opened) {
            if (self.m_opening != opening)
                return;
            self.m_runner = opened.runner;
            if (opened.metadata && !self.m_needsUpdate)
                self.setAudioMetadata(*opened.metadata, false);
            self.showError(opened.error);
            if (!opened.runner)
                return;
            opened.runner->setBookmarkList(self.m_metadata.bookmarkList);
            if (time > MediaTime::zero())
                opened.runner->setCurrentTime(time);
            self.setMeteringEnabled(self.m_isMeteringEnabled);
            self.updateDevices();
            self.runnerDidOpen();
        }));
}

void AudioRunnerCoordinator::closeRunner() {
    m_metersTimer.invalidate();
    if (m_runner)
        m_runner->stop();
    m_runner = nullptr;
    m_shownRate = 0;
}

bool AudioRunnerCoordinator::start() {
    const bool isStarted = m_runner && m_runner->start();
    rateDidChange();
    return isStarted;
}

void AudioRunnerCoordinator::pause() {
    if (m_runner)
        m_runner->pause();
    rateDidChange();
}

void AudioRunnerCoordinator::toggleStartPause() {
    if (m_runner && m_runner->rate() != 0)
        pause();
    else
        start();
}

void AudioRunnerCoordinator::stop() {
    if (m_runner)
        m_runner->stop();
    rateDidChange();
}

void AudioRunnerCoordinator::setCurrentTime(const MediaTime &time) {
    Error error;
    if (m_runner && !m_runner->setCurrentTime(time, &error))
        showError(error);
    updateState();
}

void AudioRunnerCoordinator::skipToPreviousBookmark() {
    if (m_runner)
        m_runner->skipToPreviousBookmark();
    updateState();
}

void AudioRunnerCoordinator::skipToNextBookmark() {
    if (m_runner)
        m_runner->skipToNextBookmark();
    updateState();
}

void AudioRunnerCoordinator::setMeteringEnabled(bool isEnabled) {
    m_isMeteringEnabled = isEnabled;
    m_metersTimer.invalidate();
    if (!m_runner)
        return;
    m_runner->setMeteringEnabled(isEnabled);
    if (isEnabled)
        m_metersTimer = MainLoop::shared().repeat(MetersInterval, [this] { updateMeters(); });
    updateState();
}

void AudioRunnerCoordinator::updateMeters() {
    auto *screen = this->screen();
    if (!screen || !m_runner)
        return;
    m_runner->updateMeters();
    AudioMetersValues values;
    values.meteredChannelsCount = std::min(m_runner->format().channels, AudioMetersValues::MostChannels);
    for (int channel = 0; channel < values.meteredChannelsCount; ++channel) {
        values.averagePower[size_t(channel)] = m_runner->averagePowerForChannel(channel);
        values.peakPower[size_t(channel)] = m_runner->peakPowerForChannel(channel);
    }
    screen->setAudioMetersValues(values);
}

// The session

bool AudioRunnerCoordinator::stopAudioSession(Error *error) {
    return AudioSession::shared()->setActive(false, error);
}

void AudioRunnerCoordinator::observeSession() {
    const auto listen = [this](const QString &name, std::function<void(const Notification &)> call,
                            const ObjectPointer &object) {
        m_observations.push_back(
            NotificationCenter::defaultCenter().addObserver(name, std::move(call), object));
    };
    const auto session = AudioSession::shared();
    listen(
        AudioSession::InterruptionNotification,
        [this](const Notification &notice) {
            if (notice.userInfo.value(AudioSession::InterruptionBeganKey).toBool())
                interruptionDidBegin();
            else
                interruptionDidEnd(notice.userInfo.value(AudioSession::ShouldResumeKey).toBool());
        },
        session);
    listen(
        AudioSession::RouteChangeNotification,
        [this](const Notification &notice) {
            const int reason = notice.userInfo.value(AudioSession::RouteChangeReasonKey).toInt();
            if (reason == int(RouteChangeReason::OldDeviceUnavailable))
                pause();
            updateDevices();
        },
        session);
    listen(
        AudioSession::ServicesWereResetNotification,
        [this](const Notification &) {
            if (!m_runner)
                return;
            const MediaTime time = m_runner->currentTime();
            closeRunner();
            createRunner(time);
        },
        session);
    // Also while it plays or records: what has changed is saved as if the user had left the screen.
    listen(
        AppLifecycle::willQuit, [this](const Notification &) { stopCoordinator(); }, nullptr);
    listen(
        AppLifecycle::didEnterBackground,
        [this](const Notification &) {
            if (m_runner && m_runner->rate() == 0 && canRecreateAudioRunner())
                updateFileMetadataIfNeeded();
        },
        nullptr);
}

void AudioRunnerCoordinator::interruptionDidBegin() {
    // What plays may have stopped by itself already.
    m_hasInterruptionPaused = m_shownRate != 0 || (m_runner && m_runner->rate() != 0);
    pause();
    updateState();
}

void AudioRunnerCoordinator::interruptionDidEnd(bool shouldResume) {
    if (std::exchange(m_hasInterruptionPaused, false) && shouldResume)
        start();
    updateState();
}

void AudioRunnerCoordinator::selectDevice(const KTAVAudioDevice::Pointer &selected,
    KTAVAudioDevice::Type type, std::function<void(const KTAVAudioDevice::Pointer &)> chosen) {
    if (m_deviceSelector || !controller())
        return;
    m_deviceSelector = make<AudioDeviceSelectorCoordinator>(controller(), selected, type,
        whileAlive(this, [chosen = std::move(chosen)](
                             AudioRunnerCoordinator &self, const std::optional<QVariantList> &values) {
            if (const auto device = values ? objectOf<KTAVAudioDevice>(values->value(0)) : nullptr)
                chosen(device);
            if (const auto selector = std::exchange(self.m_deviceSelector, nullptr))
                selector->stopCoordinator();
        }));
    m_deviceSelector->startCoordinator();
}

// Title and bookmarks

void AudioRunnerCoordinator::setAudioMetadata(
    const AudioFileMetadata &metadata, bool needsFileMetadataUpdate) {
    if (needsFileMetadataUpdate) {
        AudioFileMetadata changes = metadata.metadataByNilingFieldsEqualTo(m_metadata);
        if (m_needsUpdate) {
            const QString uid = m_unsaved.uid;
            changes = m_unsaved.metadataBySettingFields(changes);
            changes.uid = uid;
        } else if (m_metadata.uid.isNull()) {
            // A new file's.
            changes.uid = metadata.uid;
        }
        m_unsaved = changes;
    } else {
        m_unsaved = {};
    }
    m_needsUpdate = needsFileMetadataUpdate;
    m_metadata = metadata;
    if (m_runner)
        m_runner->setBookmarkList(metadata.bookmarkList);
    if (auto *screen = this->screen())
        screen->setAudioMetadata(metadata);
}

Bookmark::Pointer AudioRunnerCoordinator::addBookmarkAtTime(const MediaTime &time) {
    if (!m_runner || !time.isNumeric())
        return nullptr;
    const MediaTime place = std::max(MediaTime::zero(), std::min(time, m_runner->duration()));
    const auto bookmark = Bookmark::bookmarkWithTime(place, {});
    const auto &list = m_metadata.bookmarkList;
    setAudioMetadata(
        m_metadata.metadataByChangingBookmarkList(list ? list->bookmarkListByAddingBookmark(bookmark)
                                                       : BookmarkList::listWithBookmarks({bookmark})),
        true);
    return bookmark;
}

void AudioRunnerCoordinator::renameAudioFile() {
    if (m_rename || !controller())
        return;
    QVariantList suggestions;
    for (const QString &title : UserDefaults::suggestedTitles())
        suggestions << title;
    if (suggestions.isEmpty())
        suggestions << defaultTitleFormat();
    m_rename = make<KTUITextSelectorCoordinator>(controller(), suggestions, QVariant(m_metadata.title),
        whileAlive(this, [](AudioRunnerCoordinator &self, const QVariant &value,
                             const std::optional<QVariantList> &edited) {
            if (edited) {
                QStringList titles;
                for (const QVariant &title : *edited)
                    titles << title.toString();
                UserDefaults::setSuggestedTitles(titles);
            }
            if (const QString title = titleFromFormat(value.toString()); !title.isEmpty())
                self.setAudioMetadata(self.m_metadata.metadataByChangingTitle(title), true);
            if (const auto rename = std::exchange(self.m_rename, nullptr))
                rename->stopCoordinator();
        }));
    m_rename->startCoordinator();
}

void AudioRunnerCoordinator::deleteAudioFile() {
    if (m_save) {
        m_deletesAfterSave = true;
        return;
    }
    closeRunner();
    ++m_opening;
    fileOperationQueue()->async([self = sharedFrom(this), url = m_fileURL] {
        RecorderClosing::waitUntilClosed(url.path());
        Error error;
        FileManager::defaultManager().removeItem(url.path(), &error);
        forgetMissing(error);
        MainLoop::shared().post([self, error] {
            if (error) {
                self->showError(error);
                if (self->isRunning())
                    self->createRunner(MediaTime::zero());
                return;
            }
            self->m_unsaved = {};
            self->m_needsUpdate = false;
            self->m_result = Result::Deleted;
            self->stopCoordinator();
        });
    });
}

std::shared_ptr<PlatformProgress> AudioRunnerCoordinator::updateFileMetadataIfNeeded(
    SaveCompletion completion) {
    if (completion)
        m_saveCompletions.push_back(std::move(completion));
    const bool isSaving = m_save != nullptr;
    if (isSaving && !m_needsUpdate)
        return m_save->progress;
    if (!m_nextProgress)
        m_nextProgress = make<PlatformProgress>(ProgressUnits);
    const auto progress = m_nextProgress;
    if (!isSaving)
        beginSave();
    return progress;
}

void AudioRunnerCoordinator::beginSave() {
    const auto progress = std::exchange(m_nextProgress, nullptr);
    const auto save = std::make_shared<Save>();
    save->progress = progress ? progress : make<PlatformProgress>(ProgressUnits);
    save->url = save->target = m_fileURL;
    if (!std::exchange(m_needsUpdate, false)) {
        save->isWritten = true;
        return saveDidEnd(save);
    }
    m_save = save;
    save->changes = std::exchange(m_unsaved, {});
    save->time = m_runner ? m_runner->currentTime() : MediaTime::zero();
    save->backgroundTask = AppLifecycle::shared()->beginBackgroundTask(u"Saving a title"_s);
    closeRunner();
    fileOperationQueue()->async([self = sharedFrom(this), save] {
        save->target = placeForTitle(*save);
        MainLoop::shared().post([self, save] {
            const auto delegate = self->m_delegate.lock();
            if (delegate && save->target != save->url)
                save->target = delegate->audioRunnerCoordinatorWillChangeFileURL(self.get(), save->target);
            fileOperationQueue()->async([self, save] {
                moveAndWrite(*save);
                MainLoop::shared().post([self, save] { self->saveDidEnd(save); });
            });
        });
    });
}

Url AudioRunnerCoordinator::placeForTitle(const Save &save) {
    if (save.changes.title.isEmpty())
        return save.url;
    const Url folder = save.url.deletingLastPathComponent();
    const QString own = save.url.lastPathComponent();
    const QString name =
        KT_uniqueFileNameWithName(save.changes.title, save.url.pathExtension(), [&](const QString &name) {
            return isSameFileName(name, own) ||
                   !FileManager::defaultManager().fileExists(folder.appendingPathComponent(name).path());
        });
    return isSameFileName(name, own) ? save.url : folder.appendingPathComponent(name);
}

void AudioRunnerCoordinator::moveAndWrite(Save &save) {
    RecorderClosing::waitUntilClosed(save.url.path());
    if (save.target.path() != save.url.path()) {
        FileManager::defaultManager().moveItem(save.url.path(), save.target.path(), &save.error);
        forgetMissing(save.error);
        save.wasRenamed = !save.error;
        if (save.wasRenamed)
            save.url = save.target;
    }
    save.progress->setCompletedUnitCount(RenamingUnits);
    if (save.progress->isCancelled()) {
        save.error = Error::cocoa(CocoaError::UserCancelled);
        return;
    }
    Error error;
    save.isWritten = RecordingFile::recordingFileWithURL(save.url)->writeMetadata(save.changes, &error);
    if (!save.isWritten)
        save.error = error;
}

void AudioRunnerCoordinator::saveDidEnd(const std::shared_ptr<Save> &save) {
    m_save = nullptr;
    m_fileURL = save->url;
    m_wasRenamed |= save->wasRenamed;
    if (save->wasRenamed && m_result == Result::Unchanged)
        m_result = Result::Renamed;
    const bool hasNews = m_needsUpdate;
    if (!save->isWritten) {
        // For the next time; what came meanwhile is newer.
        const QString uid = save->changes.uid;
        m_unsaved = save->changes.metadataBySettingFields(m_unsaved);
        m_unsaved.uid = uid;
        m_needsUpdate = true;
    }
    save->progress->setCompletedUnitCount(ProgressUnits);
    const auto endTask = [&] { AppLifecycle::shared()->endBackgroundTask(save->backgroundTask); };
    if (hasNews) {
        beginSave();
        return endTask();
    }
    if (isRunning() && !m_runner && !m_deletesAfterSave)
        createRunner(save->time);
    const auto completions = std::exchange(m_saveCompletions, {});
    const bool wasRenamed = std::exchange(m_wasRenamed, false);
    for (const auto &completion : completions)
        completion(m_fileURL, wasRenamed, save->error);
    if (completions.empty())
        showError(save->error);
    if (std::exchange(m_deletesAfterSave, false))
        deleteAudioFile();
    endTask();
}
