#include "Sonvera/Sending/SentMemo.h"

#include "InHouseLibrary/Accounts/AccountErrorText.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/PortableName.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "Platform/Files/FileWrites.h"
#include "Platform/Formats/DatePattern.h"
#include "Platform/Formats/NumberText.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NamesAtWork.h"
#include "Sonvera/Sending/FinishedMemo.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/CopiesForOthers.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/MemoResources.h"
#include "SonveraShared/Model/SentState.h"

#include <QRegularExpression>

namespace {
/// Memos and their destinations.
NamesAtWork &onTheirWay() {
    static auto &names = *new NamesAtWork;
    return names;
}

QString nameOf(const PendingSends::Entry &entry) {
    return entry.memo + u'\n' + entry.destination;
}

/// It can be sent later.
bool mayPass(const Error &error) {
    return isAccountServerAway(error) || isBusyAccountServer(error) ||
           // Until the user corrects the account. Nobody else tries that login meanwhile.
           isWrongAccountLogin(error) ||
           // The passwords are locked.
           error.is(CocoaErrorDomain, CocoaError::FileReadNoPermission);
}

/// What tells a file from others of its title, as in "Talk 2", if anything does. Nothing when its name is
/// that of another title.
std::optional<QString> numberIn(const QString &name, const QString &title) {
    static const QRegularExpression number(u"^( [0-9]+)?$"_s);
    const QString own = portableFileName(title);
    const bool isOfTitle = name.startsWith(own) && number.match(name.mid(own.size())).hasMatch();
    return isOfTitle ? std::optional(name.mid(own.size())) : std::nullopt;
}

/// Files that go when they have been sent.
class TemporaryFiles {
public:
    ~TemporaryFiles() {
        for (const Url &file : {copy, earlier})
            if (file)
                FileManager::defaultManager().removeItem(file.path());
        for (const Url &file : extras)
            KT_removeTemporaryFileURL(file);
    }
    Url copy;
    /// The copy that an earlier run has sent.
    Url earlier;
    QList<Url> extras;
    /// Where there is no room for a copy, the memo's own file is sent, which nobody writes meanwhile.
    MemoFileLock::Hold hold;
};

/// Saves change a file in place, and an upload may take hours: what is sent is a copy.
Url fileToSend(const Recording::Pointer &recording, TemporaryFiles &files, Error *error) {
    auto hold = recording->fileLock()->take(error);
    if (!hold)
        return {};
    recording->followRename();
    FileManager &manager = FileManager::defaultManager();
    Url file;
    const auto copy = [&](const Url &place) {
        files.copy = KTNSURLSessionRestorationManager::temporaryURLForItemAtURL(place);
        Error problem;
        if (manager.copyItem(place.path(), files.copy.path(), &problem)) {
            const UnsyncedWrites writes;
            recording->noteOriginIn(files.copy);
            // Whoever gets it hasn't sent it.
            if (recording->downloaded())
                RecordingFile::recordingFileWithURL(files.copy)
                    ->saveMetadata({{Recording::downloadedKey, false}});
            // With the memo's date it would pass for one that an earlier run has left.
            manager.setAttributes(
                {{FileAttribute::modificationDate, QVariant::fromValue(Date::now())}}, files.copy.path());
            file = files.copy;
        } else if (problem.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace)) {
            files.hold = std::move(hold);
            file = place;
        } else {
            fail(error, problem);
        }
    };
    FileCoordinator(recording->filePresenter()).read(recording->currentURL(), 0, copy, error);
    return file;
}
} // namespace

void SentMemo::init(const RecordingAudioManager::Pointer &coordinator, const Recording::Pointer &recording,
    const PendingSends::Entry &resumed, bool isLastAttempt) {
    m_coordinator = coordinator;
    m_recording = recording;
    m_pending = resumed;
    m_isResumed = m_isSentByItself = !resumed.memo.isEmpty();
    m_isLastAttempt = isLastAttempt;
    m_sentState = resumed.state;
    // Its user may first want to name what the program's end has left.
    if (!isLastAttempt)
        m_since = MainLoop::shared().uptime();
    if (m_isResumed)
        setOnItsWay();
}

bool SentMemo::isOnItsWay(const PendingSends::Entry &entry) {
    return onTheirWay().contains(nameOf(entry));
}

