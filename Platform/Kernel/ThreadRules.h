#pragma once

/// For functions that belong to the main thread, or that may wait and so don't, where a mistake costs most.
/// In debug builds, these end the program when the caller is on the wrong thread, and name the function.
#ifdef NDEBUG
inline void expectMainThread() {}
inline void expectOtherThread() {}
#else
void expectMainThread(const char *function = __builtin_FUNCTION());
void expectOtherThread(const char *function = __builtin_FUNCTION());
#endif
