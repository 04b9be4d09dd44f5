#pragma once

#include "Platform/Kernel/Url.h"

#include <functional>

// What other programs have got of memos: copies that were dragged, pasted, mailed or opened there, with the
// words and pictures beside them.

/// Each file says which memo it's of, beside its content, which receivers get: neither its name nor what it
/// holds need tell. Copies of the copy say it, too.
void noteMemoOfCopy(const Url &copy, const QString &uid);
/// Those that don't say whose they are stay. Not for the main thread.
void removeCopiesForOthers(const std::function<bool(const QString &uid)> &isOfGone);
