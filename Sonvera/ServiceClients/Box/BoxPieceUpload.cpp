#include "Sonvera/ServiceClients/Box/BoxPieceUpload.h"

#include "Platform/Kernel/DispatchQueue.h"
#include "Sonvera/ServiceClients/FileHashes.h"
#include "Sonvera/ServiceClients/PieceUpload.h"

#include <algorithm>
#include <atomic>

namespace {
/// With one, the line would be idle while the service checks it.
constexpr int partsAtATime = 4;

/// Sends the parts of a file side by side, and reads the SHA-1 of the whole meanwhile. The first failure ends
/// all of it.
class PartsUpload {
public:
    PartsUpload(
        BoxCalls &calls, const DiskFile &source, qint64 size, qint64 partSize, BoxUploadCommit &commit)
        : m_calls(calls)
        , m_source(source)
        , m_size(size)
        , m_partSize(partSize)
        , m_commit(commit) {}

    /// Gives the commit its parts and its SHA-1.
    bool run(Error *error, const BoxCalls::Progress &progress) {
        QList<BoxCalls::Progress> lanes;
        for (int lane = 0; lane < partsAtATime; ++lane) {
            // One that had finished would hear of no cancel.
            lanes << make<PlatformProgress>(m_size + 1);
            m_work->addChild(lanes.last(), 0);
        }
        const auto show = [&](const Change &) {
            const std::lock_guard lock(m_mutex);
            qint64 sent = 0;
            for (const auto &lane : std::as_const(lanes))
                sent += lane->completedUnitCount();
            progress->setCompletedUnitCount(sent);
        };
        progress->setCancellationHandler([work = m_work] { work->cancel(); });
        const auto queue = DispatchQueue::concurrent(u"Box parts"_s);
        queue->async([this] { m_commit.SHA1 = digestOf(0, m_size); });
        for (const auto &lane : std::as_const(lanes))
            queue->async([&] {
                const Observation showing = lane->observe(u"completedUnitCount"_s, show);
                sendParts(lane);
            });
        queue->drain();
        progress->setCancellationHandler({});
        if (m_work->isCancelled())
            return fail(error, m_error ? m_error : Error::url(UrlError::Cancelled));
        m_commit.parts = m_parts.values();
        return true;
    }

private:
    /// Those that no other lane has taken.
    void sendParts(const BoxCalls::Progress &lane) {
        for (qint64 sent = 0, offset; (offset = m_nextOffset.fetch_add(m_partSize)) < m_size;) {
            const qint64 length = std::min(m_partSize, m_size - offset);
            const QByteArray SHA1 = digestOf(offset, length);
            if (SHA1.isNull())
                return;
            const HttpBodyPiece content = {.file = m_source.lastingPath(),
                .offset = static_cast<quint64>(offset),
                .length = static_cast<quint64>(length)};
            const QString range = u"%1-%2/%3"_s.arg(offset).arg(offset + length - 1).arg(m_size);
            std::optional<QVariantMap> part;
            const auto send = [&](qint64, qint64, Error *reason) {
                part = m_calls.transfer<QVariantMap>(
                    [&](const auto &success) {
                        return m_calls.files().uploadPart(m_commit.sessionID, content, SHA1, range, success);
                    },
                    sent, reason, lane);
                return part ? std::optional(length) : std::nullopt;
            };
            if (Error error; !PieceUpload{length, length, send}.run(&error, lane))
                return giveUp(error);
            sent += length;
            const std::lock_guard lock(m_mutex);
            m_parts.insert(offset, *part);
        }
    }

    /// Null when the upload is given up.
    QByteArray digestOf(qint64 offset, qint64 length) {
        constexpr qint64 step = 256 << 10;
        QByteArray bytes;
        Sha1 digest;
        for (qint64 done = 0; done < length; done += step) {
            bytes.resize(std::min(step, length - done));
            if (Error error;
                !m_source.readAt(quint64(offset + done), bytes.data(), size_t(bytes.size()), &error))
                giveUp(error);
            if (m_work->isCancelled())
                return {};
            digest.add(bytes);
        }
        return digest.result();
    }

    void giveUp(const Error &error) {
        {
            const std::lock_guard lock(m_mutex);
            if (!m_error)
                m_error = error;
        }
        m_work->cancel();
    }

    BoxCalls &m_calls;
    const DiskFile &m_source;
    const qint64 m_size, m_partSize;
    BoxUploadCommit &m_commit;
    /// Cancelled by the user, or by a failure.
    const BoxCalls::Progress m_work = make<PlatformProgress>(-1);
    std::atomic<qint64> m_nextOffset = 0;
    std::mutex m_mutex;
    // Guarded by the mutex.
    /// The service's answers, by offset.
    QMap<qint64, QVariant> m_parts;
    Error m_error;
};
} // namespace

std::optional<BoxFile> uploadInPieces(BoxCalls &calls, const DiskFile &source, const QString &replacedID,
    const BoxFilesRequestBuilder &builder, Error *error, const BoxCalls::Progress &progress) {
    const auto length = source.size(error);
    if (!length)
        return std::nullopt;
    const auto size = static_cast<qint64>(*length);
    std::optional<QVariantMap> session;
    const auto begin = [&](Error *reason) {
        session = calls.ask<QVariantMap>(
            [&](const auto &success, const auto &failure) {
                return replacedID.isNull()
                           ? calls.files().createUploadSession(builder, size, success, failure)
                           : calls.files().createUploadSessionForFileWithID(
                                 replacedID, size, success, failure);
            },
            reason, progress);
        return session.has_value();
    };
    if (!PieceUpload::tryAgain(begin, error, progress))
        return std::nullopt;
    BoxUploadCommit commit = {.sessionID = session->value("id").toString(),
        .builder = builder,
        .isNewVersion = !replacedID.isNull()};
    const qint64 partSize = session->value("part_size").toLongLong();
    if (commit.sessionID.isEmpty() || partSize <= 0) {
        fail(error, Error::url(UrlError::CannotParseResponse));
        return std::nullopt;
    }
    std::optional<BoxFile> file;
    // The list of all parts goes up like one more: a failure that passes shouldn't cost the whole file.
    const auto sendCommit = [&](Error *reason) {
        file = calls.transfer<BoxFile>(
            [&](const auto &success) { return calls.files().commitUploadSession(commit, success); }, size,
            reason, progress);
        return file.has_value();
    };
    if (PartsUpload(calls, source, size, partSize, commit).run(error, progress))
        PieceUpload::tryAgain(sendCommit, error, progress);
    if (!file)
        calls.files().abortUploadSession(commit.sessionID);
    return file;
}
