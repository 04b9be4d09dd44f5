#pragma once

#include "Platform/Kernel/Error.h"

#include <QImage>

#include <memory>

/// The pictures of a movie. One thread at a time.
class MovieReader {
public:
    /// Null for a file without moving pictures.
    static std::unique_ptr<MovieReader> open(const QString &path, Error *error = nullptr);
    ~MovieReader();

    double durationSeconds() const;
    /// How far the pictures are to be turned clockwise, in radians.
    double rotation() const;
    /// A picture that can be had quickly, at or before that time, but later than the last; else the next one.
    /// Null when there is none. Its pixels are square.
    QImage frameAt(double seconds);

private:
    struct Private;
    explicit MovieReader(std::unique_ptr<Private> d);
    std::unique_ptr<Private> d;
};
