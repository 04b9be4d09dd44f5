#include "Sonvera/ServiceClients/Box/BoxPieceUpload.h"

#include "Platform/Kernel/DispatchQueue.h"
#include "Sonvera/ServiceClients/FileHashes.h"
#include "Sonvera/ServiceClients/PieceUpload.h"

#include <algorithm>

namespace {
/// Of a file's parts, each of which is read while the one before is sent, and of the whole.
class Digests {
public:
    Digests(const DiskFile &source, qint64 size, qint64 partSize)
        : m_source(source)
        , m_size(static_cast<quint64>(size))
        , m_partSize(static_cast<quint64>(partSize)) {
        readNextPart();
    }
    ~Digests() { m_queue->drain(); }

    /// Null when it can't be read. Parts are asked for in their order, also several times.
    QByteArray ofPart(qint64 offset, Error *error) {
        m_queue->drain();
        const qsizetype index = offset / static_cast<qint64>(m_partSize);
        if (index >= m_parts.size()) {
            fail(error, m_error);
            return {};
        }
        const QByteArray part = m_parts.at(index);
        if (index + 1 == m_parts.size())
            readNextPart();
        return part;
    }
    /// After the last part.
    QByteArray ofWhole() { return m_whole.result(); }

private:
    void readNextPart() {
        const quint64 begin = static_cast<quint64>(m_parts.size()) * m_partSize;
        const quint64 end = std::min(begin + m_partSize, m_size);
        if (begin < end)
            m_queue->async([this, begin, end] { readPart(begin, end); });
    }
    void readPart(quint64 begin, quint64 end) {
        constexpr quint64 step = 1 << 20;
        Sha1 part;
        for (quint64 place = begin; place < end; place += step) {
            const QByteArray bytes = m_source.readAt(place, std::min(step, end - place), &m_error);
            if (bytes.isNull())
                return;
            part.add(bytes);
            m_whole.add(bytes);
        }
        m_parts.append(part.result());
    }

    const DiskFile &m_source;
    const quint64 m_size, m_partSize;
    const std::shared_ptr<DispatchQueue> m_queue = DispatchQueue::serial(u"digests"_s);
    // The queue's while it has something to do.
    Sha1 m_whole;
    QList<QByteArray> m_parts;
    Error m_error;
};
} // namespace

std::optional<BoxFile> uploadInPieces(BoxCalls &calls, const DiskFile &source, const QString &replacedID,
    const BoxFilesRequestBuilder &builder, Error *error, const BoxCalls::Progress &progress) {
    const auto size = static_cast<qint64>(source.size());
    const auto session = calls.ask<QVariantMap>(
        [&](const auto &success, const auto &failure) {
            return replacedID.isNull()
                       ? calls.files().createUploadSession(builder, size, success, failure)
                       : calls.files().createUploadSessionForFileWithID(replacedID, size, success, failure);
        },
        error, progress);
    if (!session)
        return std::nullopt;
    BoxUploadCommit commit = {.sessionID = session->value("id").toString(),
        .builder = builder,
        .isNewVersion = !replacedID.isNull()};
    const qint64 partSize = session->value("part_size").toLongLong();
    if (commit.sessionID.isEmpty() || partSize <= 0) {
        fail(error, Error::url(UrlError::CannotParseResponse));
        return std::nullopt;
    }
    Digests digests(source, size, partSize);
    const auto send = [&](qint64 offset, qint64 length, Error *reason) -> std::optional<qint64> {
        const QByteArray SHA1 = digests.ofPart(offset, reason);
        if (SHA1.isNull())
            return std::nullopt;
        const HttpBodyPiece content = {.file = source.lastingPath(),
            .offset = static_cast<quint64>(offset),
            .length = static_cast<quint64>(length)};
        const QString range = u"%1-%2/%3"_s.arg(offset).arg(offset + length - 1).arg(size);
        const auto part = calls.transfer<QVariantMap>(
            [&](const auto &success) {
                return calls.files().uploadPart(commit.sessionID, content, SHA1, range, success);
            },
            offset, reason, progress);
        if (!part)
            return std::nullopt;
        commit.parts.append(*part);
        return offset + length;
    };
    std::optional<BoxFile> file;
    // The list of all parts goes up like one more: a failure that passes shouldn't cost the whole file.
    const auto sendCommit = [&](qint64, qint64 length, Error *reason) -> std::optional<qint64> {
        file = calls.transfer<BoxFile>(
            [&](const auto &success) { return calls.files().commitUploadSession(commit, success); }, size,
            reason, progress);
        return file ? std::optional(length) : std::nullopt;
    };
    if (PieceUpload{size, partSize, send}.run(error, progress)) {
        commit.SHA1 = digests.ofWhole();
        PieceUpload{1, 1, sendCommit}.run(error, progress);
    }
    if (!file)
        calls.files().abortUploadSession(commit.sessionID);
    return file;
}
