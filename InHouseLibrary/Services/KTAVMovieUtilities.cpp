#include "InHouseLibrary/Services/KTAVMovieUtilities.h"

#include "InHouseLibrary/Interface/Images/KTUIImageUtilities.h"
#include "Platform/Audio/MovieReader.h"

#include <QTransform>

#include <cmath>

namespace {
constexpr int MostFrames = 5, Steps = 20;
/// What comes before is often a title.
constexpr double LongMovie = 20, FirstTimeOfLongMovie = 3;
/// Of one colour, from 0 to 1: a picture with less contrast shows nothing.
constexpr float LeastContrast = 0.2F;

bool showsSomething(const QImage &frame) {
    // A part of the pixels tells as much.
    const QImage some = frame.scaled(frame.size().boundedTo({320, 320}));
    const QList<float> range = KTUIImageUtilities::rgbaMinMaxForImage(some);
    for (qsizetype color = 0; color < 3; ++color)
        if (range.value(2 * color + 1) - range.value(2 * color) > LeastContrast)
            return true;
    return false;
}

/// In quarters of a full turn, clockwise.
int quartersOf(double angle) {
    const auto isNear = [angle](double other) { return std::abs(angle - other) < 1; };
    return isNear(0) ? 0 : isNear(M_PI_2) ? 1 : isNear(-M_PI_2) ? 3 : 2;
}
} // namespace

QImage KTAVMovieUtilities::thumbnailForMovieAtURL(const Url &url) {
    const auto movie = MovieReader::open(url.path());
    if (!movie)
        return {};
    const double duration = movie->durationSeconds(), step = duration / Steps;
    double time = duration > LongMovie ? std::max(step, FirstTimeOfLongMovie) : step;
    QImage frame = movie->frameAt(time);
    for (int count = 1; count < MostFrames && !frame.isNull() && !showsSomething(frame); ++count) {
        time += step;
        if (time > duration)
            break;
        frame = movie->frameAt(time);
    }
    return frame.transformed(QTransform().rotate(90 * quartersOf(movie->rotation())));
}
