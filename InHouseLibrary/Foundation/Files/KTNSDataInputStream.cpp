#include "InHouseLibrary/Foundation/Files/KTNSDataInputStream.h"

#include "Platform/Kernel/DispatchQueue.h"

#include <algorithm>

void KTNSDataInputStream::init(const QByteArray &data) {
    m_data = data;
}

void KTNSDataInputStream::open() {
    bool hasBytes, isOver;
    {
        const std::lock_guard lock(monitor());
        if (m_status != NotOpen)
            return;
        m_status = Open;
        hasBytes = !m_data.isEmpty();
        isOver = !hasBytes && !m_moreDataComing;
    }
    send(KTNSStreamDelegate::OpenCompleted);
    if (hasBytes)
        send(KTNSStreamDelegate::HasBytesAvailable);
    else if (isOver)
        reachEnd();
}

void KTNSDataInputStream::close() {
    const std::lock_guard lock(monitor());
    m_status = Closed;
}

KTNSDataInputStream::Status KTNSDataInputStream::streamStatus() const {
    const std::lock_guard lock(monitor());
    return m_status;
}

void KTNSDataInputStream::setDelegate(const std::weak_ptr<KTNSStreamDelegate> &delegate) {
    const std::lock_guard lock(monitor());
    m_delegate = delegate;
}

void KTNSDataInputStream::setQueue(const std::shared_ptr<DispatchQueue> &queue) {
    const std::lock_guard lock(monitor());
    m_queue = queue;
}

qint64 KTNSDataInputStream::read(char *buffer, qint64 maxLength) {
    qint64 count;
    bool hasMore, isOver;
    std::shared_ptr<DispatchQueue> queue;
    {
        const std::lock_guard lock(monitor());
        count = std::clamp<qint64>(maxLength, 0, m_data.size());
        std::copy_n(m_data.constData(), count, buffer);
        m_data.remove(0, count);
        m_totalReadBytes += static_cast<quint64>(count);
        hasMore = m_status == Open && !m_data.isEmpty();
        isOver = m_status == Open && m_data.isEmpty() && !m_moreDataComing;
        queue = m_queue ? m_queue : DispatchQueue::main();
    }
    if (hasMore)
        send(KTNSStreamDelegate::HasBytesAvailable);
    else if (isOver)
        queue->async([stream = sharedFrom(this)] { stream->reachEnd(); });
    return count;
}

bool KTNSDataInputStream::hasBytesAvailable() const {
    const std::lock_guard lock(monitor());
    return !m_data.isEmpty();
}

QByteArray KTNSDataInputStream::unreadData() const {
    const std::lock_guard lock(monitor());
    return m_data;
}

quint64 KTNSDataInputStream::totalReadBytes() const {
    const std::lock_guard lock(monitor());
    return m_totalReadBytes;
}

void KTNSDataInputStream::appendData(const QByteArray &data) {
    {
        const std::lock_guard lock(monitor());
        if (m_status == Closed)
            return;
        const bool wasEmpty = m_data.isEmpty();
        m_data.append(data);
        if (!wasEmpty || data.isEmpty() || m_status != Open)
            return;
    }
    send(KTNSStreamDelegate::HasBytesAvailable);
}

bool KTNSDataInputStream::moreDataComing() const {
    const std::lock_guard lock(monitor());
    return m_moreDataComing;
}

void KTNSDataInputStream::setMoreDataComing(bool moreDataComing) {
    {
        const std::lock_guard lock(monitor());
        if (std::exchange(m_moreDataComing, moreDataComing) == moreDataComing || moreDataComing ||
            !m_data.isEmpty())
            return;
    }
    reachEnd();
}

Error KTNSDataInputStream::streamError() const {
    const std::lock_guard lock(monitor());
    return m_error;
}

void KTNSDataInputStream::setStreamError(const Error &error) {
    {
        const std::lock_guard lock(monitor());
        m_error = error;
        if (m_status != Closed)
            m_status = Failed;
    }
    if (error)
        send(KTNSStreamDelegate::ErrorOccurred);
}

void KTNSDataInputStream::send(KTNSStreamDelegate::Event event) {
    std::shared_ptr<KTNSStreamDelegate> delegate;
    {
        const std::lock_guard lock(monitor());
        delegate = m_delegate.lock();
    }
    if (delegate)
        delegate->handleEvent(this, event);
}

void KTNSDataInputStream::reachEnd() {
    {
        const std::lock_guard lock(monitor());
        if (m_status != Open)
            return;
        m_status = AtEnd;
    }
    send(KTNSStreamDelegate::EndEncountered);
}
