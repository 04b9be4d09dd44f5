#pragma once

#include <QHash>
#include <QMetaType>
#include <QString>
#include <QStringList>
#include <QVariantMap>

/// An address. Its percent-encoded text is the truth and is never rewritten; parts are read from it.
///
/// A default-made Url is null, and so is one made from a text that can't be an address. Reading a part never
/// changes another. A path that ends in "/" names a folder. Attributes may be attached to a Url by whoever
/// lists a store; they travel with its copies and take no part in comparisons.
class Url {
public:
    Url() = default;
    /// From percent-encoded text. Null if a character stands there that must be encoded, or the port is no
    /// number.
    static Url fromString(const QString &encodedText);
    /// Resolves `encodedText` against `base`, as a link on a page is.
    static Url fromString(const QString &encodedText, const Url &base);
    /// For a path of the file system. `isFolder` adds the trailing "/".
    static Url fromFilePath(const QString &path, bool isFolder);
    /// The same, asking the file system whether it is a folder.
    static Url fromFilePath(const QString &path);

    bool isNull() const { return m_text.isNull(); }
    explicit operator bool() const { return !isNull(); }
    /// The percent-encoded text, as given.
    const QString &toString() const { return m_text; }

    QString scheme() const;
    bool isFileUrl() const;
    // Decoded parts. A part that is absent is null; one that is there but empty is empty and not null. See
    // percentDecodedPath() for paths and names that aren't UTF-8.
    QString user() const;
    QString password() const;
    /// Without the brackets of an IPv6 address; letters keep their case.
    QString host() const;
    /// -1 when absent.
    int port() const;
    /// Decoded, without a trailing "/" except for the root.
    QString path() const;
    QString query() const;
    QString fragment() const;
    // The same parts as they stand in the text.
    QString encodedUser() const;
    QString encodedPassword() const;
    QString encodedHost() const;
    /// With its trailing "/", if any.
    QString encodedPath() const;
    QString encodedQuery() const;
    QString encodedFragment() const;
    /// What stands after "scheme:", encoded.
    QString resourceSpecifier() const;

    bool hasFolderPath() const;
    /// Decoded; "/" for the root.
    QString lastPathComponent() const;
    QStringList pathComponents() const;
    QString pathExtension() const;

    Url appendingPathComponent(const QString &decodedName, bool isFolder = false) const;
    Url appendingPathExtension(const QString &extension) const;
    /// The parent folder, with a trailing "/".
    Url deletingLastPathComponent() const;
    Url deletingPathExtension() const;
    /// "." and ".." resolved in the text.
    Url standardized() const;
    /// For file addresses: links resolved as far as the path exists.
    Url resolvingSymlinks() const;

    QVariant attribute(const QString &key) const { return m_attributes.value(key); }
    const QVariantMap &attributes() const { return m_attributes; }
    void setAttribute(const QString &key, const QVariant &value) { m_attributes.insert(key, value); }
    void setAttributes(const QVariantMap &attributes) { m_attributes = attributes; }

    bool operator==(const Url &other) const { return m_text == other.m_text; }
    bool operator<(const Url &other) const { return m_text < other.m_text; }

private:
    QString m_text;
    QVariantMap m_attributes;
};
Q_DECLARE_METATYPE(Url)

inline size_t qHash(const Url &url, size_t seed = 0) {
    return qHash(url.toString(), seed);
}

/// The characters that may stand unencoded in each part of an address.
namespace UrlCharacters {
extern const QString user, password, host, path, query, fragment;
/// Letters, digits and "-._~" only.
extern const QString unreserved;
} // namespace UrlCharacters

/// Percent-encodes the UTF-8 bytes of every character that is not in `allowed`. What stands for a single byte
/// (see percentDecodedPath()) becomes that byte again.
QString percentEncoded(const QString &text, const QString &allowed);
/// Null when an escape is broken or the bytes aren't UTF-8.
QString percentDecoded(const QString &text);
/// The same for a path or a name of a server that has another encoding: never null. Bytes that aren't UTF-8
/// stand as the characters U+DC80 to U+DCFF, so that what is built from it still names the same item.
QString percentDecodedPath(const QString &text);
