#pragma once

#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Network/HttpTransfer.h"

/// What a browser gets for an address, in the end.
inline QByteArray browse(const QString &address) {
    QByteArray page;
    Semaphore ended;
    HttpTransfer::create(
        {.request = {.url = Url::fromString(address)}}, {.finished =
                                                                [&](const Error &, const QByteArray &data) {
                                                                    page = data;
                                                                    ended.signal();
                                                                }})
        ->resume();
    ended.wait();
    return page;
}
