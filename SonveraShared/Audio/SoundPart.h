#pragma once

#include "Platform/Kernel/Url.h"

#include <QVariant>

#include <optional>

/// A stretch of a sound file.
struct SoundPart {
    Url file;
    /// Seconds into the file.
    double from = 0;
    /// Seconds. Nothing: up to the file's end.
    std::optional<double> length = {};
    /// A factor, see AudioFileConverter::gainDBForVolumeBoost(). 0 is no boost, nothing one that isn't chosen
    /// yet.
    std::optional<double> boost = {};
    /// Frames of the file, counted from the part's start, that play without the boost.
    quint64 framesWithoutBoost = 0;
    /// What other versions keep with it.
    QVariantMap otherValues = {};

    bool operator==(const SoundPart &) const = default;

    /// Begins that many seconds later, and ends where it did; the boost begins where it began. The rate is
    /// the file's.
    void cutStart(double seconds, double sampleRate);

    /// As memos' files and the database keep it. Nothing without a file, or where a value has another kind.
    static std::optional<SoundPart> fromStored(const QVariant &stored);
    QVariantMap toStored() const;
};
