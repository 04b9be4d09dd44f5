/*
 * Notes each thread's locks as bits, so that a debug build stops when they are taken out of order.
 */
#include "SonveraShared/Model/MemoMutex.h"

#ifndef NDEBUG

#include <QtGlobal>

namespace {
/// A bit for each that this thread has.
thread_local unsigned taken = 0;
} // namespace

void willTake(MemoLock lock) {
    // With Notes held (0x80), taking Values gives 0x80 >> 6 = 2, which is fatal.
    if (const unsigned later = taken >> unsigned(lock))
        qFatal("A memo's lock %d is taken by a thread that has one of those from there on (%x)", int(lock),
            later << unsigned(lock));
}

void noteTaken(MemoLock lock) {
    taken |= 1U << unsigned(lock);
}

void noteReleased(MemoLock lock) {
    taken &= ~(1U << unsigned(lock));
}

#endif
