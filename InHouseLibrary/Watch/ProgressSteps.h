#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"

// For a progress whose work is a step with a progress of its own, which isn't the end of it: a transfer may
// fail after its last byte, and a request is done when it was answered.

/// The progress shows how far the step is.
void showStep(const KTNSProgress::Pointer &progress, const KTNSProgress::Pointer &step);
/// The progress shows the step, ends as that ends, and cancels it.
void endWithStep(const KTNSProgress::Pointer &progress, const KTNSProgress::Pointer &step);
/// Why a progress that has stopped isn't complete; an empty error if it is.
Error failureOf(const KTNSProgress::Pointer &progress);
