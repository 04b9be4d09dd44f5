#pragma once

#include "Platform/Kernel/Error.h"

#include <curl/curl.h>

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
