#include "InHouseLibrary/Accounts/SendRun.h"

#include "InHouseLibrary/Accounts/AccountErrorText.h"
#include "InHouseLibrary/Accounts/AccountRepair.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "InHouseLibrary/Storage/Remote/EvernoteContent.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "Platform/Files/FileCoordinator.h"
#include "Platform/Interface/Accessibility.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Network/PlainAnswer.h"
#include "Platform/Optional/EDAMNoteStore.h"

#include <QElapsedTimer>
#include <QHash>
#include <QUuid>

#include <mutex>

namespace {
KTNSProgress::Pointer newStep(const QString &name, const KTNSProgress::Pointer &parent, quint64 size) {
    const auto step = KTNSProgress::uploadingProgress(name);
    step->setCancelable(true);
    step->setMaxProgress(float(std::max<quint64>(size, 1)));
    parent->addSubprogress(step);
    return step;
}

Error incompleteError() {
    return Error(CocoaErrorDomain, CocoaError::FileWriteUnknown, localizedText(u"Send-Incomplete"_s));
}

Error lockedPasswords() {
    return Error(
        CocoaErrorDomain, CocoaError::FileReadNoPermission, localizedText(u"Send-LockedPasswords"_s));
}

/// Whether a note service may still do what it was asked for.
bool isUnanswered(const Error &error) {
    return error.underlying().is(EDAMErrorDomain, EDAMError::NoAnswer);
}

/// Whether a look at what has just been sent found nothing, or nobody to ask.
bool isGone(const Error &error) {
    return error.isNoSuchFile() || error.domain() == UrlErrorDomain;
}

/// At what a note has.
constexpr int MostLooks = 3;

/// Once so many names were taken, one that can't be is looked for.
constexpr int MostTakenNames = 20;

/// In seconds. Items are made ready ahead of their turn only while that comes so soon that nobody changes
/// them until then.
constexpr double longestAhead = 0.5;

/// In bytes that are still to be sent. Whoever cancels later doesn't learn whether the server has kept the
/// file.
constexpr float leastCancelled = 1 << 20;

/// In seconds. A server that doesn't answer one question by then wouldn't take a file.
constexpr double longestLook = 10;

/// Those that servers have refused last, since the program's start: whoever tries them again and again is
/// shut out. And those that the user doesn't let out without TLS.
class RefusedLogins {
public:
    static RefusedLogins &shared() {
        static auto &logins = *new RefusedLogins;
        return logins;
    }
    void add(const KTACAccount &account, const Error &reason) {
        const std::lock_guard lock(m_mutex);
        m_reasons.insert(account.serviceURL().toString(), reason);
    }
    void remove(const KTACAccount &account) {
        const std::lock_guard lock(m_mutex);
        m_reasons.remove(account.serviceURL().toString());
    }
    /// Empty for all others.
    Error reasonFor(const KTACAccount &account) const {
        const std::lock_guard lock(m_mutex);
        return m_reasons.value(account.serviceURL().toString());
    }

private:
    mutable std::mutex m_mutex;
    /// By addresses with the passwords: another one may be right.
    QHash<QString, Error> m_reasons;
};

/// Whether the server's file is another one, as that of last week's lecture is. Names come again, and all
/// former ones would be fetched each time.
bool isOfFormerItem(const QVariantMap &there, const Url &file, const std::optional<Date> &date) {
    constexpr double mostSecondsBetweenClocks = 24 * 60 * 60;
    const auto written = dateOf(there.value(FileAttribute::modificationDate));
    return date && written && date->secondsSince(*written) > mostSecondsBetweenClocks &&
           there.value(FileAttribute::size).toULongLong() != KT_sizeOfItemAtURL(file);
}

enum class Likeness { Same, Beginning, Other };

/// Reads the server's file, whatever its size: what counts as sent may be deleted here. Nothing when that
/// fails.
std::optional<Likeness> likenessOf(
    KTNSFileManager &store, const Url &url, const Url &file, const std::optional<Date> &date, Error *error) {
    const QVariantMap attributes = store.attributesOfItemAtURL(url);
    if (isOfFormerItem(attributes, file, date))
        return Likeness::Other;
    const auto whole = qint64(KT_sizeOfItemAtURL(file));
    const QVariant size = attributes.value(FileAttribute::size);
    if (size.isValid() && (size.toLongLong() == 0 || size.toLongLong() > whole))
        return size.toLongLong() == 0 && whole > 0 ? Likeness::Beginning : Likeness::Other;
    QString copy;
    const MappedFile there = store.contentsAtURL(url, error, &copy);
    // The name alone, which a lock has made. It has no size, unlike a file that can't be fetched just now.
    if (there.isNull() && !size.isValid() && error && error->isNoSuchFile()) {
        *error = {};
        return Likeness::Beginning;
    }
    const MappedFile here = there.isNull() ? MappedFile() : MappedFile::open(file.path(), error);
    const auto removing = qScopeGuard([&] { FileManager::defaultManager().removeItem(copy); });
    if (there.isNull() || here.isNull())
        return {};
    const bool isAlike = there.size() <= here.size() && here.view().first(there.size()) == there.view();
    return !isAlike ? Likeness::Other : there.size() == here.size() ? Likeness::Same : Likeness::Beginning;
}

/// Where files have identifiers, only the folder's list knows the name's.
Url addressOf(KTNSFileManager &store, const Url &url, Error *error) {
    return store.areFileNamesGloballyUnique() ? store.URLForURLWithDisplayNameAsLastComponent(url, error)
                                              : store.URLForNewItem(url, error);
}

/// Gives a note up when the user has given up all that belongs into it.
class NoteCancelling : public KTNSProgressListeningDelegate {
public:
    NoteCancelling(const QList<KTNSProgress::Pointer> &items, const KTNSProgress::Pointer &note)
        : m_items(items)
        , m_note(note) {}
    static std::shared_ptr<NoteCancelling> start(
        const QList<KTNSProgress::Pointer> &items, const KTNSProgress::Pointer &note) {
        const auto result = std::make_shared<NoteCancelling>(items, note);
        for (const auto &item : items)
            item->addProgressListeningDelegate(result);
        result->progressDidChangeCanceled(note);
        return result;
    }
    void progressDidFinish(const KTNSProgress::Pointer &) override {}
    void progressDidChangeCanceled(const KTNSProgress::Pointer &) override {
        if (std::all_of(m_items.begin(), m_items.end(), [](const auto &item) { return item->isCanceled(); }))
            m_note->cancel();
    }

private:
    const QList<KTNSProgress::Pointer> m_items;
    const KTNSProgress::Pointer m_note;
};
} // namespace

