#pragma once

namespace Theme {

/// How much larger than usual texts are. What is large already grows less. Main thread only.
double textScale();
/// Kept within what rows and bars have room for. Widgets hear of it with the next setAppearance().
void setTextScale(double scale);
/// The height of what is usually `height` high, when its texts, together `texts` high, are larger.
int heightFor(int height, int texts);

} // namespace Theme
