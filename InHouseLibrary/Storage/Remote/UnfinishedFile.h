#pragma once

#include "Platform/Kernel/Url.h"

#include <QList>

/// A file of a server that isn't whole yet, under a name of its own. It's on record until it's forgotten, so
/// that what a broken connection or the program's end leaves there can be removed later.
class UnfinishedFile {
public:
    /// The login isn't kept.
    explicit UnfinishedFile(const Url &url);
    ~UnfinishedFile();
    UnfinishedFile(const UnfinishedFile &) = delete;
    UnfinishedFile &operator=(const UnfinishedFile &) = delete;

    const Url url;

    /// What earlier ones have left on the server for the same user, with the login.
    static QList<Url> leftOn(const Url &server);
    /// It has been renamed or removed.
    static void forget(const Url &url);
};