SendRun::SendRun(
    const SendRequest &request, const KTUISendSelectorViewController::Progresses &progresses, bool mayAskUser)
    : m_request(request)
    , m_progresses(progresses)
    , m_account(request.account)
    , m_mayAsk(mayAskUser) {}

void SendRun::run() {
    send();
    const QString name = m_sentNames.value(0);
    const qsizetype sent = m_sentNames.size(), all = m_request.items.size();
    if (sent == 0)
        return;
    KTUISendSelectorViewController::noteArrival();
    MainLoop::shared().post([name, sent, all] {
        Accessibility::announce(all == 1 ? format(localizedText("Send-Sent"), name)
                                         : format(localizedText("Send-SentSeveral"), sent, all));
    });
}

void SendRun::send() {
    const QString destination =
        KTUISendSelectorViewController::sendURLString({.addresses = m_account->identifier()});
    // Most of the time, they wait for the disk.
    const auto queueing = DispatchQueue::concurrent(u"Items to send"_s, 16);
    for (const auto &item : m_request.items)
        queueing->async([&] { item->didQueue(destination, {}); });
    queueing->drain();
    // The passwords may have to be unlocked first.
    if (m_account->isCredentialPending())
        KTACAccountStore::sharedStore()->accounts();
    // What keeps all further items from being sent.
    Error obstacle;
    // What waits for a server is tried now and then: nobody need be asked for it, nor copies be made in vain.
    const auto isResumed = [](const auto &item) { return item->isResumed(); };
    if (m_account->isCredentialPending())
        obstacle = lockedPasswords();
    else if (std::ranges::all_of(m_request.items, isResumed))
        obstacle = reasonToWait();
    if (!obstacle)
        findFolder(nullptr);
    if (isNote(m_request)) {
        if (!obstacle)
            return makeNote();
        m_progresses.last()->setProgressFailedWithError(obstacle);
    }
    const auto preparing = DispatchQueue::serial(u"Before sending"_s),
               ending = DispatchQueue::serial(u"After sending"_s);
    std::vector<std::function<void()>> failures;
    std::shared_ptr<Turn> next;
    bool isQuick = false;
    for (qsizetype i = 0; i < m_request.items.size(); ++i) {
        const auto turn = next ? std::exchange(next, nullptr) : newTurn(i);
        turn->hasCome.signal();
        preparing->drain();
        Error &error = turn->error;
        if (obstacle || !turn->isReady || m_progresses[i]->isCanceled()) {
            turn->contents = {};
            error = obstacle;
            if (!obstacle)
                turn->contents = contentsOf(i, &error);
        }
        const bool isLast = i + 1 == m_request.items.size();
        // What an earlier run has sent of an item may be told from its first contents only.
        if (isQuick && !isLast && !m_request.items[i + 1]->isResumed()) {
            next = newTurn(i + 1);
            preparing->async([this, i, next] { prepare(i + 1, *next); });
        }
        QElapsedTimer sending;
        sending.start();
        const bool hasArrived = sendItem(i, *turn);
        isQuick = hasArrived && !sending.hasExpired(qint64(longestAhead * 1000));
        if (!hasArrived && !obstacle && isInTheWayOfAll(error, isLast))
            obstacle = error;
        if (!hasArrived && m_progresses[i]->isCanceled())
            error = Error::cocoa(CocoaError::UserCancelled);
        if (!obstacle) {
            // The next item goes while this one is told.
            ending->drain();
            ending->async([this, i, turn, hasArrived] { end(i, turn->waiting, hasArrived, turn->error); });
            continue;
        }
        m_request.items[i]->didSend(false, error);
        // Who tells the user asks the item first.
        failures.push_back([waiting = turn->waiting, error, item = m_request.items[i]] {
            waiting->setProgressFailedWithError(error);
        });
    }
    ending->drain();
    // At once, so that the user is told of all together.
    MainLoop::shared().post([failures = std::move(failures)] {
        for (const auto &fail : failures)
            fail();
    });
}

