#pragma once

#include "InHouseLibrary/Storage/Remote/RemoteStore.h"

/// A store whose server writes files right into their places, and so may leave half of one there.
class PlacingStore : public RemoteStore {
protected:
    using Sender = std::function<bool(const Url &to, Error *error)>;
    /// For a new file that isn't whole yet: the memo list never takes it for a memo.
    static Url hiddenPlaceBeside(const Url &url);
    /// Leaves it on record if the server doesn't answer.
    void removeUnfinished(const Url &url);
    /// Has a file sent to a name of its own, looks whether all of it is there and whether its place is still
    /// free, and renames it. A file that it replaces is whole at every moment, under its own name or, while
    /// the new one takes that, beside it. Where nobody may rename, or hide files, new ones go right to their
    /// places.
    Url placeFile(const Url &url, bool replaces, qint64 size, const Sender &send, Error *error,
        const Progress &progress);
    Url doMoveItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override;

    bool doRemoveItem(const Url &url, Error *error, const Progress &progress) override;

    /// A folder's items as they are, links as such: those are removed, and never entered.
    virtual std::optional<AttributesList> itemsIn(const Url &url, Error *error, const Progress &progress) = 0;
    /// Items that itemsIn() doesn't tell, if there may be any.
    virtual AttributesList hiddenItemsIn(const Url &, const Progress &) { return {}; }
    /// Makes a folder, which of two clients only one can do. For stores whose renames replace what has the
    /// name: the first client's file would go.
    virtual std::function<Error(const Url &mark)> markMaker() { return {}; }
    virtual bool renameItem(const Url &from, const Url &to, Error *error, const Progress &progress) = 0;
    /// Or a link. Fails for a folder.
    virtual bool removeFile(const Url &url, Error *error, const Progress &progress) = 0;
    virtual bool removeEmptyFolder(const Url &url, Error *error, const Progress &progress) = 0;

private:
    /// Does what needs the name, while other clients that want the same wait.
    void holdName(const Url &url, const std::function<void()> &block);
    /// What stands at the address, if a file may be put there.
    std::optional<Place> placeForFile(const Url &url, bool replaces, Error *error, const Progress &progress);
    bool sendToPlace(const Url &url, qint64 size, const Sender &send, Error *error, const Progress &progress);
    bool sendWhole(const Url &url, qint64 size, const Sender &send, Error *error, const Progress &progress);
    bool removeItems(const Url &folder, const AttributesList &items, Error *error, const Progress &progress);
    bool removeFolder(const Url &url, Error *error, const Progress &progress);
    /// Also when only the server's answer got lost.
    bool moveOwnFile(const Url &from, const Url &to, Error *error, const Progress &progress);
    bool replaceByRenaming(const Url &url, const Url &with, Error *error, const Progress &progress);
};
