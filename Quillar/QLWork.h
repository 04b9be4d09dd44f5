#pragma once

#include "Platform/Optional/ZipArchive.h"
#include "Quillar/QLArchive.h"

/// One extraction or addition while it runs: what its handler and the archive's delegate hear, and whether
/// either wants it to stop.
class QLWork {
public:
    static constexpr quint64 chunkSize = 262144;

    QLWork(QLArchive &archive, const ZipArchive::Handler &handler, quint64 total)
        : m_archive(archive)
        , m_handler(handler)
        , m_total(total)
        , m_wantsSizes(archive.delegateWantsSizes()) {}

    quint64 done() const { return m_done; }
    quint64 remaining() const { return m_total - m_done; }
    bool isCancelled() const { return m_stop || m_archive.isCancelled(); }

    /// All data are worked on once more.
    void beginAgain() { m_done = 0; }
    /// Bytes that count for the handler.
    void didProcess(quint64 bytes) { m_done += bytes; }
    /// Bytes that count for the delegate.
    void didWrite(quint64 bytes) { m_unreported += bytes; }
    void didEndChunk(const Error &error = {});
    void didEndData(const Error &error = {});
    /// The last call; answers the result.
    ZipArchive::Result finish(ZipArchive::Result result, const Error &error = {});

private:
    void report(bool finished, const Error &error);
    void reportSizes();

    QLArchive &m_archive;
    const ZipArchive::Handler &m_handler;
    const quint64 m_total;
    const bool m_wantsSizes;
    quint64 m_done = 0;
    quint64 m_unreported = 0;
    int m_chunks = 0;
    bool m_stop = false;
};
