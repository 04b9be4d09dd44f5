#pragma once

#include "Platform/Files/MappedFile.h"

/// The contents of a file, or of a range of it, without reading them before they are needed.
///
/// Passed on as MappedFile, which holds all that there is to it.
class KTNSDataMappingFile : public MappedFile {
public:
    /// Null when the file can't be read.
    static KTNSDataMappingFile dataWithContentsOfMappedFile(const QString &path, Error *error = nullptr) {
        return open(path, error);
    }
    /// Null also when the range isn't inside the file.
    static KTNSDataMappingFile dataWithContentsOfMappedFile(
        const QString &path, qint64 location, qint64 length, Error *error = nullptr) {
        return open(path, error, location, length);
    }
    KTNSDataMappingFile() = default;
    KTNSDataMappingFile(const QByteArray &data)
        : MappedFile(data) {}
    KTNSDataMappingFile(const MappedFile &data)
        : MappedFile(data) {}

    /// Replaces the file atomically.
    bool writeToFile(const QString &path, Error *error = nullptr) const;
};
