/*
 * Packs the items of a request into one password-protected zip archive and then sends that archive
 * as if it were a single item. sendArchive() sets up the progresses, packs on the send queue,
 * returns to the main loop and passes a changed request to Selector::send(). ArchiveItem stands
 * between the sender and the original items: it hands out the archive as its contents and passes
 * the sender's messages on to each item. It also owns the archive file, which is deleted with it.
 * An archive from an earlier run is taken over as it is, and packed anew only if its items have
 * changed since.
 */
#include "InHouseLibrary/Accounts/SendArchive.h"

#include "InHouseLibrary/Accounts/SendNames.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Interface/Alerts/FailureGroups.h"
#include "InHouseLibrary/Interface/Controllers/KTUIProgressViewController.h"
#include "InHouseLibrary/Storage/Archives/KTNSFileManagerZip.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "Platform/Files/FileCoordinator.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"

namespace {
using Selector = KTUISendSelectorViewController;
const QString extension = u"zip"_s;

/// Of many, the first ones.
QString namesOf(const QList<SendItem::Pointer> &items) {
    // All names get the same empty error, so that grouping by reason leaves one group, whose name
    // then stands for all of them. The empty list is handled apart, as first() needs an element.
    QList<NamedFailure> all;
    for (const auto &item : items)
        all << NamedFailure{item->name(), {}};
    return all.isEmpty() ? QString() : groupedByReason(all).first().name;
}

/// The archive, as the one thing that is sent. Its file goes with it.
class ArchiveItem : public SendItem {
public:
    void init(const SendRequest &request) {
        m_items = request.items;
        m_destination = request.destination;
        // Anything but AES256 falls back to the traditional encryption, so the archive never goes
        // without one.
        m_encryption = request.destination.encryptionType == SendEncryptionAES256
                           ? KTNSFileManagerZipEncryptionTypeAES256
                           : KTNSFileManagerZipEncryptionTypeTraditional;
        m_name = request.archiveName;
        m_isPacked = bool(request.packedArchive);
        // The name is settled before newArchive() is called below, which builds the file's name
        // from it. It is the request's name, else that of the first item, else "Archive".
        if (m_name.isEmpty() && !m_items.isEmpty())
            m_name = m_items.first()->name();
        if (m_name.isEmpty())
            m_name = u"Archive"_s;
        // What a crash leaves there goes once the transfers that it has cut off have ended.
        m_archive = m_isPacked ? request.packedArchive : newArchive();
        m_account = request.account;
    }
    // The file lives as long as the last pointer to this item, so whoever still needs the archive
    // must hold the item.
    ~ArchiveItem() override {
        // Who sends it again has kept a copy.
        for (const Url &archive : {m_archive, m_earlier})
            if (archive)
                FileManager::defaultManager().removeItem(archive.path());
    }

    QString name() const override {
        // A mail's subject is that of the first.
        return m_account ? namesOf(m_items) : m_name;
    }
    double sizeInBytes() const override { return double(KT_sizeOfItemAtURL(m_archive)); }
    Contents contents(const KTNSProgress::Pointer &progress, Error *error) override {
        // Only now: while its server is away, it would be packed in vain.
        if (m_isPacked && !isUnchanged() && !packAnew(progress, error))
            return {};
        // The file entry carries the earlier archive along with the current one, and the last
        // field its name if that was different. Both are empty unless packAnew() has run.
        Contents contents{m_name, {{m_archive, {}, m_earlier}}, nullptr, m_earlierName};
        if (!isResumed())
            contents.date = m_date;
        return contents;
    }
    void willSend(const QString &name) override {
        // Not before it's whole, and the earlier one has gone from the server.
        if (m_earlier)
            noteArchive();
        for (const auto &item : std::as_const(m_items))
            item->willSend(name);
    }
    // It stays true after packAnew(), which clears m_isPacked but sets m_earlier. Thus contents()
    // doesn't pack a second time when it is called again, and still leaves out the date.
    bool isResumed() const override { return m_isPacked || m_earlier; }
    bool isUnchanged() const override {
        // With no items this is true, so packAnew() is never reached with an empty list and can
        // use first().
        return std::ranges::all_of(m_items, [](const auto &item) { return item->isUnchanged(); });
    }
    Retry retry() const override { return m_items.isEmpty() ? Retry::None : m_items.first()->retry(); }
    void didSend(bool hasArrived, const Error &error) override {
        // Else, after a crash among these, the rest might be packed anew in place of all.
        if (hasArrived)
            for (const auto &item : std::as_const(m_items))
                item->didArrive();
        for (const auto &item : std::as_const(m_items))
            item->didSend(hasArrived, error);
    }

