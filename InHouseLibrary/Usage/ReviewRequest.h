#pragma once

// When the user may be asked for a review in the store that offers the program. Without a store, nobody ever
// is. Main thread only.

bool KT_needsAskUserForReview();
/// The same, but mostly false, so that not everybody is asked at once.
bool KT_needsRandomAskUserForReview();
/// For a while nobody asks again.
void KT_didAskUserForReview();
/// Opens the store's page for reviews.
void KT_requestReview();
