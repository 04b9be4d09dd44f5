#pragma once

/// Keeps the program off a desktop bus that doesn't answer: Qt connects to both on the main thread, and would
/// wait half a minute for each. Call it before the first use of either; it takes two seconds at most. Such a
/// bus then counts as failing, not as absent, until the program ends.
void avoidSilentBuses();
