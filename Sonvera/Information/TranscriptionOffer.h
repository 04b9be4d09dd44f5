#pragma once

#include "Platform/Interface/ViewController.h"

/// Asks a user of an older version, who has memos transcribed automatically by a service that can't do it
/// here, whether the one that suits this user may take over. What it lacks is then downloaded in the
/// background. Without an answer, or when the download breaks off, the offer stays open. The completion comes
/// once that is answered, or at once where there is nothing to ask. Main thread.
void offerTranscription(
    const std::shared_ptr<ViewController> &presenter, const std::function<void()> &completion);