std::shared_ptr<SendRun::Turn> SendRun::newTurn(qsizetype index) const {
    const auto turn = std::make_shared<Turn>();
    turn->waiting = m_progresses[index]->addSyncSubprogress();
    return turn;
}

void SendRun::prepare(qsizetype index, Turn &turn) {
    turn.contents = contentsOf(index, &turn.error);
    // Copies of large memos may fill the disk, and a memo whose file is held can't be saved.
    turn.isReady = turn.hasCome.wait(longestAhead);
    if (!turn.isReady)
        turn.contents = {};
}

bool SendRun::isInTheWayOfAll(const Error &error, bool isLast) const {
    if (isWrongAccountLogin(error)) {
        RefusedLogins::shared().add(*m_account, error);
        return true;
    }
    // It may only have hung up on a large file.
    return !isLast && isAccountServerAway(error) && reasonOfSilence();
}

Error SendRun::reasonToWait() {
    const Error refused = RefusedLogins::shared().reasonFor(*m_account);
    if (isWrongAccountLogin(refused))
        return refused;
    const Error silence = reasonOfSilence();
    // Only the user can say that it may go without TLS, and is asked once. A server that has spoken it will
    // do so again.
    if (refused || !m_account->isSecureConnectionAssumed() || !isPlainAnswerToTls(silence))
        return silence;
    // An item's progress would end with the question.
    if (mayTryAgain(silence, KTNSProgress::progress()))
        return {};
    RefusedLogins::shared().add(*m_account, silence);
    return silence;
}

Error SendRun::reasonOfSilence() const {
    const auto type = m_account->accountType();
    const auto store = type ? type->fileManagerForAccount(m_account) : nullptr;
    if (!store)
        return {};
    const auto look = KTNSProgress::progress();
    const Timer limit = MainLoop::shared().after(longestLook, [look] { look->cancel(); });
    Error error;
    if (!store->fileExistsAtURL(m_account->serviceURL(), &error, look) && !error)
        error = accountFolderError(m_account, Error::cocoa(CocoaError::FileNoSuchFile));
    return look->isCanceled() ? Error::url(UrlError::TimedOut) : isAccountServerAway(error) ? error : Error();
}

bool SendRun::findFolder(Error *error) {
    return KTACAccountStore::sharedStore()->findFolder(m_account, error);
}

