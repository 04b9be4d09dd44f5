#pragma once

#include "Platform/Files/DiskFile.h"
#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"

class KTNSProgress;

/// A file on its way to the server, kept in a temporary one until it is complete. When this goes before, so
/// does that. It is shown among the running operations.
class FileUpload : public Object {
public:
    /// An existing empty file. `total` is 0 when nobody knows.
    void init(const Url &remoteUrl, quint64 total);
    ~FileUpload() override;

    /// Takes the file over.
    bool open(const QString &path);
    bool isOpen() const { return m_file.isOpen(); }
    bool write(QByteArrayView bytes);
    /// The file's path, for whoever moves it to its place. Nothing is written any more.
    QString close();
    quint64 size() const { return m_size; }

    /// In the store.
    Url url;
    bool replaces = false;

private:
    std::shared_ptr<KTNSProgress> m_progress;
    DiskFile m_file;
    QString m_path;
    quint64 m_size = 0;
};
