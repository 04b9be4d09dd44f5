#pragma once

#include "Platform/Kernel/Error.h"

#include <curl/curl.h>

#include <chrono>

/// Why a transfer has failed; `details` is what libcurl says.
Error errorOfTransfer(CURL *handle, CURLcode code, const QString &details);

/// Tells how long a transfer hasn't moved. libcurl would judge by the speed, and so end slow ones that live.
class Standstill {
public:
    void begin();
    /// To be asked at least every second, with the bytes that have moved since the beginning.
    bool isLongerThan(double seconds, curl_off_t moved);

private:
    curl_off_t m_moved = 0;
    double m_movedAt = 0;
};

/// Tells when to say how far a transfer is. To wake another thread for each piece takes longer than the
/// piece.
class ProgressPace {
public:
    /// To be asked with each piece, and at least every second. The first and the last bytes are always told.
    bool isDue(curl_off_t moved, bool isLast = false);

private:
    curl_off_t m_told = 0;
    std::chrono::steady_clock::time_point m_next;
};
