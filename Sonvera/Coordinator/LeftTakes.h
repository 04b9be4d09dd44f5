#pragma once

namespace TakeNotes {
/// No scan takes what a crash has cut off for new memos, or deletes memos that lack it, before finishAll()
/// has ended. For whoever is about to load the memos; not for the main thread.
void keepFilesFromScans();
} // namespace TakeNotes
