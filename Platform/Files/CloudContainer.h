#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"

#include <optional>

class FilePresenter;

/// How far a file's newest version has come on its way to this device, or from it.
struct CloudTransfer {
    bool isDone = true;
    bool isRunning = false;
    /// 0 to 100, once it is known.
    std::optional<double> percent = {};
    /// Why it stopped.
    Error error = {};
};

/// The folder whose files follow the user to other devices. There is none unless SONVERA_CLOUD names one.
///
/// This class takes a folder that another program keeps in step with the other devices: all files in it are
/// here and current. A service that fetches files only when they are needed overrides the virtual functions.
/// A file of its that isn't here then stands in the folder with its name, size, dates and permissions, but
/// without its content; who reads under file coordination gets its content first. That reader has the file
/// already, so the service must not coordinate while it brings the content. Every transfer that can't go on
/// ends with an error, also when the user signs out.
///
/// Any thread may call it. Observable key: "transfers", for whatever happens to the files' transfers.
class CloudContainer : public Object {
public:
    /// May be null.
    static std::shared_ptr<CloudContainer> shared();
    static void setShared(const std::shared_ptr<CloudContainer> &container);

    void init(const Url &folder) { m_folder = folder; }

    /// Changes with the account, which NSUbiquityIdentityDidChangeNotification tells of. Null when nobody is
    /// signed in, or when the folder isn't there: its files are out of reach then, not gone.
    virtual QString identityToken() const;
    /// Null without an identity, and for identifiers other than ours. May block.
    virtual Url containerURL(const QString &identifier = {}) const;
    /// What the user sees of it. The folder may have to be made.
    Url documentsURL() const;
    /// Whether the file belongs to the container.
    bool isUbiquitous(const Url &url) const;

    // Done for folders, for what doesn't exist and for files elsewhere.
    virtual CloudTransfer download(const Url &) const { return {}; }
    virtual CloudTransfer upload(const Url &) const { return {}; }
    /// Whether this device has the file's newest version.
    bool isDownloadedAndCurrent(const Url &url) const { return download(url).isDone; }
    /// Answers at once. Fails when nobody is signed in.
    virtual bool startDownloading(const Url &url, Error *error = nullptr);
    /// Starts it and waits for its end. After `isCancelled` was set, wakeWaiting() ends the wait.
    bool waitForDownload(const Url &url, const std::atomic<bool> &isCancelled, Error *error = nullptr);
    /// The same for an item with all below it.
    bool waitForTree(const Url &item, const std::atomic<bool> &isCancelled, Error *error = nullptr);
    static void wakeWaiting();

    /// Moves an item into the container or, with its content, out of it. Fails where one of the name exists,
    /// and when others than the presenter go on using it.
    virtual bool setUbiquitous(bool ubiquitous, const Url &item, const Url &destination,
        Error *error = nullptr, const std::shared_ptr<FilePresenter> &presenter = nullptr);

    // Other versions of a file, which other devices saved while this one did, too. Whoever finds one calls
    // FileCoordinator::itemGainedVersion().

    /// Files of their own with the versions' content.
    virtual QList<Url> unresolvedConflictVersions(const Url &) const { return {}; }
    virtual void setConflictsResolved(const Url &) {}
    virtual bool removeOtherVersions(const Url &, Error * = nullptr) { return true; }

protected:
    void transfersDidChange();

private:
    Url m_folder;
};

inline const QString NSUbiquityIdentityDidChangeNotification = u"NSUbiquityIdentityDidChangeNotification"_s;
