/*
 * Finds, keeps and changes a memo's transcription. Readers get unsaved words first, then those of
 * a cache, and only then the file's, with the memo's extras or the row's kept words to fall back
 * on. m_transcript numbers the changes, and what was read or computed slowly is checked against
 * that number, so that it can't replace newer words. Loading happens under m_loadingLock, one
 * thread at a time; setters mark row and file as changed and then fill the cache.
 */
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/Recording.h"

#include <QCache>

namespace {

/// The transcripts that were used last, for all memo objects of a memo.
class TranscriptionCache {
public:
    static TranscriptionCache &shared() {
        // Never deleted, so threads that still run at exit can use it.
        static auto &cache = *new TranscriptionCache;
        return cache;
    }
    SVTranscription find(const QString &key) {
        const std::lock_guard lock(m_mutex);
        const SVTranscription *found = m_cache.object(key);
        // Copied while the mutex is held, since another thread's insert may make the cache delete
        // the object.
        return found ? *found : SVTranscription();
    }
    /// A null one is forgotten.
    void store(const QString &key, const SVTranscription &transcription) {
        const std::lock_guard lock(m_mutex);
        // The cache owns the copy it gets. The cost is the number of segments plus one, so empty
        // ones count too: of transcripts with 999 segments, 200 fit. One with 200'000 segments
        // costs more than the whole limit and isn't kept at all.
        if (transcription.isNull())
            m_cache.remove(key);
        else
            m_cache.insert(key, new SVTranscription(transcription), transcription.segments().size() + 1);
    }

private:
    static constexpr qsizetype mostSegments = 200'000;
    std::mutex m_mutex;
    QCache<QString, SVTranscription> m_cache{mostSegments};
};

} // namespace

QString Recording::transcriptionCacheKey() const {
    // Another version of a memo's file has the same uid, and another memo may get the file's name.
    return uid() + u'\n' + currentURL().toString();
}

void Recording::forgetCachedTranscription() const {
    TranscriptionCache::shared().store(transcriptionCacheKey(), {});
}

// Stores first and checks afterwards. The other way round, a change between check and storing
// would leave old words in the cache.
void Recording::cacheTranscription(const SVTranscription &transcription, quint64 changes) const {
    TranscriptionCache::shared().store(transcriptionCacheKey(), transcription);
    // Whoever has changed it meanwhile may have been here before.
    if (const auto state = m_transcript.state(); state.changes != changes || state.isBehindSound)
        forgetCachedTranscription();
}

// No value means that the file must be read; a null transcription as the value means that there is
// known to be none. Words that are behind the sound aren't taken from the cache, but unsaved ones
// always come first.
std::optional<SVTranscription> Recording::knownTranscription() const {
    const MemoTranscript::State state = m_transcript.state();
    if (state.unsaved)
        return state.unsaved;
    if (!state.isBehindSound)
        if (const auto cached = TranscriptionCache::shared().find(transcriptionCacheKey()); !cached.isNull())
            return cached;
    return state.isKnownEmpty ? std::optional(SVTranscription()) : std::nullopt;
}

SVTranscription Recording::transcription(Error *error) {
    if (const auto known = knownTranscription())
        return *known;
    // The main thread doesn't wait for the file. It gets a null transcription and no error, while
    // the queue reads and caches the real one; the scope then announces it, so that observers can
    // ask again. The block holds the memo until it's done.
    if (MainLoop::shared().isMainThread()) {
        MemoWork::fileOperationQueue()->async([self = sharedFrom(this)] {
            if (!self->transcription().isNull())
                const ChangeScope scope(self.get(), transcriptionTypeKey);
        });
        return {};
    }
    const std::lock_guard loading(m_loadingLock);
    // Another thread may have read it while this one waited for the lock; a second reading of the
    // file is spared then.
    const auto loadedMeanwhile = knownTranscription();
    return loadedMeanwhile ? *loadedMeanwhile : readTranscription(error);
}

// Relies on set() returning a number whenever it isn't told which one to expect.
void Recording::setTranscription(const SVTranscription &transcription) {
    hydrate();
    transcriptionDidChange(transcription, *m_transcript.set(transcription, knownTranscription()));
}

// For words derived from the transcription as it was at number `changes`. If set() returns
// nothing, row, file and cache aren't touched and the result is false.
bool Recording::replaceTranscription(const SVTranscription &transcription, quint64 changes) {
    hydrate();
    const auto now = m_transcript.set(transcription, knownTranscription(), changes);
    if (now)
        transcriptionDidChange(transcription, *now);
    return now.has_value();
}

void Recording::transcriptionDidChange(const SVTranscription &transcription, quint64 changes) {
    {
        const std::lock_guard lock(m_valuesLock);
        markChanged(Row | File, transcriptionTypeKey);
    }
    cacheTranscription(transcription, changes);
}

