#pragma once

#include <functional>
#include <memory>

/// Alerts of what the user doesn't wait for: they come once they cover nothing that mustn't be covered, such
/// as a recording. Main thread.
namespace LateAlerts {
/// None comes until the answer has gone.
[[nodiscard]] std::shared_ptr<const void> holdBack();
/// At once where nobody holds them back.
void present(const std::function<void()> &show);
} // namespace LateAlerts
