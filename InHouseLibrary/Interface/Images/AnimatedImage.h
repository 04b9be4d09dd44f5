#pragma once

#include <QImage>
#include <QList>

/// Pictures that follow each other, each shown for a time of its own.
struct AnimatedImage {
    struct Frame {
        QImage image;
        double seconds = 0;
    };
    QList<Frame> frames;

    double duration() const {
        double seconds = 0;
        for (const Frame &frame : frames)
            seconds += frame.seconds;
        return seconds;
    }
};