void SendRun::end(qsizetype index, const Progress &waiting, bool hasArrived, const Error &error) {
    m_request.items[index]->didSend(hasArrived, error);
    if (hasArrived)
        m_sentNames << m_request.items[index]->name();
    if (hasArrived)
        waiting->setProgressFinishedWithError();
    else
        waiting->setProgressFailedWithError(error);
}

bool SendRun::isNote(const SendRequest &request) {
    const auto type = request.account->accountType();
    return !request.body.isNull() && type && type->identifier() == KTACAccountTypeIdentifierEvernote;
}

void SendRun::makeNote() {
    QList<Progress> waiting;
    QList<SendItem::Contents> all;
    QList<Error> errors;
    // A plain text would spoil the markup beside it.
    SentNote note = {.text = noteBodyFromText(m_request.body)};
    for (qsizetype i = 0; i < m_request.items.size(); ++i) {
        waiting << m_progresses[i]->addSyncSubprogress();
        errors << Error();
        all << contentsOf(i, &errors[i]);
        if (all[i].files.isEmpty())
            continue;
        note.contents << all[i];
        note.text += m_request.items[i]->descriptionAsHTML();
    }
    // What keeps all further files from being sent.
    Error error;
    m_note = folderOf(note, &error);
    if (m_note)
        error = {};
    note = {};
    const bool isThere = m_note.pathComponents().size() > 2;
    QList<std::optional<QList<Url>>> arrived;
    for (qsizetype i = 0; i < waiting.size(); ++i) {
        if (!errors[i])
            errors[i] = error;
        const bool hasArrived = !errors[i] && sendContents(i, all[i], &errors[i]);
        // Done late, that change would take the later files out again.
        if (!hasArrived && isUnanswered(errors[i]))
            error = errors[i];
        arrived << (hasArrived ? std::optional(m_arrived) : std::nullopt);
        m_arrived.clear();
        all[i] = {};
    }
    if (const auto refused = std::ranges::find_if(errors, isWrongAccountLogin); refused != errors.end())
        RefusedLogins::shared().add(*m_account, *refused);
    const bool isEmpty =
        std::none_of(arrived.begin(), arrived.end(), [](const auto &one) { return bool(one); });
    // Whoever changes a note sends the list of all its files, and may not have known the last ones.
    Error unseen;
    const auto present = isEmpty ? std::nullopt : filesInNote(&unseen);
    const auto isKept = [&](const Url &file) {
        return !unseen && (!present || present->contains(file.lastPathComponent()));
    };
    const auto areKept = [&](const auto &files) { return files && std::ranges::all_of(*files, isKept); };
    for (qsizetype i = 0; i < waiting.size(); ++i)
        end(i, waiting[i], areKept(arrived[i]),
            !arrived[i] ? errors[i]
            : unseen    ? unseen
                        : incompleteError());
    if (isThere && isEmpty)
        removeEmptyNote();
}

std::optional<QStringList> SendRun::filesInNote(Error *error) const {
    const auto store = m_account->accountType()->fileManagerForAccount(m_account);
    Error problem;
    std::optional<QStringList> files;
    for (int attempt = 0; store && !files && attempt < MostLooks; ++attempt)
        files = store->contentsOfDirectoryAtURL(noteURL(), &problem);
    if (!files && problem && !problem.is(KTNSFileManagerErrorDomain, KTNSFileManagerNotImplemented))
        fail(error, problem);
    return files;
}

void SendRun::removeEmptyNote() const {
    const auto store = m_account->accountType()->fileManagerForAccount(m_account);
    if (store && hasNotesOfItsOwn(m_account))
        store->removeItemAtURL(noteURL());
}

Url SendRun::folderOf(const SentNote &note, Error *error) {
    const Progress &whole = m_progresses.last();
    // Keeps it from ending before the user has signed in anew.
    const Progress waiting = whole->addSyncSubprogress();
    const auto cancelling = NoteCancelling::start(m_progresses.first(m_request.items.size()), whole);
    Url folder;
    for (bool isOver = false; !isOver;) {
        const Progress step = newStep(whole->name(), whole, 1);
        const auto store = m_account->accountType()->fileManagerForAccount(m_account);
        *error = Error::cocoa(CocoaError::FeatureUnsupported);
        if (store && findFolder(error))
            folder = folderOfNote(*store, m_account, note, step, error);
        else
            step->setProgressFailedWithError(*error);
        isOver = folder || !mayTryAgain(*error, whole);
        if (!isOver)
            whole->ignoreFailedSubprogress(step);
    }
    waiting->setProgressFinishedWithError(folder ? Error() : *error);
    return folder;
}

