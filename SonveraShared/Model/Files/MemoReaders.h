#pragma once

#include <QString>

#include <functional>
#include <memory>

// Whoever reads a memo's file bit by bit, such as a download, can't go on once it has changed. Saves that can
// wait do so for them; nobody else has to. From any thread.

/// Such a reader is there for as long as the answer lives.
[[nodiscard]] std::shared_ptr<const void> readMemo(const QString &uid);
[[nodiscard]] bool hasMemoReaders(const QString &uid);
/// Calls once, on a thread of the pool, when there is none.
void whenMemoIsUnread(const QString &uid, const std::function<void()> &call);
