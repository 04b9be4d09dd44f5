/*
 * Writes file sizes and durations as short texts, choosing the layout from the size of the value.
 */
#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"

#include "Platform/Formats/NumberText.h"
#include "Platform/Kernel/Format.h"

#include <cmath>

namespace {
qint64 wholeSeconds(double seconds) {
    // Converting a double outside the range of qint64 is undefined, hence the limit and the test
    // for NaN. The sign is dropped here and put back by stringFromTimeInterval.
    return std::isnan(seconds) ? 0 : qint64(std::min(std::fabs(seconds), 1e15));
}
} // namespace

QString KTNSNumberFormatter::stringFromFileSize(quint64 size) {
    struct Row {
        quint64 below;
        double unit;
        int fractionDigits;
        const char *text;
    };
    const double kilobyte = 1024, megabyte = 1024 * kilobyte, gigabyte = 1024 * megabyte;
    // The limits are decimal but the units binary, so the number stays below 1000 up to the last
    // row: 999999 bytes are about 977 KB, and 1000000 bytes are already shown in MB.
    const Row rows[] = {
        {1000, 1, 0, "%@ B"},
        {10000, kilobyte, 1, "%@ KB"},
        {1000000, kilobyte, 0, "%@ KB"},
        {10000000, megabyte, 1, "%@ MB"},
        {1000000000, megabyte, 0, "%@ MB"},
    };
    for (const Row &row : rows)
        if (size < row.below)
            return format(row.text, NumberText::decimal(double(size) / row.unit, 0, row.fractionDigits));
    return format("%@ GB", NumberText::decimal(double(size) / gigabyte, 0, 1));
}

QString KTNSNumberFormatter::stringFromTimeInterval(double seconds, double paddingForMaximalTimeInterval) {
    const qint64 whole = wholeSeconds(seconds), widest = wholeSeconds(paddingForMaximalTimeInterval);
    const qint64 hours = whole / 3600, minutes = whole % 3600 / 60, rest = whole % 60;
    // The wider of the two decides: 75 seconds padded for 3725 become "0:01:15", and padded for
    // 600 they become "01:15".
    const qint64 mostHours = std::max(hours, widest / 3600);
    const QString text = mostHours >= 10        ? format("%.2d:%.2d:%.2d", hours, minutes, rest)
                         : mostHours >= 1       ? format("%d:%.2d:%.2d", hours, minutes, rest)
                         : widest % 3600 >= 600 ? format("%.2d:%.2d", minutes, rest)
                                                : format("%d:%.2d", minutes, rest);
    return seconds < 0 ? u'-' + text : text;
}