bool SendRun::mayTryAgain(const Error &error, const Progress &progress) {
    if (!isAccountToBeChecked(error) || progress->isCanceled())
        return false;
    if (error.isNoSuchFile() && makeFolder())
        return true;
    if (!m_mayAsk)
        return false;
    const auto repaired = repairAccount(m_account, error, progress);
    // The other items would ask the same.
    m_mayAsk = bool(repaired);
    if (repaired)
        m_account = repaired;
    return m_mayAsk;
}

bool SendRun::makeFolder() {
    if (!m_account->isFolderUnchecked())
        return false;
    // Its user may have changed it since the run began.
    const auto accounts = KTACAccountStore::sharedStore();
    const auto present = accounts->accountWithIdentifier(m_account->identifier());
    const auto checked = (present ? present : m_account)->copy();
    if (!checked->validateAccount(std::make_shared<KTNSProgress>()))
        return false;
    m_account = checked;
    accounts->updateAccount(checked);
    return true;
}

void SendRun::noteFolder() {
    if (!m_account->isFolderUnchecked())
        return;
    m_account->setFolderChecked();
    const auto accounts = KTACAccountStore::sharedStore();
    if (accounts->accountWithIdentifier(m_account->identifier()) == m_account)
        accounts->updateAccount(m_account);
}

SendItem::Contents SendRun::contentsOf(qsizetype index, Error *error) {
    if (!m_progresses[index]->isCanceled())
        return m_request.items[index]->contents(m_progresses[index], error);
    fail(error, Error::cocoa(CocoaError::UserCancelled));
    return {};
}

Url SendRun::noteURL() const {
    const Url account = m_account->serviceURL();
    return KT_URLSettingUser(m_note, account.user(), account.password());
}

Url SendRun::urlFor(const QString &name) const {
    return (m_note ? noteURL() : m_account->serviceURL()).appendingPathComponent(name);
}

bool SendRun::sendItem(qsizetype index, Turn &turn) {
    SendItem &item = *m_request.items[index];
    const Progress &progress = m_progresses[index];
    const SendNames names = m_names;
    while (!turn.contents.files.isEmpty()) {
        auto cancelling = item.observe(SendItem::outdatedKey, [&](const Change &) {
            for (const Progress &step : progress->subprogresses())
                if (step->maxProgress() - step->currentProgress() > leastCancelled)
                    step->cancel();
        });
        const bool hasArrived = sendContents(index, turn.contents, &turn.error);
        cancelling.end();
        if (!item.isOutdated())
            return hasArrived;
        removeArrived();
        m_names = names;
        // The user has cancelled nothing.
        for (const Progress &step : progress->recursiveSubprogresses()) {
            progress->ignoreFailedSubprogress(step);
            step->setCanceled(false);
        }
        // Who changes the item may be waiting for its file.
        turn.contents = {};
        turn.error = {};
        turn.contents = contentsOf(index, &turn.error);
    }
    return false;
}

void SendRun::removeArrived() {
    const auto type = m_account->accountType();
    const auto store = type ? type->fileManagerForAccount(m_account) : nullptr;
    for (const Url &sent : std::exchange(m_arrived, {}))
        if (store)
            store->removeItemAtURL(sent);
}

