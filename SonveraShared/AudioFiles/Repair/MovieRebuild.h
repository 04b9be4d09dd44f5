#pragma once

#include "SonveraShared/AudioFiles/Repair/M4AFile.h"

/// Makes sure that the file has a movie atom with which its sound plays. When it has none, a new one is
/// written from the media data and from those tracks of the old one that are still good. Takes 8000 units.
/// False on failure, or when the progress asked to stop.
bool MP4FileFindAndRepairAtom_moov(MP4File_s &file, Progress_s *parent);
