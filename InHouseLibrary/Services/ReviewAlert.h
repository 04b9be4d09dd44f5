#pragma once

#include <memory>

class ViewController;

/// Asks the user for a review if it's time for that, and a good moment. Answers whether it's time. Main
/// thread.
bool KT_askUserForReviewIfNeeded(const std::shared_ptr<ViewController> &controller);