bool SendRun::sendContents(qsizetype index, SendItem::Contents contents, Error *error) {
    SendItem &item = *m_request.items[index];
    const Progress &progress = m_progresses[index];
    m_arrived.clear();
    if (!contents.earlierName.isEmpty() && !removeEarlier(contents, error))
        return false;
    for (;; ++m_takenNames) {
        if (progress->isCanceled())
            return fail(error, Error::cocoa(CocoaError::UserCancelled));
        if (m_takenNames >= MostTakenNames && hasAnyName())
            return fail(error,
                Error(UrlErrorDomain, UrlError::CannotParseResponse, localizedText(u"Account-NoWebDav"_s)));
        QString itemName;
        QList<bool> areThere;
        const QStringList names = m_names.take(contents, &itemName);
        const auto isFree = item.isResumed() ? lookFor(names, contents, &areThere, error) : true;
        if (!isFree)
            return false;
        if (!*isFree)
            continue;
        if (!contents.newName.isEmpty() && !areThere.contains(true)) {
            contents.name = std::exchange(contents.newName, {});
            continue;
        }
        item.willSend(itemName);
        QList<Step> steps;
        for (qsizetype i = 0; i < names.size(); ++i) {
            const SendItem::File &file = contents.files[i];
            steps << Step{file.url, names[i], contents.date, bool(contents.keeper), areThere.value(i),
                file.isSpare, newStep(names[i], progress, KT_sizeOfItemAtURL(file.url)), progress};
        }
        bool haveArrived = true;
        auto presence = Presence::Unknown;
        for (const Step &step : std::as_const(steps)) {
            // Parts of an item would only be in the way when it is sent again.
            haveArrived = haveArrived && (m_note || !item.isOutdated());
            if (haveArrived)
                haveArrived = sendFile(step, item, &presence, error);
            else
                step.progress->setProgressFailedWithError(*error);
        }
        if (haveArrived || presence != Presence::Other)
            return haveArrived;
        // Something else has a name of theirs: all take the next one.
        removeArrived();
        for (const Step &step : std::as_const(steps))
            progress->ignoreFailedSubprogress(step.progress);
        *error = {};
    }
}

bool SendRun::hasAnyName() {
    const auto type = m_account->accountType();
    const auto store = type ? type->fileManagerForAccount(m_account) : nullptr;
    const QString unknown = QUuid::createUuid().toString(QUuid::WithoutBraces);
    const Url url = store ? addressOf(*store, urlFor(unknown), nullptr) : Url();
    const bool hasIt = url && store->fileExistsAtURL(url);
    if (!hasIt)
        m_takenNames = 0;
    return hasIt;
}

bool SendRun::removeEarlier(const SendItem::Contents &contents, Error *error) const {
    SendItem::Contents earlier{contents.earlierName, contents.files};
    const QStringList names = SendNames().take(earlier);
    // None of them is to stay there.
    for (SendItem::File &file : earlier.files)
        file.url = {};
    QList<bool> areThere;
    return lookFor(names, earlier, &areThere, error).has_value();
}

std::optional<bool> SendRun::lookFor(
    const QStringList &names, const SendItem::Contents &contents, QList<bool> *areThere, Error *error) const {
    areThere->clear();
    const auto type = m_account->accountType();
    const auto store = type ? type->fileManagerForAccount(m_account) : nullptr;
    for (qsizetype i = 0; store && !m_account->isFolderUnknown() && i < names.size(); ++i) {
        Error problem;
        const Url url = addressOf(*store, urlFor(names[i]), &problem);
        if (problem.isNoSuchFile())
            problem = {};
        const bool exists = url && store->fileExistsAtURL(url, &problem);
        const auto likenessTo = [&](const Url &file) {
            return exists && file ? likenessOf(*store, url, file, contents.date, &problem) : Likeness::Other;
        };
        const auto likeness = likenessTo(contents.files[i].url);
        const auto earlier = likeness == Likeness::Other ? likenessTo(contents.files[i].earlier) : likeness;
        // Another name would make it a second copy of what may have arrived.
        if (!likeness || !earlier || (problem && !exists)) {
            fail(error, problem ? problem : incompleteError());
            return {};
        }
        const bool isOurs = earlier != Likeness::Other, isThere = likeness == Likeness::Same;
        // A name that a lock has made stays as long as the lock.
        const auto hasGone = [&] { return problem.isNoSuchFile() && !store->fileExistsAtURL(url); };
        // All that a broken upload has left comes again with the whole file.
        if (exists && !isThere && !(isOurs && (store->removeItemAtURL(url, &problem) || hasGone())))
            return false;
        *areThere << isThere;
    }
    return true;
}

