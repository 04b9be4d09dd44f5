#pragma once

#include "Platform/Kernel/Url.h"

#include <QImage>

class KTAVMovieUtilities {
public:
    /// A picture from the movie that shows something, rather than its black beginning. Null for a file that
    /// is no movie. Takes a while: not for the main thread.
    static QImage thumbnailForMovieAtURL(const Url &url);
};
