#include "Platform/Audio/NewFile.h"

#include "Platform/Files/FileManager.h"

NewFile::~NewFile() {
    abandon();
}

bool NewFile::open(const QString &path, AudioFileWriter::Placement placement, Error *error) {
    m_path = path;
    if (placement == AudioFileWriter::Placement::AtOnce)
        return m_file.open(path, DiskFile::Mode::Creating, error);
    m_temporary = FileManager::defaultManager().createTemporaryFile(path, error);
    return !m_temporary.isNull() && m_file.open(m_temporary, DiskFile::Mode::Writing, error);
}

bool NewFile::finish(Error *error) {
    if (!isGrowing() && !m_file.sync(error))
        return false;
    m_file.close();
    if (!m_temporary.isNull() && !FileManager::defaultManager().replaceItem(m_path, m_temporary, error))
        return false;
    m_temporary = QString();
    return true;
}

void NewFile::discard() {
    if (m_temporary.isNull())
        m_temporary = m_path;
    abandon();
}

void NewFile::abandon() {
    m_file.close();
    if (!m_temporary.isNull())
        FileManager::defaultManager().removeItem(std::exchange(m_temporary, QString()));
}
