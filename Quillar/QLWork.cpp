#include "Quillar/QLWork.h"

void QLWork::didEndChunk(const Error &error) {
    report(false, error);
    if (++m_chunks % 100 == 0)
        reportSizes();
    ql_sleep(m_archive.throttleThreadSleepTime());
}

void QLWork::didEndData(const Error &error) {
    report(false, error);
    reportSizes();
}

ZipArchive::Result QLWork::finish(ZipArchive::Result result, const Error &error) {
    if (result == ZipArchive::Cancelled)
        m_archive.didCancel();
    report(true, error);
    return result;
}

void QLWork::report(bool finished, const Error &error) {
    if (m_handler)
        m_handler(m_done, m_total, finished, m_stop, error);
}

void QLWork::reportSizes() {
    if (m_wantsSizes)
        m_archive.didUpdateBytesWritten(m_unreported);
    m_unreported = 0;
}
