#pragma once

#include "Platform/Audio/AudioFileWriter.h"
#include "Platform/Files/DiskFile.h"

/// A file in the making, at its own place or beside it until it's finished.
class NewFile {
public:
    ~NewFile();
    bool open(const QString &path, AudioFileWriter::Placement placement, Error *error);
    /// Goes on with a file at its place.
    bool openExisting(const QString &path, Error *error) {
        return m_file.open(path, DiskFile::Mode::Writing, error);
    }
    DiskFile &file() { return m_file; }
    bool isGrowing() const { return m_temporary.isNull(); }
    /// Brings an export to the disk and gives it its name.
    bool finish(Error *error);
    /// An unfinished file beside its place goes, one at its place stays.
    void abandon();
    /// Removes one that couldn't be begun, wherever it is.
    void discard();

private:
    DiskFile m_file;
    QString m_path;
    QString m_temporary;
};
