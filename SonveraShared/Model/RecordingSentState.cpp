// What was sent of a memo, so that nothing else goes when sent memos are deleted.

#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Kernel/ThreadRules.h"
#include "SonveraShared/AudioFiles/BookmarkArchive.h"
#include "SonveraShared/Model/Recording.h"

#include <QCryptographicHash>

#include <openssl/evp.h>

QByteArray Recording::stateOfNotes(Error *error) {
    expectOtherThread();
    const auto loaded = loadedBookmarks();
    Error problem = loaded ? Error() : Error::cocoa(CocoaError::FileReadUnknown, currentURL().path());
    const SVTranscription words = transcription(&problem);
    if (problem) {
        fail(error, problem);
        return {};
    }
    QCryptographicHash hash(QCryptographicHash::Sha256);
    const auto bookmarks = bookmarkListOf(*loaded);
    hash.addData(bookmarks->VTTStringForDuration(0).toUtf8());
    for (const auto &bookmark : bookmarks->bookmarks())
        hash.addData(QByteArray::number(bookmark->imageData().size()));
    hash.addData(words.VTTString().toUtf8());
    hash.addData(QByteArray::number(duration(), 'f', 1));
    return hash.result();
}

QByteArray Recording::stateOfSound(const Url &file, Error *error) {
    const auto sound = AudioFileReader::open(file.path(), error);
    // Five times as fast as Qt's.
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> hash(EVP_MD_CTX_new(), &EVP_MD_CTX_free);
    if (!sound || !EVP_DigestInit_ex(hash.get(), EVP_sha256(), nullptr))
        return {};
    for (qint64 packet = 0; packet < sound->packetCount(); ++packet) {
        const QByteArray bytes = sound->storedPacket(packet, error);
        if (bytes.isNull())
            return {};
        EVP_DigestUpdate(hash.get(), bytes.constData(), size_t(bytes.size()));
    }
    QByteArray state(EVP_MAX_MD_SIZE, Qt::Uninitialized);
    unsigned size = 0;
    EVP_DigestFinal_ex(hash.get(), reinterpret_cast<uchar *>(state.data()), &size);
    return state.first(size);
}

void Recording::setSent(const QByteArray &state) {
    setDownloaded(true);
    noteSentState(state);
}

void Recording::noteSentState(const QByteArray &state) {
    change(&RecordingRow::sentState, state, u"sentState"_s, Row);
}

bool Recording::isAsSent() {
    const QByteArray sent = value(&RecordingRow::sentState);
    // Whoever has the file may be changing it.
    const MemoFileLock::Hold hold = sent.isEmpty() ? nullptr : m_fileLock->takeIfFree();
    if (!hold || !downloaded() || containsSourceFileDescriptions())
        return false;
    Error error;
    QByteArray state = stateOfNotes(&error);
    const auto isAsBefore = [&] { return !state.isEmpty() && sent.startsWith(state); };
    if (isAsBefore())
        state += stateOfSound(currentURL(), &error);
    const bool isSame = isAsBefore() && state.size() == sent.size();
    // It won't be so again, and needn't be read for it at each look.
    if (!isSame && !error)
        noteSentState({});
    return isSame && !error;
}
