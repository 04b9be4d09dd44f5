#include "Platform/Formats/PropertyList.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Formats/BinaryPropertyList.h"
#include "Platform/Formats/XmlPropertyList.h"

QByteArray PropertyList::write(const QVariant &value, Format format, Error *error) {
    return format == Format::Binary ? BinaryPropertyList::write(value, error)
                                    : XmlPropertyList::write(value, error);
}

QVariant PropertyList::read(const QByteArray &data, Error *error) {
    return BinaryPropertyList::isBinary(data) ? BinaryPropertyList::read(data, error)
                                              : XmlPropertyList::read(data, error);
}

bool PropertyList::writeFile(const QVariant &value, const QString &path, Format format, Error *error) {
    const QByteArray data = write(value, format, error);
    return !data.isEmpty() && FileManager::defaultManager().writeFile(data, path, error);
}

QVariant PropertyList::readFile(const QString &path, Error *error) {
    const QByteArray data = FileManager::defaultManager().contentsOfFile(path, error);
    return data.isNull() ? QVariant() : read(data, error);
}
