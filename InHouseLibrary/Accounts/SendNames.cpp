/*
 * Finds names for an item's files that no other item of the run has. take() builds the names for
 * all its files with one number, and goes on to the next number if one of them is taken.
 */
#include "InHouseLibrary/Accounts/SendNames.h"

#include "InHouseLibrary/Storage/PortableName.h"
#include "Platform/Files/FileManager.h"

namespace {
QString numbered(int number) {
    return number > 1 ? u' ' + QString::number(number) : QString();
}

/// A bookmark's text may be as long as a name can be, and leave no room for the item's.
QString shortened(const QString &suffix) {
    // The signs stand for the rest of a name: the suffix is cut to what fits beside them, and then
    // they come off again.
    const QString rest(155, u'x');
    return fittingFileName(suffix, rest, {}).chopped(rest.size());
}
} // namespace

QString SendNames::key(const QString &name) {
    // File systems may take "Memo" and "memo", or an accented letter in one or two signs, for the
    // same.
    return name.normalized(QString::NormalizationForm_C).toCaseFolded();
}

QStringList SendNames::take(const SendItem::Contents &contents, QString *itemName) {
    const QString base = portableFileName(contents.name);
    int &next = m_next[key(base)];
    for (int number = std::max(next, 1);; ++number) {
        QStringList names;
        QSet<QString> taken;
        for (const SendItem::File &file : contents.files) {
            QString name;
            // Pictures of one moment are alike.
            for (int copy = 1; name.isEmpty() || taken.contains(key(name)); ++copy)
                name = fittingFileName(base,
                    numbered(number) + shortened(portableFileName(file.suffix)) + numbered(copy),
                    file.url.pathExtension());
            names << name;
            taken.insert(key(name));
        }
        // Two like files of one item become "Trip.jpg" and "Trip 2.jpg". The next item "Trip"
        // starts at 2, finds that taken and becomes "Trip 3.jpg".
        if (m_taken.intersects(taken))
            continue;
        m_taken.unite(taken);
        next = number + 1;
        if (itemName)
            *itemName = base + numbered(number);
        return names;
    }
}
