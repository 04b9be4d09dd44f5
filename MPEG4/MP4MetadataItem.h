#pragma once

#include "MPEG4/Box.h"
#include "Platform/Kernel/Date.h"

#include <QByteArray>
#include <QString>
#include <QVariant>

/// One item of a file's metadata: a title, a cover, or whatever other programs keep there.
///
/// The key is the item's four-letter code, "@" standing for its first byte 0xA9, in the key space "itsk"; a
/// longer key names a free-form item of its own key space. One class stands for the item and its mutable
/// twin.
class MP4MetadataItem {
public:
    static const QString itunesKeySpace;

    MP4MetadataItem() = default;
    MP4MetadataItem(const QString &key, const QString &keySpace, const QVariant &value)
        : m_key(key)
        , m_keySpace(keySpace)
        , m_value(value) {}

    const QString &key() const { return m_key; }
    const QString &keySpace() const { return m_keySpace; }
    const QVariant &value() const { return m_value; }
    void setKey(const QString &key);
    void setKeySpace(const QString &keySpace);
    void setValue(const QVariant &value);

    // The value when it is of that kind, else null or an invalid value.
    QString stringValue() const;
    QVariant numberValue() const;
    std::optional<Date> dateValue() const;
    QByteArray dataValue() const;
    QString description() const;

private:
    friend QList<MP4MetadataItem> readMetadataItems(const Box &list);
    friend Box writeMetadataItems(const QList<MP4MetadataItem> &items);

    QString m_key;
    QString m_keySpace;
    QVariant m_value;
    /// What it was read from. An item that nobody changed is written back as it was.
    std::optional<Box> m_source;
};

/// The items of an "ilst" box, in its order.
QList<MP4MetadataItem> readMetadataItems(const Box &list);
/// An "ilst" box that holds the items.
Box writeMetadataItems(const QList<MP4MetadataItem> &items);

/// What kind of picture the bytes are: 0 unknown, 1 BMP, 2 GIF, 3 JPEG, 4 PNG.
int MP4_artType(QByteArrayView data);

/// "2001-01-01T00:00:00Z", whole seconds.
QString metadataTextOf(Date date);
std::optional<Date> dateOfMetadataText(const QString &text);
