#pragma once

namespace Theme {

/// Whether texts and signs stand out more than usual, for who sees badly. Main thread only.
bool hasHighContrast();
/// Widgets hear of it with the next setAppearance().
void setHighContrast(bool isHigh);

} // namespace Theme
