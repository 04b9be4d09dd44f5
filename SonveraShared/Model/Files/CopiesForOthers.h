#pragma once

#include <QString>

#include <functional>

/// Removes what other programs have got of memos: copies that were dragged, pasted, mailed or opened there,
/// with the words and pictures beside them. Asks about each by the memo's identifier, which some files lack,
/// and the copy's name. Not for the main thread.
void removeCopiesForOthers(const std::function<bool(const QString &uid, const QString &fileName)> &isOfGone);
