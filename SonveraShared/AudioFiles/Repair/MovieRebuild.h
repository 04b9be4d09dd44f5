#pragma once

#include "SonveraShared/AudioFiles/Repair/SalvagedTrack.h"

/// Makes sure that the file has a movie atom with which its sound plays. When it has none, a new one is
/// written from the media data and from what is still good of the old one. False on failure, or when the
/// progress asked to stop.
bool repairMovie(M4AFile &file, SalvagedParts parts, const RepairProgress &progress);
