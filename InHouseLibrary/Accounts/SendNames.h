#pragma once

#include "InHouseLibrary/Accounts/SendItem.h"

#include <QHash>
#include <QSet>

/// The names under which the items of one run arrive: safe, and each only once, whatever its case.
class SendNames {
public:
    /// For the item's files, in order. An item whose name is taken gets a number, with all its files;
    /// `itemName` is its own.
    QStringList take(const SendItem::Contents &contents, QString *itemName = nullptr);

private:
    static QString key(const QString &name);

    QSet<QString> m_taken;
    /// The number that is free for an item of this name, most likely.
    QHash<QString, int> m_next;
};