void SentMemo::setOnItsWay() {
    m_numberOfWay = onTheirWay().begin(nameOf(m_pending));
    m_way = std::shared_ptr<const void>(
        nullptr, [name = nameOf(m_pending)](const void *) { onTheirWay().end(name); });
}

bool SentMemo::isFollowed() const {
    return m_isSentByItself && onTheirWay().contains(nameOf(m_pending), m_numberOfWay);
}

SendItem::Contents SentMemo::contents(const KTNSProgress::Pointer &progress, Error *error) {
    const auto isFollowed = [self = sharedFrom(this)] { return self->isFollowed(); };
    if (!waitForFinishedMemo(
            {m_coordinator, m_recording, m_isSentByItself, m_since, isFollowed}, progress, error))
        return {};
    // Its last take may just be closing its file.
    TakeNotes::finishEarlier(m_recording);
    followMemo();
    m_sentState = stateOfOwnNotes(*m_recording, error);
    if (m_sentState.isEmpty())
        return {};
    m_sentState += stateOfNames(*m_recording);
    const auto files = std::make_shared<TemporaryFiles>();
    const QString title = m_recording->title();
    m_missing = {};
    if (!m_recording->commitSynchronously(true))
        m_missing = Error::cocoa(CocoaError::FileWriteUnknown);
    files->extras = temporaryResourcesOf(*m_recording, &m_missing);
    for (const Url &extra : std::as_const(files->extras))
        noteMemoOfCopy(extra, m_recording->uid());
    const Url file = fileToSend(m_recording, *files, error);
    if (!file)
        return {};
    m_sentState += Recording::stateOfSound(file);
    // The server may have another memo of that title.
    const QString ownFile = m_recording->currentURL().deletingPathExtension().lastPathComponent();
    Contents contents{title + numberIn(ownFile, title).value_or(QString()), {{file}}, files};
    if (m_pending.name.isEmpty())
        contents.date = m_recording->date();
    if (!m_pending.isInArchive) {
        contents.files[0].earlier = files->earlier = PendingSends::copyOf(m_pending);
        m_pending.copyName = file.lastPathComponent();
        if (!m_pending.name.isEmpty() && !numberIn(m_pending.name, title))
            contents.newName = contents.name;
        if (!m_pending.name.isEmpty())
            contents.name = m_pending.name;
    }
    const QString ownName = portableFileName(title);
    const bool areSpare = !files->extras.isEmpty() && holdsNotesOf(file, *m_recording);
    for (const Url &extra : std::as_const(files->extras)) {
        const QString name = extra.deletingPathExtension().lastPathComponent();
        contents.files << File{
            extra, name.startsWith(ownName) ? name.mid(ownName.size()) : QString(), {}, areSpare};
    }
    return contents;
}

void SentMemo::followMemo() {
    *m_mayHaveNewSound = m_isOutdated = false;
    m_changes.clear();
    m_changes.push_back(m_recording->observe(Recording::sourceFileDescriptionsKey,
        [mayHaveNewSound = m_mayHaveNewSound](const Change &) { *mayHaveNewSound = true; }));
    const auto look = whileAlive(this, [](SentMemo &self) {
        // Whoever records more into it has that sent when it's done.
        const bool isOutdated = self.m_recording->isDeleted() || self.m_recording->isBeingEdited();
        if (isOutdated && !self.m_isOutdated.exchange(true))
            const ChangeScope scope(&self, outdatedKey);
    });
    for (const QString &key : {Recording::deletedKey, Recording::totalProgressKey})
        m_changes.push_back(m_recording->observe(key, [look](const Change &) { look(); }));
    look();
}

QString SentMemo::descriptionAsHTML() {
    const QString lineBreak = u"<br/>"_s;
    // Who reads it, and when, is unknown: "Today" would say nothing.
    const auto pattern = DatePattern::styled(DatePattern::Style::Medium, DatePattern::Style::Short);
    QString details = NumberText::playingTime(m_recording->duration());
    if (const auto date = m_recording->date())
        details.prepend(pattern.text(*date) + u" · "_s);
    QStringList lines{u"<b>"_s + m_recording->title().toHtmlEscaped() + u"</b>"_s, details.toHtmlEscaped()};
    for (const auto &bookmark : m_recording->bookmarks()->bookmarks())
        lines << bookmark->HTMLDescriptionIncludingMilliseconds(false).toHtmlEscaped();
    const QString text = m_recording->transcription().formattedString();
    if (!text.isEmpty())
        lines << QString() << text.toHtmlEscaped().replace(u'\n', lineBreak);
    return lines.join(lineBreak);
}

