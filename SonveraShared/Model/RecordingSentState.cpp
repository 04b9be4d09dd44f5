// What was sent of a memo, so that nothing else goes when sent memos are deleted.

#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Kernel/ThreadRules.h"
#include "SonveraShared/AudioFiles/BookmarkArchive.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/SentState.h"

#include <QCryptographicHash>

#include <openssl/evp.h>

namespace {
constexpr auto stateKind = QCryptographicHash::Sha256;

QByteArray stateOf(const BookmarkList &bookmarks, const QString &words, double duration) {
    QCryptographicHash hash(stateKind);
    hash.addData(bookmarks.VTTStringForDuration(0).toUtf8());
    for (const auto &bookmark : bookmarks.bookmarks())
        hash.addData(QByteArray::number(bookmark->imageData().size()));
    hash.addData(words.toUtf8());
    hash.addData(QByteArray::number(duration, 'f', 1));
    return hash.result();
}

/// Formats differ in where they break lines.
QString textOf(const SVTranscription &words) {
    return words.formattedString().simplified();
}

QByteArray notesIn(const Url &file) {
    const auto holder = RecordingFile::recordingFileWithURL(file);
    const auto bookmarks = holder->loadBookmarksAndReturnError();
    const auto words = holder->loadTranscriptionAndReturnError();
    return stateOf(bookmarks ? *bookmarks : *BookmarkList::listWithBookmarks({}),
        textOf(SVTranscription::transcriptionWithMP4Subtitle(words)), 0);
}
} // namespace

QByteArray Recording::stateOfNotes(Error *error) {
    expectOtherThread();
    const auto loaded = loadedBookmarks();
    Error problem = loaded ? Error() : Error::cocoa(CocoaError::FileReadUnknown, currentURL().path());
    const SVTranscription words = transcription(&problem);
    if (problem) {
        fail(error, problem);
        return {};
    }
    return stateOf(*bookmarkListOf(*loaded), words.VTTString(), duration());
}

QByteArray stateOfOwnNotes(Recording &memo, Error *error) {
    if (memo.stateOfNotes(error).isEmpty())
        return {};
    const bool isTyped = memo.transcriptionType() & Recording::EditedTranscription;
    return stateOf(*memo.bookmarks(), isTyped ? textOf(memo.transcription()) : QString(), memo.duration());
}

QByteArray stateOfNames(const Recording &memo) {
    return QCryptographicHash::hash((memo.title() + u'\n' + memo.tags()).toUtf8(), stateKind);
}

bool hasNamesOf(const Recording &memo, const QByteArray &sentState) {
    const qsizetype size = QCryptographicHash::hashLength(stateKind);
    return sentState.size() < 3 * size || sentState.sliced(size, size) == stateOfNames(memo);
}

bool hasNotesOf(Recording &memo, const QByteArray &sentState, Error *error) {
    const QByteArray own = stateOfOwnNotes(memo, error);
    // Former versions noted all words with their times.
    return !own.isEmpty() && (sentState.startsWith(own) || sentState.startsWith(memo.stateOfNotes(error)));
}

bool hasSoundOf(const Url &file, const QByteArray &sentState, Error *error) {
    const QByteArray sound = Recording::stateOfSound(file, error);
    return !sound.isEmpty() && sentState.endsWith(sound);
}

bool holdsNotesOf(const Url &file, Recording &memo) {
    return notesIn(file) == stateOf(*memo.bookmarks(), textOf(memo.transcription()), 0);
}

bool areAlikeToListeners(const Url &file, const Url &other) {
    const QByteArray sound = Recording::stateOfSound(file);
    return !sound.isEmpty() && Recording::stateOfSound(other) == sound && notesIn(other) == notesIn(file);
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
    const bool isSame =
        hasNamesOf(*this, sent) && hasNotesOf(*this, sent, &error) && hasSoundOf(currentURL(), sent, &error);
    // It won't be so again, and needn't be read for it at each look.
    if (!isSame && !error)
        noteSentState({});
    return isSame && !error;
}
