#pragma once

#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"

class KTNSProgress;

/// Something that is sent as a whole: it has one name, and as many files as there are when its turn comes.
class SendItem : public Object {
public:
    using Pointer = std::shared_ptr<SendItem>;
    struct File {
        Url url;
        /// Comes between the item's name and the file's extension.
        QString suffix;
        /// What an earlier run has sent in its place, if that is still here.
        Url earlier = {};
        /// Another one of the files holds all that this one says: a server that refuses its kind has the item
        /// as a whole.
        bool isSpare = false;
    };
    struct Contents {
        /// Without an extension. The run makes it safe, and numbers it where another item has it.
        QString name;
        QList<File> files;
        /// Lives until the files have been sent: what keeps them as they are, and clears them away. Without
        /// one, they are read under file coordination.
        std::shared_ptr<const void> keeper;
        /// Under which an earlier run has sent what was in their place, where that was another name. It's
        /// removed.
        QString earlierName = {};
        /// Another name that the item has got since an earlier run was at it. It's taken where none of the
        /// files had arrived.
        QString newName = {};
        /// When the item came to be. A server's file that is much older is no copy of it. Nothing where that
        /// is unknown, or an earlier run may have left a part of it there: a server's clock may be wrong.
        std::optional<Date> date = {};
    };

    /// For the user, while it waits.
    virtual QString name() const = 0;
    /// About what there is to send.
    virtual double sizeInBytes() const { return 0; }
    /// Comes when its turn has come, off the main thread. May wait for what is still being written; the
    /// progress tells when the user has given up. No files are a failure, which the error explains.
    virtual Contents contents(const std::shared_ptr<KTNSProgress> &progress, Error *error) = 0;
    /// HTML, for a mail or a note that it comes with. Off the main thread.
    virtual QString descriptionAsHTML() { return {}; }

    // While it is sent to an account, off the main thread.

    /// The item waits for its turn. The destination is a text like the default one's, and null where it can't
    /// be kept. An archive that it goes into is named by its file among those of the transfers.
    virtual void didQueue(const QString & /*destination*/, const QString & /*archive*/) {}
    /// The name that its files go under, or the archive with them.
    virtual void willSend(const QString & /*name*/) {}
    /// Whether an earlier run may have sent some of the files. One that is there already then counts, if
    /// every byte is the same. What that run has sent else makes room. Where others have the name, the item
    /// takes another.
    virtual bool isResumed() const { return false; }
    /// Whether it is still as it was sent last. An archive that an earlier run has packed is packed anew
    /// otherwise.
    virtual bool isUnchanged() const { return true; }
    /// Whether what contents() has answered last holds no more, as of something that was deleted or cut. What
    /// has just been sent of it is removed from the server, and contents() asked for anew. Not of archives
    /// and notes, which go on.
    virtual bool isOutdated() const { return false; }
    /// Observable; from any thread.
    static const QString outdatedKey;
    /// Whether another file, which has the name of one of the item's on the server, differs from it in
    /// nothing that counts. Asked where some bytes differ.
    virtual bool isAsGood(const Url & /*file*/, const Url & /*other*/) const { return false; }
    /// The archive that it went into is whole on the server. Comes to all in it before the first didSend().
    virtual void didArrive() {}
    /// Once, at the end. True only if every file is whole on the server: never for a mail. Else the error
    /// says why.
    virtual void didSend(bool /*hasArrived*/, const Error & /*error*/) {}

    enum class Retry { None, Told, ToldOnce, Untold };
    /// After didSend(): whether it will be sent again by itself, and the user be told of that now; or only if
    /// nothing was told of that reason since something has arrived.
    virtual Retry retry() const { return Retry::None; }

    /// One for each file. Without a name, a file has its own.
    static QList<Pointer> itemsForFileURLs(const QList<Url> &urls, const QStringList &displayNames);
};
