// Labels: threads
#include "InHouseLibrary/Foundation/Files/KTNSDataInputStream.h"

#include "Platform/Kernel/DispatchQueue.h"

#include <thread>

namespace {
// Events may come from the queue's thread while the test reads them, so both sides take the lock.
// Taking also empties the list, so each expectation covers just what came since the last one.
class Events : public KTNSStreamDelegate {
public:
    void handleEvent(KTNSDataInputStream *, Event event) override {
        const std::lock_guard lock(m_mutex);
        m_events.push_back(event);
    }
    std::vector<int> take() {
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_events, {});
    }

private:
    std::mutex m_mutex;
    std::vector<int> m_events;
};

using testing::ElementsAre;

TEST(KTNSDataInputStreamTest, TellsWhatTheReaderNeedsToKnow) {
    const auto events = std::make_shared<Events>();
    const auto queue = DispatchQueue::serial("stream");
    const auto stream = make<KTNSDataInputStream>();
    stream->setDelegate(events);
    stream->setQueue(queue);
    stream->open();
    EXPECT_THAT(events->take(), ElementsAre(KTNSStreamDelegate::OpenCompleted));
    stream->appendData("abc");
    stream->appendData("de");
    // Two pieces give one event: the reader isn't told again while it hasn't read anything.
    EXPECT_THAT(events->take(), ElementsAre(KTNSStreamDelegate::HasBytesAvailable));
    char buffer[10];
    EXPECT_EQ(stream->read(buffer, 2), 2);
    // The three bytes come from both pieces, "c" from the first and "de" from the second, and
    // fewer than asked for are given without waiting.
    EXPECT_EQ(stream->read(buffer, 10), 3);
    EXPECT_EQ(QByteArray(buffer, 3), "cde");
    // The first read left bytes behind, so the reader is told once more. The second left none.
    EXPECT_THAT(events->take(), ElementsAre(KTNSStreamDelegate::HasBytesAvailable));
    stream->setMoreDataComing(false);
    EXPECT_THAT(events->take(), ElementsAre(KTNSStreamDelegate::EndEncountered));
    EXPECT_EQ(stream->streamStatus(), KTNSDataInputStream::AtEnd);

    const auto whole = make<KTNSDataInputStream>("x");
    whole->setDelegate(events);
    whole->setQueue(queue);
    // Said before opening and with a byte still unread, so the end may be told only after the
    // read.
    whole->setMoreDataComing(false);
    whole->open();
    whole->read(buffer, 1);
    queue->drain();
    EXPECT_THAT(events->take(), ElementsAre(1, 2, 16));
}

TEST(KTNSDataInputStreamTest, IsFedWhileItIsRead) {
    const auto stream = make<KTNSDataInputStream>();
    stream->open();
    std::thread producer([&] {
        // Each number is followed by a space, so splitting at spaces gives the 2000 numbers and an
        // empty part at the end.
        for (int index = 0; index < 2000; ++index)
            stream->appendData(QByteArray::number(index) + ' ');
        stream->setMoreDataComing(false);
    });
    QByteArray received;
    // The order matters. Once moreDataComing() is false, the producer has added its last piece, so
    // the second test sees all that is left. The other way round, a piece added between the two
    // tests could be missed.
    while (stream->moreDataComing() || stream->hasBytesAvailable()) {
        char buffer[100];
        // A read may fill just part of the buffer, so the returned count decides what is appended.
        received.append(buffer, stream->read(buffer, sizeof buffer));
    }
    producer.join();
    EXPECT_EQ(received.split(' ').size(), 2001);
    EXPECT_TRUE(received.endsWith("1998 1999 "));
    EXPECT_EQ(stream->totalReadBytes(), static_cast<quint64>(received.size()));
}
} // namespace
