#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Object.h"

class DispatchQueue;
class KTNSDataInputStream;

class KTNSStreamDelegate {
public:
    enum Event { OpenCompleted = 1, HasBytesAvailable = 2, ErrorOccurred = 8, EndEncountered = 16 };
    virtual ~KTNSStreamDelegate() = default;
    /// On the thread whose call caused the event; the end that a last read brings comes on the stream's
    /// queue.
    virtual void handleEvent(KTNSDataInputStream *stream, Event event) = 0;
};

/// A stream that one thread feeds while another one reads it.
class KTNSDataInputStream : public Object {
public:
    enum Status { NotOpen = 0, Open = 2, AtEnd = 5, Closed = 6, Failed = 7 };

    void init(const QByteArray &data = {});

    void open();
    void close();
    Status streamStatus() const;
    void setDelegate(const std::weak_ptr<KTNSStreamDelegate> &delegate);
    /// Null, as at first, stands for the main queue.
    void setQueue(const std::shared_ptr<DispatchQueue> &queue);

    /// Answers how many bytes it has copied: what there is, at most `maxLength`.
    qint64 read(char *buffer, qint64 maxLength);
    bool hasBytesAvailable() const;
    QByteArray unreadData() const;
    quint64 totalReadBytes() const;

    void appendData(const QByteArray &data);
    /// True at first. The stream ends when nothing more is coming and everything has been read.
    bool moreDataComing() const;
    void setMoreDataComing(bool moreDataComing);
    Error streamError() const;
    void setStreamError(const Error &error);

private:
    void send(KTNSStreamDelegate::Event event);
    /// Only from Open, so that the end is told once.
    void reachEnd();

    QByteArray m_data;
    quint64 m_totalReadBytes = 0;
    bool m_moreDataComing = true;
    Status m_status = NotOpen;
    Error m_error;
    std::weak_ptr<KTNSStreamDelegate> m_delegate;
    std::shared_ptr<DispatchQueue> m_queue;
};
