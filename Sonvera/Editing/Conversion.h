#pragma once

#include "SonveraShared/Model/RecordingList.h"

/// What becomes of a memo's sound: all of it or a part, in another form. Main thread only.
struct Conversion {
    /// Seconds of the memo.
    struct Part {
        double start = 0, end = 0;
        /// What is around it is used instead.
        bool isExcluded = false;
    };
    /// Without one, all is used.
    std::optional<Part> part;
    /// Rates, pitch and format. Whose the files are is decided here.
    RecordingMergeOptions options;

    /// Empty where nothing would be left.
    QList<MemoRange> ranges(const Recording::Pointer &memo) const;
    /// How long the result will be, in seconds.
    double length(const Recording &memo) const;
    /// How large it will be in bytes, roughly.
    quint64 size(const Recording &memo) const;

    /// Whether the memo is one file that already is what it would become.
    bool leavesAsItIs(const Recording::Pointer &memo) const;

    // Both begin the work and return. False or null when it can't begin; the memo then stays as it is.
    /// The memo gets the new sound once it's finished, with the bookmarks and the transcript that belong to
    /// it.
    bool replace(const Recording::Pointer &memo) const;
    /// A new memo gets it, and is answered.
    Recording::Pointer copy(const Recording::Pointer &memo, RecordingList &list) const;

private:
    Part partOf(const Recording &memo) const;
};
