/*
 * Supplies the scenes with the same set of memos, a simulated sound source and a coordinator to
 * play and record with. fresh() sets up devices, audio session and coordinator on its first call
 * and keeps them; on each call it resets the loudness and recording settings and builds a new list
 * in a new database file. The other methods work on that current list: one finds a memo by title,
 * one adds an unfinished memo, and one opens the program's window on it.
 */
#include "Tests/Scenes/SampleMemos.h"

#include "Platform/AudioDevices/AudioSession.h"
#include "Sonvera/Launch/RootViewControllerManager.h"
#include "Sonvera/Sending/SendRecordingsViewController.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "SonveraShared/Model/TagList.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "Tests/Scenes/Scene.h"

#include <QTemporaryDir>

#include <cmath>

namespace {
// One row of the table below. Dates are in ISO form, and tags are parted by a comma and one space,
// just as fresh() splits them. A due memo gets a reminder in the past; a sent one is marked as
// downloaded.
struct Sample {
    const char *title, *date;
    double duration;
    const char *tags;
    bool isStarred, isDue, isSent;
};
const Sample samples[] = {
    {"2026-11-14 08:32", "2026-11-14T08:32", 127, "", false, false, false},
    {"Planning, week 47", "2026-11-13T10:00", 1905, "work", false, true, false},
    {"Interview with Marta Olsen", "2026-11-12T14:05", 2892, "interview, thesis", true, false, false},
    {"Choir rehearsal, alto part", "2026-11-11T19:30", 4350, "choir", true, false, true},
    {"Ideas for Dad’s speech", "2026-11-09T21:15", 258, "family", false, true, false},
    {"Lecture 7: Sediment transport", "2026-11-05T10:15", 5284, "hydrology", false, false, false},
    {"Bird calls by the reservoir", "2026-11-01T06:50", 771, "nature", false, false, false},
    {"Call with the landlord", "2026-10-29T16:20", 576, "home", false, false, true},
    {"Piano, second movement", "2026-10-27T18:00", 404, "music, practice", false, false, false},
    {"Shopping before the trip", "2026-10-25T09:10", 45, "", false, false, false},
    {"Lecture 6: Rivers", "2026-10-22T10:15", 5190, "hydrology", false, false, false},
};

// A voice, more or less: loud and quiet by turns.
void speak(float mostLoudness, float *sound, qint64 frames, qint64 position, AudioFormat format) {
    for (qint64 frame = 0; frame < frames; ++frame) {
        // Time is counted from the start of the stream, not of the buffer, so the wave goes on
        // without a jump from one buffer to the next.
        const double seconds = double(position + frame) / format.sampleRate;
        // Swings between half and all of mostLoudness: 0.4 gives 0.2 to 0.4, a little more than
        // once a second.
        const double loudness = double(mostLoudness) * (0.75 + 0.25 * std::sin(seconds * 7));
        // Samples are interleaved by channel. Those after the first get three quarters of the
        // loudness, so the two sides of a stereo take differ.
        for (int channel = 0; channel < format.channels; ++channel)
            *sound++ = float(loudness * (channel ? 0.75 : 1) * std::sin(seconds * 1400));
    }
}
} // namespace

// Returns the same object at each call, so a reference from an earlier call sees the new list as
// well.
SampleMemos &SampleMemos::fresh() {
    static SampleMemos memos;
    static QTemporaryDir folder;
    if (!memos.devices) {
        memos.devices = std::make_shared<SimulatedAudioDevices>();
        // Reads memos.loudness at each call instead of a copy, so a scene can change it after
        // fresh(). The lambda needs no capture because memos is static.
        memos.devices->setGenerator([](float *sound, qint64 frames, qint64 position, AudioFormat format) {
            speak(memos.loudness, sound, frames, position, format);
        });
        // The simulated session becomes the shared one before the coordinator is made, so no
        // coordinator exists without it.
        AudioSession::setShared(make<AudioSession>(memos.devices));
        memos.coordinator = make<RecordingAudioManager>();
        UserDefaults::setCompressNewRecordings(false);
        SendRecordingsViewController::registerScreen();
    }
    // Lets go of the last scene's memo before its list is replaced.
    memos.coordinator->setRecording(nullptr);
    memos.loudness = 0.4f;
    UserDefaults::setDefaultRecordingControllerType(0);
    UserDefaults::setDefaultRecordingStereo(false);
    static int count = 0;
    // The count gives a new file at each call, 1.sql, then 2.sql, so nothing a former scene stored
    // comes back. The folder is removed when the program ends.
    const auto list = make<RecordingListWithDBStorage>(folder.filePath(u"%1.sql"_s.arg(++count)));
    for (const Sample &sample : samples) {
        const auto date = QDateTime::fromString(QString::fromLatin1(sample.date), Qt::ISODate);
        // Titles are read as UTF-8, as one has a curved apostrophe; dates and tags are plain
        // ASCII, for which Latin-1 does.
        const auto memo = list->recordingCreatingRecordingWithTitle(
            QString::fromUtf8(sample.title), Date::fromDateTime(date));
        memo->setFileName(QString::fromUtf8(sample.title) + u".m4a"_s, false);
        memo->setSampleRate(44100);
        memo->setDuration(sample.duration);
        // Makes the size follow the length: 127 seconds give 1059180 bytes.
        memo->setFileSize(quint64(sample.duration * 8340));
        // Skipping empty parts matters for samples without tags: splitting "" would otherwise give
        // one empty tag.
        memo->setTags(
            TagList::stringFromTags(QString::fromLatin1(sample.tags).split(u", "_s, Qt::SkipEmptyParts)));
        memo->setStar(sample.isStarred);
        memo->setDownloaded(sample.isSent);
        // The reminder lies an hour before now, so it is overdue whenever the scene runs.
        if (sample.isDue)
            memo->setReminderDate(Date::now().addingSeconds(-3600));
        list->addRecording(memo);
    }
    memos.list = list;
    memos.coordinator->setRecordingList(list);
    // Comes after memos.list is set, since memos are looked up in that list. The positions all lie
    // within the interview's 2892 seconds.
    for (const double position : {114., 505., 897., 1506., 1967., 2517.})
        memos.interview()->bookmarks()->addBookmarkAtPosition(position);
    return memos;
}

// The title must match exactly, case included. The first match in the list's order wins, and null
// comes back if there is none.
Recording::Pointer SampleMemos::memoTitled(const QString &title) const {
    for (const auto &memo : list->arrayCopy())
        if (memo->title() == title)
            return memo;
    return nullptr;
}

// The new memo is in the list at once, before it has its title. It gets a file name not yet taken,
// made from the title, but no duration, as the sound is still to be recorded.
Recording::Pointer SampleMemos::addNewMemo(const QString &title) const {
    const auto memo = list->addRecording();
    memo->setTitle(title);
    memo->setSampleRate(44100);
    memo->setNumberOfChannels(2);
    memo->setFileName(MemoFolders::uniqueFileNameWithExtension(u"wav"_s, title), false);
    return memo;
}

// A second call replaces the manager from the first, so don't keep the returned reference beyond
// the next call.
RootViewControllerManager &SampleMemos::showWindow(Stage &stage) const {
    // It lives as long as its window, as in the program; the last one isn't ended after Qt has gone.
    static auto &screens = *new std::shared_ptr<RootViewControllerManager>;
    screens = make<RootViewControllerManager>(list, make<RecordingSession>(coordinator));
    screens->memosDidLoad();
    stage.show(screens->rootViewController());
    return *screens;
}
