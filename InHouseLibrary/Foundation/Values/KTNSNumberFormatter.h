#pragma once

#include <QString>

/// Texts for file sizes and durations.
class KTNSNumberFormatter {
public:
    /// In B, KB, MB or GB; a KB has 1024 bytes.
    static QString stringFromFileSize(quint64 size);
    /// "1:15" or "1:02:05", as wide as the text of `maximalTimeInterval` is.
    static QString stringFromTimeInterval(double seconds, double paddingForMaximalTimeInterval = 0);
};
