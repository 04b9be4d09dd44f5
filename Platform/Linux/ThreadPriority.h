#pragma once

/// From now on the calling thread, and those that it starts, give way to all others: with the processor and
/// with the disk. There is no way back.
void lowerThreadPriority();
