#pragma once

#include <memory>

class RecordingList;

/// Titles that neither a memo nor the trash has any more are no longer offered, and stand in none of the
/// files that were kept for them. Nor are tags that no memo has. Not for the main thread.
void forgetGoneTitles(const std::shared_ptr<RecordingList> &list);
