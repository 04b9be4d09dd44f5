#pragma once

#include <QString>

// The names of zip entries, as paths: "/" and "\" both part them, and those at the beginning, repeated ones
// and "." mean nothing.

/// Takes the next component off the path; empty at its end.
inline QStringView takeZipNameComponent(QStringView &path) {
    const auto isSeparator = [](QChar character) { return character == u'/' || character == u'\\'; };
    QStringView component;
    do {
        const auto start = std::find_if_not(path.begin(), path.end(), isSeparator);
        const auto end = std::find_if(start, path.end(), isSeparator);
        component = QStringView(start, end);
        path = QStringView(end, path.end());
    } while (component == u".");
    return component;
}

inline QString lastZipNameComponent(QStringView path) {
    QStringView last;
    for (QStringView next = takeZipNameComponent(path); !next.isEmpty(); next = takeZipNameComponent(path))
        last = next;
    return last.toString();
}

/// Whether ".." is among the components.
inline bool zipNameLeavesFolder(QStringView path) {
    if (!path.contains(u".."))
        return false;
    for (QStringView next = takeZipNameComponent(path); !next.isEmpty(); next = takeZipNameComponent(path)) {
        if (next == u"..")
            return true;
    }
    return false;
}