    /// Not for the main thread.
    bool pack(const KTNSProgress::Pointer &progress, Error *error) {
        // The items learn the archive's file name before the packing begins, so that a run that is
        // cut off can be matched to its file.
        noteArchive();
        if (m_isPacked)
            return true;
        const bool isPacked = packItems(progress, error);
        // It may have got its title only just before.
        if (const QString name = isPacked ? m_items.first()->name() : QString(); !name.isEmpty())
            m_name = name;
        return isPacked;
    }

private:
    Url newArchive() const {
        return KTNSFileManager::tempFileURLWithFolderName(
            KTNSURLSessionRestorationManagerTemporaryFolderName, m_name, extension);
    }
    void noteArchive() const {
        // The destination is written as one string, with the account's identifier in place of
        // addresses. For a mail it is empty. Only the last part of the archive's path is noted,
        // not its folder.
        const QString destination = m_account ? Selector::sendURLString({.addresses = m_account->identifier(),
                                                    .password = m_destination.password,
                                                    .encryptionType = m_destination.encryptionType,
                                                    .encryptedPassword = m_destination.encryptedPassword})
                                              : QString();
        for (const auto &item : std::as_const(m_items))
            item->didQueue(destination, m_archive.lastPathComponent());
    }
    bool packAnew(const KTNSProgress::Pointer &progress, Error *error) {
        // It may have the name of an item that isn't in it any more.
        const QString earlierName = std::exchange(m_name, m_items.first()->name());
        // The new archive gets a file of its own and the earlier one stays untouched until the
        // packing has succeeded. On failure the new file is deleted and m_archive points to the
        // earlier one again.
        const Url earlier = std::exchange(m_archive, newArchive());
        if (!packItems(progress, error)) {
            FileManager::defaultManager().removeItem(std::exchange(m_archive, earlier).path());
            return false;
        }
        // From here on the archive counts as one of this run, which keeps contents() from packing
        // it once more.
        m_isPacked = false;
        m_earlier = earlier;
        if (earlierName != m_name)
            m_earlierName = earlierName;
        return true;
    }
    bool packItems(const KTNSProgress::Pointer &progress, Error *error) {
        const QString password = Selector::decryptedPassword(m_destination, error);
        // Without a password nothing is packed, as the archive would otherwise be open to
        // everybody.
        if (password.isEmpty())
            return false;
        const auto archive = KTNSFileManagerZip::managerForArchiveAtURL(m_archive);
        const Url root =
            Url::fromString(u"zip://:"_s + percentEncoded(password, UrlCharacters::unreserved) + u"@/"_s);
        // One SendNames serves all items, so that it sees the names of the whole archive and not
        // just those of one item.
        SendNames names;
        bool isEmpty = true;
        for (const auto &item : std::as_const(m_items)) {
            if (progress->isCanceled())
                return fail(error, Error::cocoa(CocoaError::UserCancelled));
            Error problem;
            const Contents contents = item->contents(progress, &problem);
            // It was deleted meanwhile, and the others still go.
            if (contents.files.isEmpty() && problem.isCancelled() && !progress->isCanceled())
                continue;
            // Any other item without files ends the whole packing with its error, rather than
            // sending an archive that lacks it unnoticed.
            if (contents.files.isEmpty())
                return fail(error, problem);
            isEmpty = false;
            // An empty optional is less than any date, so items without a date don't erase one
            // that was found before.
            m_date = std::max(m_date, contents.date);
            const QStringList entries = names.take(contents);
            // Entry i names file i of the same contents, so the two lists must keep the same
            // order.
            for (qsizetype i = 0; i < entries.size(); ++i)
                if (!packFile(*archive, contents.files[i].url, root.appendingPathComponent(entries[i]),
                        progress, error))
                    return false;
        }
        // If every item was skipped as deleted, this ends like a cancellation and no empty archive
        // is sent.
        return !isEmpty || fail(error, Error::cocoa(CocoaError::UserCancelled));
    }
    bool packFile(KTNSFileManager &archive, const Url &file, const Url &entry,
        const KTNSProgress::Pointer &progress, Error *error) const {
        const auto step = KTNSProgress::compressingProgress(entry.lastPathComponent());
        step->setCancelable(true);
        progress->addSubprogress(step);
        bool isPacked = false;
        // The file is read at the place that the coordinator passes in, which may differ from the
        // URL that was asked for. If the coordinator fails without calling this, isPacked stays
        // false.
        const auto read = [&](const Url &place) {
            isPacked =
                archive.createFileAtURL(entry, place, {{KTNSFileEncryptionKey, m_encryption}}, error, step);
        };
        const bool isRead = FileCoordinator().read(file, 0, read, error);
        // A step that is still running is ended here, so that it doesn't hold open the progress it
        // belongs to.
        if (!step->isStopped())
            step->setProgressFailedWithError(error ? *error : Error());
        return isRead && isPacked;
    }