bool SendRun::sendFile(Step step, const SendItem &item, Presence *presence, Error *error) {
    if (step.isThere) {
        step.progress->setProgressFinishedWithError();
        return true;
    }
    KTAKAnalyticsHelper::logEvent(u"Share/File sent"_s, u"Destination"_s,
        m_account->accountType() ? m_account->accountType()->identifier() : u""_s);
    while (!sendOnce(step, error)) {
        const bool isRefusedName = !m_note && error->is(CocoaErrorDomain, CocoaError::FileWriteFileExists);
        *presence = isRefusedName ? presenceOf(step, item) : Presence::Unknown;
        const bool isNeedless = step.isSpare && error->is(CocoaErrorDomain, CocoaError::FeatureUnsupported);
        if (!step.progress->isStopped())
            step.progress->setProgressFailedWithError(*error);
        if (*presence != Presence::Unknown || isNeedless) {
            step.itemProgress->ignoreFailedSubprogress(step.progress);
            if (*presence != Presence::Other)
                *error = {};
            return *presence != Presence::Other;
        }
        if (!mayTryAgain(*error, step.itemProgress))
            return false;
        step.itemProgress->ignoreFailedSubprogress(step.progress);
        step.progress = newStep(step.name, step.itemProgress, KT_sizeOfItemAtURL(step.file));
    }
    return true;
}

SendRun::Presence SendRun::presenceOf(const Step &step, const SendItem &item) const {
    const auto type = m_account->accountType();
    const auto store = type ? type->fileManagerForAccount(m_account) : nullptr;
    const Url url = store ? addressOf(*store, urlFor(step.name), nullptr) : Url();
    if (!url)
        return Presence::Unknown;
    if (isOfFormerItem(store->attributesOfItemAtURL(url), step.file, step.date))
        return Presence::Other;
    // Cancelled with the item.
    const Progress look = step.itemProgress->addSyncSubprogress();
    QString copy;
    const MappedFile there = store->contentsAtURL(url, nullptr, &copy, look);
    step.itemProgress->ignoreFailedSubprogress(look);
    const MappedFile here = there.isNull() ? MappedFile() : MappedFile::open(step.file.path());
    const auto removing = qScopeGuard([&] { FileManager::defaultManager().removeItem(copy); });
    if (there.isNull()) {
        // Such as a memo that is being recorded there at the same time.
        const quint64 size = store->attributesOfItemAtURL(url).value(FileAttribute::size).toULongLong();
        return size > 0 && size != KT_sizeOfItemAtURL(step.file) ? Presence::Other : Presence::Unknown;
    }
    if (here.isNull())
        return Presence::Unknown;
    const bool isSame =
        here.view() == there.view() || item.isAsGood(step.file, Url::fromFilePath(copy, false));
    return isSame ? Presence::Same : Presence::Other;
}

bool SendRun::sendOnce(const Step &step, Error *error) {
    const auto type = m_account->accountType();
    const auto store = type ? type->fileManagerForAccount(m_account) : nullptr;
    if (!store)
        return fail(error,
            Error(CocoaErrorDomain, CocoaError::FeatureUnsupported, localizedText(u"Send-AccountGone"_s)));
    if (m_account->isCredentialPending())
        return fail(error, lockedPasswords());
    if (!findFolder(error))
        return false;
    if (step.isKept)
        return sendFrom(step.file, step, *store, error);
    bool hasArrived = false;
    const auto send = [&](const Url &place) { hasArrived = sendFrom(place, step, *store, error); };
    return FileCoordinator().read(step.file, 0, send, error) && hasArrived;
}

bool SendRun::sendFrom(const Url &place, const Step &step, KTNSFileManager &store, Error *error) {
    const Url url = urlFor(step.name);
    const quint64 size = KT_sizeOfItemAtURL(place);
    const Url sent = store.urlForCreatingFileAtURL(url, place, {}, error, step.progress);
    if (!sent)
        return fail(error, accountFolderError(m_account, *error));
    // A server may take a file and lack the room for it. Most stores have looked.
    Error unseen;
    QVariant arrived = KT_fileAttributes(sent).value(FileAttribute::size);
    if (!arrived.isValid())
        arrived = store.attributesOfItemAtURL(sent, &unseen).value(FileAttribute::size);
    // Some tell nothing of what they have, but then they say so.
    if (arrived.isValid() ? arrived.toULongLong() == size : !isGone(unseen)) {
        m_arrived << sent;
        RefusedLogins::shared().remove(*m_account);
        noteFolder();
        return true;
    }
    if (arrived.isValid())
        store.removeItemAtURL(sent);
    return fail(error, unseen && !unseen.isNoSuchFile() ? unseen : incompleteError());
}
