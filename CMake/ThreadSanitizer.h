#pragma once

// Before Qt changes shared data in place, it reads the number of owners without ordering. The processor gives
// the order all the same, but the thread sanitizer doesn't know that and would report every shared QString
// and QList.
#ifdef __cplusplus
#include <atomic>
#define memory_order_relaxed memory_order_seq_cst
#endif