// Merges three versions: the former words, those now in the file, and those about to be saved.
// Without former words there is no telling who changed what, and if the file can't be read, the
// own words stay as they are.
void Recording::keepWordsOfOthers(const Url &place, Unsaved &unsaved) {
    const auto former = m_transcript.state().former;
    if (!former)
        return;
    Error problem;
    const MP4Subtitle theirs =
        RecordingFile::recordingFileWithURL(place)->loadTranscriptionAndReturnError(&problem);
    if (problem)
        return;
    const SVTranscription all = unsaved.transcription->transcriptionByKeepingChangesOfOthers(
        SVTranscription::transcriptionWithMP4Subtitle(theirs), *former);
    // What the user changes at this moment is looked at in the next save.
    if (all == *unsaved.transcription || !replaceTranscription(all, unsaved.transcriptionChanges))
        return;
    // Words and number belong together: replacing has just made a new number, and with the old one
    // the merged words would look like a later change.
    unsaved.transcription = all;
    unsaved.transcriptionChanges = transcriptionChanges();
    const ChangeScope scope(this, transcriptionTypeKey);
}

// Adapts the transcription to an edit of the sound. An edit that removes and inserts nothing is
// ignored. Otherwise the cached words no longer fit and are dropped; the queue first gets the
// transcription anew and then commits, in that order.
void Recording::editTranscription(const RecordingEdit &edit) {
    if ((edit.removedLength <= 0 && edit.insertedLength <= 0) || !m_transcript.edit(edit))
        return;
    markRowChanged();
    forgetCachedTranscription();
    MemoWork::fileOperationQueue()->async([self = sharedFrom(this)] {
        self->transcription();
        self->commitSynchronously(false);
    });
}

// Goes to the file even if the transcription is known, but under the same lock as transcription().
SVTranscription Recording::hydrateTranscription() {
    const std::lock_guard loading(m_loadingLock);
    return readTranscription();
}

SVTranscription Recording::readTranscription(Error *error) {
    Error problem;
    std::optional<MemoTranscript::Loaded> loaded;
    bool isInRowOnly = false;
    // The file is read while others may change the words. The number noted before lets load()
    // notice that; it then returns nothing and the reading starts over, with the outcome of the
    // last round cleared.
    while (!loaded) {
        const quint64 changes = m_transcript.state().changes;
        problem = {};
        isInRowOnly = false;
        const SVTranscription saved = savedTranscription(&problem, &isInRowOnly);
        // A failed reading is passed as no value, which differs from a null transcription, where
        // the reading worked but found none.
        loaded = m_transcript.load(problem ? std::nullopt : std::optional(saved), changes);
    }
    if (loaded->isRowBehind)
        markRowChanged();
    // The row has words that the file lacks. They are treated as unsaved and both are marked, so
    // that the next save puts them into the file again.
    if (isInRowOnly) {
        m_transcript.saveAgain(loaded->transcription);
        const std::lock_guard lock(m_valuesLock);
        markChanged(Row | File, transcriptionTypeKey);
    } else if (!loaded->transcription.isNull() && !m_transcript.isUnsaved()) {
        // Rows of earlier versions have none.
        if (const auto kept = keptNotes(); kept && kept->words.isNull()) {
            m_transcript.setRead(loaded->transcription);
            markRowChanged();
        }
    }
    // A transcription that was set meanwhile needs no file.
    if (problem && !m_transcript.isUnsaved())
        fail(error, problem);
    cacheTranscription(loaded->transcription, loaded->changes);
    return loaded->transcription;
}

// Sets `isInRowOnly` only where the file could be read and had no words, so callers must set it to
// false before.
SVTranscription Recording::savedTranscription(Error *error, bool *isInRowOnly) {
    Error problem;
    SVTranscription transcription = transcriptionFromURLCoordinately(currentURL(), &problem);
    // Some formats have no room for one.
    if (problem.domain() == RecordingFileErrorDomain)
        return withExtrasOf(
            {}, [&](const QString &name) { return MemoExtras::storedTranscription(name, error); });
    // The file has no words, so the row's are asked for. If that gives no answer, it's an error
    // and not an empty result, since words might be lost that way.
    if (!problem && transcription.isNull() && currentURL()) {
        if (const auto kept = notesLeftOutByOthers())
            transcription = MemoTranscript::keptIn(kept->words);
        else
            problem = Error::cocoa(CocoaError::FileReadUnknown, currentURL().path());
        if (isInRowOnly)
            *isInRowOnly = !transcription.isNull();
    }
    if (problem)
        fail(error, problem);
    return transcription;
}

SVTranscription Recording::transcriptionFromURLCoordinately(const Url &url, Error *error) {
    SVTranscription transcription;
    if (!url)
        return transcription;
    // Shared by the coordinator and the block, so that a failure of either is reported. A null URL
    // never gets here: it gives a null transcription without an error.
    Error problem;
    FileCoordinator coordinator(filePresenter());
    coordinator.read(
        url, 0,
        [&](const Url &place) {
            const MP4Subtitle subtitle =
                RecordingFile::recordingFileWithURL(place)->loadTranscriptionAndReturnError(&problem);
            if (!subtitle.isNull())
                transcription = SVTranscription::transcriptionWithMP4Subtitle(subtitle);
        },
        &problem);
    if (problem)
        fail(error, problem);
    return transcription;
}
