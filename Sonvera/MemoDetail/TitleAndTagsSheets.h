#pragma once

#include "SonveraShared/Model/Recording.h"

class ViewController;

// Sheets that change a memo and save it. Only Cancel and Escape leave it as it was: a sheet that is swiped
// away takes over what was entered. Main thread only.

/// Offers the titles that were given lately. An empty title changes nothing.
void presentTitleSheet(const std::shared_ptr<ViewController> &presenter, const Recording::Pointer &recording);
/// Offers all tags that the user has, which can be deleted there.
void presentTagsSheet(const std::shared_ptr<ViewController> &presenter, const Recording::Pointer &recording);
/// None, one after a while, or one at a date.
void presentReminderSheet(
    const std::shared_ptr<ViewController> &presenter, const Recording::Pointer &recording);
