#pragma once

#include "SonveraShared/Model/Recording.h"

/// What other programs get beside a memo's own file: temporary files with its bookmarks, their pictures, and
/// its transcript. Without room for all of them, there is an error, and the rest comes.
QList<Url> temporaryResourcesOf(Recording &recording, Error *error);
