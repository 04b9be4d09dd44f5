#pragma once

#include <QHash>
#include <QSet>
#include <QString>

#include <memory>

/// A folder in a tree of a Google Drive's folders, which finds its parent and children there by their
/// identifiers. Whoever removes a folder from the tree needs to change no other.
///
/// Trees have no lock of their own. What others have moved since may leave a tree in which folders lie in one
/// another; no answer is endless then.
class KTNSFileManagerGoogleDriveItem : public std::enable_shared_from_this<KTNSFileManagerGoogleDriveItem> {
public:
    using Pointer = std::shared_ptr<KTNSFileManagerGoogleDriveItem>;
    /// By identifier. Its root has the real one, and no parent.
    using Tree = QHash<QString, Pointer>;

    /// The tree's folder, made where it is missing. Keeps the parent that it has; a new parent is made, too,
    /// but for "root".
    static Pointer updateOrCreateItemWithIdentifier(
        const QString &identifier, const QString &parentIdentifier, const std::shared_ptr<Tree> &storage);

    const QString &identifier() const { return m_identifier; }
    const QString &parentIdentifier() const { return m_parentIdentifier; }
    const QString &displayName() const { return m_displayName; }
    void setDisplayName(const QString &name) { m_displayName = name; }

    /// Null for the root, and where the tree lacks it.
    Pointer parent() const;
    /// Also of children that have left the tree.
    const QSet<QString> &childrenIdentifiers() const { return m_childrenIdentifiers; }
    QSet<Pointer> children() const;
    void addChildIdentifier(const QString &identifier) { m_childrenIdentifiers.insert(identifier); }
    void moveToParentIdentifier(const QString &identifier);

    /// The identifiers from below the root to this folder, each after a "/".
    QString fullPath() const;
    /// All folders below.
    QSet<Pointer> descendants() const;
    QSet<QString> descendantsIdentifiers() const;

    QString description() const;
    /// With its children's descriptions.
    QString debugDescription() const;

private:
    Pointer find(const QString &identifier) const;
    QString descriptionWithChildren(const QStringList &children) const;

    QString m_identifier, m_parentIdentifier, m_displayName;
    QSet<QString> m_childrenIdentifiers;
    std::weak_ptr<Tree> m_storage;
};
