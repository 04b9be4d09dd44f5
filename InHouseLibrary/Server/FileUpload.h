#pragma once

#include "Platform/Files/DiskFile.h"
#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"

class KTNSProgress;

/// What becomes of an item that has the name of one that comes. One that is kept stands beside it.
enum class ExistingItem { IsReplaced, IsKept, RefusesOthers };

/// A file on its way to the server, kept in a temporary one until it is complete. When this goes before, so
/// does that. It is shown among the running operations.
class FileUpload : public Object {
public:
    /// An existing empty file. `total` is 0 when nobody knows.
    void init(const Url &remoteUrl, quint64 total);
    ~FileUpload() override;

    // Fail with FileWriteOutOfSpace before nothing is left for others.
    /// Takes the file over.
    [[nodiscard]] bool open(const QString &path, Error *error);
    bool isOpen() const { return m_file.isOpen(); }
    [[nodiscard]] bool write(QByteArrayView bytes, Error *error);
    /// The file's path, for whoever moves it to its place, once all that was written is on the disk; else
    /// null. Nothing is written any more.
    QString close(Error *error);
    quint64 size() const { return m_size; }

    /// In the store.
    Url url;
    ExistingItem existing = ExistingItem::IsReplaced;

private:
    bool hasRoom(Error *error) const;

    std::shared_ptr<KTNSProgress> m_progress;
    DiskFile m_file;
    QString m_path;
    quint64 m_size = 0, m_total = 0;
    /// Of the file, when the disk was last asked for its room.
    quint64 m_checkedSize = 0;
};
