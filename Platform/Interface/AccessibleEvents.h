#pragma once

/// Passes on what screen readers are told, without what nobody may hear: the text of password fields; and not
/// faster than it can be said: a name only when it is another, a value once a second.
void filterAccessibleEvents();
