#include "Sonvera/ServiceClients/Box/BoxPieceUpload.h"

#include "Sonvera/ServiceClients/PieceUpload.h"

#include <QCryptographicHash>

namespace {
/// Of a file's parts and, once all have been read in their order, of the whole.
class Digests {
public:
    explicit Digests(const DiskFile &source)
        : m_source(source) {}

    /// Null when the part can't be read.
    QByteArray ofPart(qint64 offset, qint64 length, Error *error) {
        QCryptographicHash part(QCryptographicHash::Sha1);
        QByteArray bytes(1 << 20, Qt::Uninitialized);
        for (const qint64 end = offset + length; offset < end; offset += bytes.size()) {
            bytes.resize(std::min<qint64>(bytes.size(), end - offset));
            if (!m_source.readAt(
                    static_cast<quint64>(offset), bytes.data(), static_cast<size_t>(bytes.size()), error))
                return {};
            part.addData(bytes);
            // A part that is sent again was read before.
            if (offset == m_place) {
                m_whole.addData(bytes);
                m_place += bytes.size();
            }
        }
        return part.result();
    }
    QByteArray ofWhole() const { return m_whole.result(); }

private:
    const DiskFile &m_source;
    QCryptographicHash m_whole{QCryptographicHash::Sha1};
    qint64 m_place = 0;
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
    Digests digests(source);
    const auto send = [&](qint64 offset, qint64 length, Error *reason) -> std::optional<qint64> {
        const QByteArray SHA1 = digests.ofPart(offset, length, reason);
        if (SHA1.isNull())
            return std::nullopt;
        const HttpBodyPiece content = {.file = source.lastingPath(),
            .offset = static_cast<quint64>(offset),
            .length = static_cast<quint64>(length)};
        const QString range = QStringLiteral("%1-%2/%3").arg(offset).arg(offset + length - 1).arg(size);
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
    if (PieceUpload{size, partSize, send}.run(error, progress)) {
        commit.SHA1 = digests.ofWhole();
        file = calls.transfer<BoxFile>(
            [&](const auto &success) { return calls.files().commitUploadSession(commit, success); }, size,
            error, progress);
    }
    if (!file)
        calls.files().abortUploadSession(commit.sessionID);
    return file;
}
