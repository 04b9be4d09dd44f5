#include "InHouseLibrary/Server/FileUpload.h"

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Files/FileManager.h"

void FileUpload::init(const Url &remoteUrl, quint64 total) {
    m_progress = KTNSProgress::downloadingURLProgress(remoteUrl);
    m_progress->setDisplaysNetworkActivity(true);
    m_progress->setMaxProgress(float(std::max<quint64>(total, 1)));
}

FileUpload::~FileUpload() {
    m_file.close();
    if (!m_path.isNull())
        FileManager::defaultManager().removeItem(m_path);
    m_progress->progressFinished();
}

bool FileUpload::open(const QString &path) {
    m_path = path;
    return !path.isNull() && m_file.open(path, DiskFile::Mode::Writing);
}

bool FileUpload::write(QByteArrayView bytes) {
    if (!m_file.writeAt(m_size, bytes))
        return false;
    m_size += quint64(bytes.size());
    m_progress->setCurrentProgress(float(m_size));
    return true;
}

QString FileUpload::close() {
    m_file.close();
    return m_path;
}