void SentMemo::didQueue(const QString &destination, const QString &archive) {
    const PendingSends::Entry former = m_pending;
    // An earlier run's encrypted password is written otherwise.
    if (!m_isResumed)
        m_pending.destination = destination;
    m_pending.memo = m_recording->uid();
    if (!m_way)
        setOnItsWay();
    m_pending.isInArchive = !archive.isEmpty();
    if (m_pending.isInArchive)
        m_pending.copyName = archive;
    // Thousands may have waited on record for a network.
    if (m_isResumed && m_pending == former)
        return;
    // Later ones only say how far it is.
    if (Error error; !note(&error))
        UserAlert::ofFailure(format(localizedText(u"Send-NotNoted"_s), m_recording->title()), error)
            .present();
}

void SentMemo::willSend(const QString &name) {
    m_pending.name = name;
    m_pending.state = m_sentState;
    note();
}

bool SentMemo::note(Error *error) const {
    return m_pending.destination.isEmpty() || isFollowed() || PendingSends::write(m_pending, error);
}

void SentMemo::mark(const std::shared_ptr<const void> &way) {
    // Its file is another one with the mark, which the next start wouldn't find on the server.
    m_pending.hasArrived = true;
    note();
    m_recording->setSent(m_sentState);
    if (m_recording->isReminderActive())
        m_recording->setReminderActive(false);
    m_recording->commit();
    MemoWork::fileOperationQueue()->async([recording = m_recording, pending = m_pending, way] {
        if (!recording->database() || recording->commitRow())
            PendingSends::remove(pending);
    });
}

bool SentMemo::isUnchanged() const {
    return hasAllThatIsSent() && hasNamesOf(*m_recording, m_sentState);
}

bool SentMemo::hasAllThatIsSent() const {
    return !m_recording->isDeleted() && !m_recording->containsSourceFileDescriptions() &&
           hasNotesOf(*m_recording, m_sentState) &&
           (!*m_mayHaveNewSound || hasSoundOf(m_recording->currentURL(), m_sentState));
}

bool SentMemo::isAsGood(const Url &file, const Url &other) const {
    // The sent mark changes a memo's file.
    return areAlikeToListeners(file, other);
}

void SentMemo::didArrive() {
    // The next start wouldn't know that some of it is missing there.
    if (m_missing)
        return PendingSends::remove(m_pending);
    m_pending.hasArrived = true;
    note();
}

void SentMemo::didSend(bool hasArrived, const Error &error) {
    m_changes.clear();
    const auto way = std::exchange(m_way, nullptr);
    if (isFollowed()) {
        m_retry = Retry::Untold;
        return;
    }
    if (hasArrived && !m_missing && hasAllThatIsSent())
        return mark(way);
    // Copies for a mail or another program never arrive, and have no error.
    if (m_missing && (hasArrived || !error))
        UserAlert::ofFailure(format(localizedText(u"Send-NotWhole"_s), m_recording->title()), m_missing)
            .present();
    // What the program's end cuts off, the next start goes on with.
    const bool isCutOff = AppLifecycle::shared()->state() >= AppLifecycle::State::Background;
    if (hasArrived || !(isCutOff || mayPass(error)) || !PendingSends::contains(m_pending))
        return PendingSends::remove(m_pending);
    // Where the server refuses even to be looked at, willSend() hasn't noted it, and nobody would remove it.
    if (PendingSends::keepCopy(m_pending.copyName))
        note();
    // Each attempt sends the whole memo before it's refused.
    constexpr double secondsUntilServerIsAskedAgain = 1800;
    if (isBusyAccountServer(error) || error.is(UrlErrorDomain, UrlError::CannotParseResponse))
        MainLoop::shared().after(secondsUntilServerIsAskedAgain, [way] {}).release();
    const bool isYetTried = m_isResumed && !m_isLastAttempt && isAccountServerAway(error);
    const QString reason = accountErrorText(error);
    if (isCutOff || isYetTried || m_pending.toldReason == reason) {
        m_retry = Retry::Untold;
        return;
    }
    m_retry = m_isSentByItself ? Retry::ToldOnce : Retry::Told;
    m_pending.toldReason = reason;
    note();
}
