#include "Platform/Linux/FreedMemory.h"

#include <malloc.h>

void giveFreedMemoryBack() {
    // With less kept, what a decoder and a transfer need would go back and forth for each file.
    constexpr int largeBytes = 1 << 20, keptBytes = 2 << 20, mostArenas = 8;
    mallopt(M_MMAP_THRESHOLD, largeBytes);
    mallopt(M_TRIM_THRESHOLD, keptBytes);
    mallopt(M_ARENA_MAX, mostArenas);
}
