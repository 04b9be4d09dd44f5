/*
 * Keeps a tree of folders as a table by identifier, in which folders refer to one another by
 * identifier and not by pointer. Building, moving and walking the tree look the relatives up in
 * that table, so entries that are missing are passed over. Walks remember where they have been and
 * therefore end even where folders form a ring. The tree must be held by the caller and guarded
 * against other threads.
 */
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerGoogleDriveItem.h"

#include "Platform/Kernel/Format.h"

#include <QStringList>

using Item = KTNSFileManagerGoogleDriveItem;

namespace {
// An alias and not the real identifier, so no folder is made for it as a parent.
const QString rootAlias = u"root"_s;
} // namespace

Item::Pointer Item::updateOrCreateItemWithIdentifier(
    const QString &identifier, const QString &parentIdentifier, const std::shared_ptr<Tree> &storage) {
    Pointer item = storage->value(identifier);
    if (!item) {
        item = std::make_shared<Item>();
        item->m_identifier = identifier;
        item->m_storage = storage;
        storage->insert(identifier, item);
    }
    // A parent that is met before its own entry is made without a parent, and gets it here later.
    // If C in P comes first, P starts out bare; when P in R follows, R is filled in.
    if (item->m_parentIdentifier.isEmpty())
        item->m_parentIdentifier = parentIdentifier;
    Pointer parent = item->parent();
    // Goes one level up at most, as the empty parent identifier ends the recursion.
    if (!parent && !parentIdentifier.isEmpty() && parentIdentifier != rootAlias)
        parent = updateOrCreateItemWithIdentifier(parentIdentifier, {}, storage);
    if (parent)
        parent->addChildIdentifier(identifier);
    return item;
}

Item::Pointer Item::find(const QString &identifier) const {
    // The tree owns its folders, so a strong pointer back would keep both alive for good. Once the
    // tree is gone, relatives are null.
    const auto storage = m_storage.lock();
    return storage ? storage->value(identifier) : nullptr;
}

Item::Pointer Item::parent() const {
    return m_identifier == rootAlias ? nullptr : find(m_parentIdentifier);
}

QSet<Item::Pointer> Item::children() const {
    QSet<Pointer> result;
    // Identifiers stay behind when a folder is removed from the tree; those are skipped.
    for (const QString &identifier : m_childrenIdentifiers)
        if (const Pointer child = find(identifier))
            result.insert(child);
    return result;
}

void Item::moveToParentIdentifier(const QString &identifier) {
    // Has to come before the new identifier is stored, because parent() finds the old one by it.
    if (const Pointer old = parent())
        old->m_childrenIdentifiers.remove(m_identifier);
    m_parentIdentifier = identifier;
    if (const Pointer next = parent())
        next->addChildIdentifier(m_identifier);
}

// Walks upwards and stops at the folder without a parent, which adds nothing: B in A in the root
// gives "/A/B", the root itself "/". If A and B lie in each other, A gives "/B/A" and the walk
// ends.
QString Item::fullPath() const {
    QString path;
    QSet<QString> seen;
    const Item *item = this;
    // The parent lives as long as the tree, which somebody else holds.
    for (Pointer above = parent(); above && !seen.contains(item->m_identifier); above = item->parent()) {
        seen.insert(item->m_identifier);
        path.prepend(u'/' + item->m_identifier);
        item = above.get();
    }
    return path.isEmpty() ? u"/"_s : path;
}

QSet<Item::Pointer> Item::descendants() const {
    QSet<Pointer> result;
    QList<Pointer> open = children().values();
    while (!open.isEmpty()) {
        const Pointer item = open.takeLast();
        // Leaves out the start and whatever was met before, without which a ring would keep the
        // list from running empty.
        if (item.get() == this || result.contains(item))
            continue;
        result.insert(item);
        open.append(item->children().values());
    }
    return result;
}

QSet<QString> Item::descendantsIdentifiers() const {
    QSet<QString> result;
    for (const Pointer &item : descendants())
        result.insert(item->m_identifier);
    return result;
}

QString Item::descriptionWithChildren(const QStringList &children) const {
    return format("<%@: %p; id: %@ (%@); parent: %@; children: %@>", u"KTNSFileManagerGoogleDriveItem"_s,
        static_cast<const void *>(this), m_identifier, m_displayName, m_parentIdentifier,
        children.join(u", "_s));
}

QString Item::description() const {
    return descriptionWithChildren(m_childrenIdentifiers.values());
}

QString Item::debugDescription() const {
    QStringList texts;
    // Goes one level down, since description() names children by identifier alone; a ring can't
    // make it endless.
    for (const Pointer &child : children())
        texts.append(child->description());
    return descriptionWithChildren(texts);
}
