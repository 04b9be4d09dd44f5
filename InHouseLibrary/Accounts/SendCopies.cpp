/*
 * Copies the files of items into a temporary folder, off the main thread, and hands their paths
 * and joined HTML to a completion on the main thread. make() runs a CopyRun on the send queue and
 * then ends the progresses of the items that failed. It finds them by place, so the progresses
 * have to be in the order of the items, as progressesForItems() answers them. The progresses of
 * copied items are still open when the completion comes, and whoever gets the copies has to call
 * end() for them.
 */
#include "InHouseLibrary/Accounts/SendCopies.h"

#include "InHouseLibrary/Accounts/SendNames.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Controllers/KTUIProgressViewController.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Files/FileCoordinator.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"

#include <QRegularExpression>

namespace {
using Selector = KTUISendSelectorViewController;
/// Files that are here already are copied faster than a sheet would come and go.
constexpr double SheetDelay = 0.5;

/// Mail programs get the paths inside an address, where these signs mean something else.
QString withoutAddressSigns(QString name) {
    static const QRegularExpression signs(u"[&#%?]"_s);
    return name.remove(signs);
}

class CopyRun {
public:
    CopyRun(const QList<SendItem::Pointer> &items, const KTNSProgress::Pointer &progress)
        : m_items(items)
        , m_progress(progress)
        , m_folder(KT_sharedTemporaryFileURLWithName({}).deletingLastPathComponent()) {}

    /// Answers why items couldn't be copied, by their places. Not for the main thread.
    QMap<qsizetype, Error> run() {
        // The keys are places in m_items, by which make() picks the progress to end.
        QMap<qsizetype, Error> errors;
        for (qsizetype i = 0; i < m_items.size(); ++i) {
            Error error;
            // After a cancel the loop still goes through the rest without asking for their
            // contents, so that each item gets its didSend() and an entry here.
            if (m_progress->isCanceled() || !copyItem(*m_items[i], &error))
                errors.insert(i, error ? error : Error::cocoa(CocoaError::FileReadUnknown));
            // False after a good copy, too: true is kept for files that are whole on a server.
            m_items[i]->didSend(false, error);
            m_progress->setCurrentProgress(float(i + 1));
        }
        return errors;
    }
    const SendCopies &copies() const { return m_copies; }
    void discard() { FileManager::defaultManager().removeItem(m_folder.path()); }

private:
    bool copyItem(SendItem &item, Error *error) {
        SendItem::Contents contents = item.contents(m_progress, error);
        // This has to come before the names are taken. Afterwards, "A&B" and "AB" would both have
        // become "AB", and one copy would be in the way of the other.
        contents.name = withoutAddressSigns(contents.name);
        for (SendItem::File &file : contents.files)
            file.suffix = withoutAddressSigns(file.suffix);
        const QStringList names = m_names.take(contents);
        QStringList paths;
        for (qsizetype i = 0; i < contents.files.size(); ++i) {
            paths << m_folder.appendingPathComponent(names[i]).path();
            // The coordinated read and the copy within it can fail separately, so both are
            // checked.
            bool isCopied = false;
            const auto copy = [&](const Url &place) {
                // Links are followed, so that the folder gets the file itself and not a link to a
                // place the other program may not reach.
                isCopied = FileManager::defaultManager().copyItem(
                    place.resolvingSymlinks().path(), paths.last(), error);
            };
            if (FileCoordinator().read(contents.files[i].url, 0, copy, error) && isCopied)
                continue;
            // The path that has just failed is in the list already, so a copy broken off halfway
            // goes as well. An item is handed on with all its files or with none.
            for (const QString &path : std::as_const(paths))
                FileManager::defaultManager().removeItem(path);
            return false;
        }
        m_copies.paths << paths;
        const QString text = item.descriptionAsHTML();
        if (!text.isEmpty())
            m_copies.html += (m_copies.html.isEmpty() ? QString() : u"<br/><br/>"_s) + text;
        return !paths.isEmpty();
    }

    const QList<SendItem::Pointer> m_items;
    const KTNSProgress::Pointer m_progress;
    const Url m_folder;
    // Kept for the whole run, since names have to differ between items and not just within one.
    SendNames m_names;
    SendCopies m_copies;
};
} // namespace

SendCopies::Progresses SendCopies::progressesForItems(
    const QList<SendItem::Pointer> &items, const Selector::Controller &controller) {
    Progresses progresses;
    for (const auto &item : items) {
        progresses << KTNSProgress::uploadingProgress(item->name());
        Selector::addUploadErrorMessageHandler(progresses.last(), item->name(), controller);
    }
    return progresses;
}

void SendCopies::end(const Progresses &progresses, const Error &error) {
    for (const auto &progress : progresses) {
        // Those that make() has ended with an error of their own keep it when the whole list is
        // ended later.
        if (progress->isStopped())
            continue;
        if (error.isCancelled()) {
            progress->cancel();
            progress->progressFinished();
        } else if (error) {
            progress->setProgressFailedWithError(error);
        } else {
            progress->setProgressFinishedWithError();
        }
    }
}

void SendCopies::make(const QList<SendItem::Pointer> &items, const Progresses &progresses,
    const Selector::Controller &controller, std::function<void(const SendCopies &)> completion) {
    const auto preparing = KTNSProgress::progress();
    preparing->setName(items.isEmpty() ? QString() : items.first()->name());
    preparing->setCancelable(true);
    // One more than there are items: after three of three the bar stands at 3 of 4 until the
    // progress is finished below. Without items the range is still 1.
    preparing->setMaxProgress(float(items.size() + 1));
    // Something may still be recorded into a memo, or it has to come from a cloud.
    const auto sheet = std::make_shared<std::shared_ptr<ViewController>>();
    // The blocks copy what they capture, and the sheet doesn't exist yet. Through the shared
    // pointer the later block sees what the timer has put there.
    const auto timer = std::make_shared<Timer>(MainLoop::shared().after(SheetDelay, [=] {
        if (controller)
            *sheet =
                KTUIProgressViewController::presentSheet(preparing, localizedText(u"Send"_s), controller);
    }));
    Selector::sendQueue()->async([=, run = std::make_shared<CopyRun>(items, preparing)] {
        const auto errors = run->run();
        MainLoop::shared().post([=] {
            // First of all, or the sheet could still come up after it was ended.
            timer->invalidate();
            const auto goOn = [=] {
                // Asked again after the run: a cancel that comes after the last copy still
                // discards everything.
                const bool isCancelled = preparing->isCanceled();
                preparing->setProgressFinishedWithError();
                for (auto error = errors.cbegin(); !isCancelled && error != errors.cend(); ++error)
                    SendCopies::end({progresses[error.key()]}, *error);
                // Two errors among three items go on with the third, three among three don't. An
                // empty list counts as one item, so 0 < 1 and the completion comes without paths.
                if (!isCancelled && errors.size() < std::max<qsizetype>(items.size(), 1))
                    return completion(run->copies());
                run->discard();
                // Where all items have failed, their progresses have stopped above and are skipped
                // here. After a cancel this ends them.
                SendCopies::end(progresses, Error::cocoa(CocoaError::UserCancelled));
            };
            KTUIProgressViewController::endSheet(*sheet, goOn);
        });
    });
}
