#pragma once

#include "MPEG4/Box.h"

class DiskFile;
class Error;

/// Programs that write while they record, and those that save what is streamed, spread a track's samples over
/// fragments behind the movie. This puts them all into the movie's own tables, so that it needs the fragments
/// no longer. False, and the movie as it was, when that can't be done; an error only where they can't be
/// read.
bool joinFragments(Box &movie, const DiskFile &file, ReadingBudget &budget, Error *error);

/// Boxes at the top of a file that only fragments need.
bool isOfFragments(BoxType type);