    QList<SendItem::Pointer> m_items;
    QString m_name;
    SendDestination m_destination;
    /// Null for a mail.
    KTACAccount::Pointer m_account;
    int m_encryption = 0;
    Url m_archive;
    /// What an earlier run has packed, once its items have changed, and its name on the server if that was
    /// another one.
    Url m_earlier;
    QString m_earlierName;
    /// That of its latest item.
    std::optional<Date> m_date;
    /// Whether an earlier run has packed the archive.
    bool m_isPacked = false;
};
} // namespace

Selector::Progresses sendArchive(
    const SendRequest &request, const Selector::Controller &usingViewController) {
    const auto item = make<ArchiveItem>(request);
    const QString allNames = namesOf(request.items);
    // The overall progress has two parts, packing and uploading. Both exist from the start, so it
    // can't end between the two.
    const auto overall = KTNSProgress::progress();
    overall->setCancelable(true);
    const auto packing = KTNSProgress::compressingProgress(allNames);
    packing->setCancelable(true);
    const auto uploading = KTNSProgress::uploadingProgress(allNames);
    uploading->setCancelable(true);
    overall->addSubprogress(packing);
    overall->addSubprogress(uploading);
    // A mail's item has only the first one's name.
    Selector::addUploadErrorMessageHandler(
        packing, allNames, usingViewController, request.account ? SendItem::Pointer(item) : nullptr);
    // This step keeps the packing open until pack() has returned, however many files have already
    // been finished before.
    const auto step = packing->addSyncSubprogress();
    // A mail's window only opens after the packing.
    const auto shown =
        !request.account && usingViewController
            ? KTUIProgressViewController::presentSheet(packing, localizedText(u"Send"_s), usingViewController)
            : nullptr;

    SendRequest packed = request;
    packed.items = {item};
    // The archive is encrypted already, so it must go on as a plain file and not be packed a
    // second time.
    packed.destination.encryptionType = SendEncryptionNone;
    const auto sendPacked = [packed, uploading, usingViewController] {
        // Holds the uploading open while the progresses of send() are added one by one. It is
        // finished only after the last of them.
        const auto end = uploading->addSyncSubprogress();
        const auto sent = Selector::send(packed, usingViewController);
        for (const auto &progress : sent)
            uploading->addSubprogress(progress);
        end->setProgressFinishedWithError();
    };
    Selector::sendQueue()->async([item, packing, uploading, step, shown, sendPacked] {
        Error error;
        const bool isPacked = item->pack(packing, &error);
        if (isPacked) {
            step->setProgressFinishedWithError();
        } else {
            // After a failed packing send() is never called, so the items have to be told here.
            item->didSend(false, error);
            step->setProgressFailedWithError(error);
        }
        MainLoop::shared().post([item, isPacked, error, uploading, shown, sendPacked] {
            const auto goOn = [item, isPacked, error, uploading, sendPacked] {
                if (isPacked)
                    return sendPacked();
                uploading->setProgressFailedWithError(error);
            };
            // Sending waits for the sheet to close, since send() may show something from the same
            // controller. Where no sheet was shown, the null pointer is passed on and the same
            // path is taken.
            KTUIProgressViewController::endSheet(shown, goOn);
        });
    });
    // Each item gets the same progress: three items give a list with three pointers to one object.
    return Selector::Progresses(request.items.size(), overall);
}
