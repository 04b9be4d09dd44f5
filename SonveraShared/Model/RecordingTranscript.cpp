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
        static auto &cache = *new TranscriptionCache;
        return cache;
    }
    SVTranscription find(const QString &key) {
        const std::lock_guard lock(m_mutex);
        const SVTranscription *found = m_cache.object(key);
        return found ? *found : SVTranscription();
    }
    /// A null one is forgotten.
    void store(const QString &key, const SVTranscription &transcription) {
        const std::lock_guard lock(m_mutex);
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

SVTranscription Recording::knownTranscription() const {
    if (!value(&RecordingRow::transcriptionEdits).isEmpty())
        return {};
    return TranscriptionCache::shared().find(transcriptionCacheKey());
}

SVTranscription Recording::transcription(Error *error) {
    {
        const std::lock_guard lock(monitor());
        if (!m_dirtyTranscription.isNull() || m_transcriptionChanges.areUnsaved())
            return m_dirtyTranscription;
    }
    if (const SVTranscription transcription = knownTranscription(); !transcription.isNull())
        return transcription;
    {
        const std::lock_guard lock(monitor());
        if (m_isTranscriptionKnownEmpty)
            return {};
    }
    if (MainLoop::shared().isMainThread()) {
        MemoWork::fileOperationQueue()->async([self = sharedFrom(this)] {
            if (!self->transcription().isNull())
                const ChangeScope scope(self.get(), transcriptionTypeKey);
        });
        return {};
    }
    const std::lock_guard loading(m_transcriptionLoadingLock);
    const SVTranscription loadedMeanwhile = knownTranscription();
    return loadedMeanwhile.isNull() ? readTranscription(error) : loadedMeanwhile;
}

void Recording::setTranscription(const SVTranscription &transcription) {
    hydrate();
    {
        const std::lock_guard lock(monitor());
        markTranscriptionUnsaved(transcription);
        markChanged(File, transcriptionTypeKey);
    }
    TranscriptionCache::shared().store(transcriptionCacheKey(), transcription);
}

void Recording::markTranscriptionUnsaved(const SVTranscription &transcription) {
    m_dirtyTranscription = transcription;
    m_isTranscriptionKnownEmpty = transcription.isNull();
    m_row.transcriptionEdits.clear();
    m_transcriptionChanges.mark();
    markChanged(Row);
}

void Recording::editTranscription(const RecordingEdit &edit) {
    if (edit.removedLength <= 0 && edit.insertedLength <= 0)
        return;
    {
        const std::lock_guard lock(monitor());
        if (m_isTranscriptionKnownEmpty)
            return;
        if (m_transcriptionChanges.areUnsaved()) {
            markTranscriptionUnsaved(transcriptionAfterEdits(m_dirtyTranscription, {edit}));
        } else {
            m_row.transcriptionEdits.append(edit);
            markChanged(Row);
        }
    }
    TranscriptionCache::shared().store(transcriptionCacheKey(), {});
    MemoWork::fileOperationQueue()->async([self = sharedFrom(this)] {
        self->transcription();
        self->commitSynchronously(false);
    });
}

SVTranscription Recording::hydrateTranscription() {
    const std::lock_guard loading(m_transcriptionLoadingLock);
    return readTranscription();
}

SVTranscription Recording::readTranscription(Error *error) {
    Error problem;
    SVTranscription transcription;
    for (bool isCurrent = false; !isCurrent;) {
        quint64 changes = 0;
        {
            const std::lock_guard lock(monitor());
            changes = m_transcriptionChanges.current();
        }
        problem = {};
        transcription = savedTranscription(&problem);
        const std::lock_guard lock(monitor());
        if (m_transcriptionChanges.areUnsaved())
            return m_dirtyTranscription;
        // Another one may have been set and saved meanwhile.
        isCurrent = changes == m_transcriptionChanges.current();
        if (!isCurrent)
            continue;
        // What can't be read now isn't nothing.
        m_isTranscriptionKnownEmpty = transcription.isNull() && !problem;
        if (!problem && !m_row.transcriptionEdits.isEmpty()) {
            const SVTranscription edited = transcriptionAfterEdits(transcription, m_row.transcriptionEdits);
            if (edited != transcription)
                markTranscriptionUnsaved(edited);
            m_row.transcriptionEdits.clear();
            markChanged(Row);
            transcription = edited;
        }
    }
    if (problem)
        fail(error, problem);
    TranscriptionCache::shared().store(transcriptionCacheKey(), transcription);
    return transcription;
}

SVTranscription Recording::savedTranscription(Error *error) {
    Error problem;
    const SVTranscription transcription = transcriptionFromURLCoordinately(currentURL(), &problem);
    // Some formats have no room for one.
    if (problem.domain() == RecordingFileErrorDomain)
        return withExtrasOf(
            {}, [&](const QString &name) { return MemoExtras::storedTranscription(name, error); });
    if (problem)
        fail(error, problem);
    return transcription;
}

SVTranscription Recording::transcriptionFromURLCoordinately(const Url &url, Error *error) {
    SVTranscription transcription;
    if (!url)
        return transcription;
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

void Recording::takeMovedNotes(const MemoNotes &former, const Unsaved &written, const NewFile &file) {
    MemoNotes latest = former;
    quint64 bookmarkChanges = written.bookmarkChanges, transcriptionChanges = written.transcriptionChanges;
    for (bool isTaken = false; !isTaken;) {
        const MemoNotes moved = movedNotes(latest, file);
        const ChangeScope typeScope(this, transcriptionTypeKey), positionScope(this, lastPositionKey);
        const std::lock_guard lock(monitor());
        isTaken = bookmarkChanges == m_bookmarkChanges.current() &&
                  transcriptionChanges == m_transcriptionChanges.current();
        if (!isTaken) {
            latest.bookmarks = m_bookmarkElements;
            if (transcriptionChanges != m_transcriptionChanges.current())
                latest.words = m_dirtyTranscription;
            latest.origin = m_row.transcriptionType;
            bookmarkChanges = m_bookmarkChanges.current();
            transcriptionChanges = m_transcriptionChanges.current();
            continue;
        }
        if (written.bookmarks) {
            m_bookmarkElements = moved.bookmarks;
            m_areShownBookmarksBehind = true;
        }
        if (m_transcriptionChanges.areUnsaved())
            m_dirtyTranscription = moved.words;
        m_isTranscriptionKnownEmpty = moved.words.isNull();
        m_row.transcriptionType = moved.origin;
        m_row.lastPosition = 0;
        markChanged(Row);
    }
    showBookmarks();
}
