/*
 * Drives the conversion screen through its own controls and then examines the memos that come out.
 * tones() makes a memo whose four pitches, bookmarks and words show afterwards which stretch went
 * where; open() presents the screen for one or more memos, select() and choose() set it, and
 * finish() answers its question and waits for the work to end. Some tests call convert() on the
 * screen directly to leave the question out. Alerts are gathered in a list instead of being shown,
 * so a test can count them. Conversion runs on a work queue, which several tests suspend to step
 * in between asking and doing.
 */
#include "Sonvera/Editing/RefactorRecordingViewController.h"
#include "Tests/Sonvera/QuietScreens.h"
#include "Tests/Sonvera/ScreenTest.h"

#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/SegmentedControl.h"
#include "Sonvera/Editing/ConversionCells.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Editing/RunningMerge.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "Tests/Support/FailingFileWrites.h"

namespace {

/// What belongs to a memo, as its bookmarks' and words' times.
struct Notes {
    // Each holds texts followed directly by their seconds, joined by spaces: "b1 c3" is b at 1 and
    // c at 3, and "00" is the bookmark named 0 at 0.
    QString bookmarks, words;
    bool operator==(const Notes &) const = default;
    // GoogleTest finds this through the argument's type and prints both strings when a comparison
    // fails.
    friend void PrintTo(const Notes &notes, std::ostream *out) {
        *out << notes.bookmarks.toStdString() << " | " << notes.words.toStdString();
    }
};

// Empties the coordinator when a presented recording is to be dismissed, so a test can tell from
// recording() whether that was asked for.
struct Screens : QuietScreens {
    explicit Screens(RecordingAudioManager::Pointer coordinator)
        : coordinator(std::move(coordinator)) {}
    void dismissPresentedRecording() override { coordinator->setRecording(nullptr); }
    RecordingAudioManager::Pointer coordinator;
};

class RefactorRecordingTest : public ScreenTest {
protected:
    RefactorRecordingTest() {
        // The presenter is shared by the whole process and this one captures the fixture, so the
        // destructor has to take it away again.
        UserAlert::presenter() = [this](const UserAlert &alert) { alerts.append(alert); };
        hands.window->setRootViewController(root);
    }
    ~RefactorRecordingTest() override {
        // The order matters: the screens go first, then the remaining work ends while its alerts
        // still have a list to go to, and the presenter that captures this fixture is removed
        // last.
        hands.window->setRootViewController(nullptr);
        finishWork();
        UserAlert::presenter() = {};
    }

    /// Two seconds each of 300, 500, 700 and 900 Hz, with a bookmark and a word in the middle of each, and a
    /// bookmark at the start.
    Recording::Pointer tones(const QString &format, const QString &title = u"Tones"_s) {
        const auto memo = newMemo(title, format);
        AudioBuffer sound({44100, 1}, 0);
        for (const double frequency : {300, 500, 700, 900}) {
            const AudioBuffer stretch = tone({44100, 1}, 2, frequency);
            // The length so far is where the next stretch begins: frames 0, 88200, 176400 and
            // 264600. The copy below counts frames as samples, which holds because there is one
            // channel.
            const qint64 start = sound.frames();
            sound.resize(start + stretch.frames());
            std::copy_n(stretch.samples(), stretch.frames(), sound.samples(start));
        }
        saveSound(MemoFolders::absoluteFilePathFor(memo->fileName()), sound);
        // The sound was written straight into the file, past the memo, so the memo has to read its
        // length and format anew.
        memo->recalculateFileInfoData();
        // The bookmark at 0 shows whether the beginning was kept: it has no word beside it, so the
        // bookmarks of an uncut memo have one entry more than its words.
        QList<Bookmark::Pointer> bookmarks{Bookmark::bookmarkWithPosition(0, u"0"_s)};
        QList<SVTranscriptionSegment> words;
        for (const auto &[position, text] :
            {std::pair(1., u"a"_s), {3., u"b"_s}, {5., u"c"_s}, {7., u"d"_s}}) {
            bookmarks << Bookmark::bookmarkWithPosition(position, text);
            words << SVTranscriptionSegment{position, 0.5, text};
        }
        memo->setBookmarks(BookmarkList::listWithBookmarks(bookmarks));
        memo->setTranscription(SVTranscription(words));
        // AFailureLeavesTheMemoAsItWas compares with this same number, so change both together.
        memo->setTranscriptionType(2);
        EXPECT_TRUE(memo->commitSynchronously(true));
        finishWork();
        return memo;
    }
    // Times are rounded to hundredths, so a shift of a few samples by an encoder doesn't count:
    // 2.998 becomes 3.
    static Notes notesOf(const BookmarkList::Pointer &bookmarks, const SVTranscription &transcription) {
        QStringList texts;
        for (const auto &segment : transcription.segments())
            if (!segment.substring.isEmpty())
                texts << u"%1%2"_s.arg(segment.substring).arg(std::round(segment.timestamp * 100) / 100);
        QStringList marks;
        // A memo without a bookmark list counts as one with no bookmarks and gives an empty
        // string.
        for (const auto &bookmark : bookmarks ? bookmarks->bookmarks() : QList<Bookmark::Pointer>())
            marks << u"%1%2"_s.arg(bookmark->text()).arg(std::round(bookmark->position() * 100) / 100);
        return {marks.join(u' '), texts.join(u' ')};
    }
    // Reads what is embedded in the sound file itself, past the memo, so that a test can tell
    // whether both were brought up to date.
    static Notes notesInFile(const Recording &memo) {
        const auto file = RecordingFile::recordingFileWithURL(memo.currentURL());
        return notesOf(file->loadBookmarksAndReturnError(),
            SVTranscription::transcriptionWithMP4Subtitle(file->loadTranscriptionAndReturnError()));
    }
    static Notes notesIn(const Recording::Pointer &memo) {
        // The result of this first call is dropped. It is there so that work it may set going can
        // end before the transcription is read below.
        memo->transcription();
        finishWork();
        return notesOf(memo->bookmarks(), memo->transcription());
    }
    // Returns once the coordinator is ready to play. A wait that runs out isn't reported here but
    // shows in the checks that follow.
    void open(const QList<Recording::Pointer> &memos, bool isRateAdjustable = true) {
        screen = RefactorRecordingViewController::presentFromViewController(
            root, memos, coordinator, isRateAdjustable);
        settle();
        wait([&] { return coordinator->isReadyToStart(); });
    }
    // Sets the right end before the left one, then what happens to the part: false is index 0 and
    // keeps it, true is index 1 and cuts it out.
    void select(double start, double end, bool isExcluded) const {
        auto *portion = find<PortionCell>()->portionSlider();
        portion->setRightValue(end);
        portion->setLeftValue(start);
        choose(u"Choose the part"_s, isExcluded);
    }
    // The index counts from 0; for the format, 0 is wav and 1 is m4a.
    void choose(const QString &name, int index) const { find<SegmentedControl>(name)->adjustTo(index); }
    // Presses Done, answers the question that follows, and waits until no memo in the list has a
    // conversion going. The list is copied anew for each look, since copies may join it meanwhile.
    // Work is finished once more at the end, because the end of a conversion can bring further
    // work.
    void finish(const QString &answer) {
        press(u"Done"_s);
        press(answer);
        finishWork();
        wait([&] {
            for (const auto &memo : list->arrayCopy())
                if (memo->convertionProgress())
                    return false;
            return true;
        });
        finishWork();
    }

    const std::shared_ptr<ViewController> root = make<ViewController>();
    // The screen opened last. It is kept so that tests can call convert() on it without going
    // through Done and the answer.
    RefactorRecordingViewController::Pointer screen;
    // In the order in which they came. Tests that expect several steps to fail clear it or take
    // from it in between.
    QList<UserAlert> alerts;
};

TEST_F(RefactorRecordingTest, TheRightSoundInTheRightOrderWithWhatBelongsToIt) {
    // The values serve as indices twice: into the list of file extensions below, and for Wav and
    // M4a into the format control. Their order must fit both. Mp3 occurs only as a source.
    enum Format { Wav, M4a, Mp3 };
    const struct {
        const char *name;
        Format from, to;
        std::function<void()> choose;
        // The expected stretches as pitch and seconds. Cutting out 4 to 7.95 leaves 0.05 seconds
        // at the end, too short to count, so 300 and 500 Hz are expected and nothing after them.
        QList<Stretch> sound;
        // Times move with the sound. Keeping 2 to 6 brings b from 3 to 1 and c from 5 to 3;
        // cutting out 2 to 6 brings d from 7 to 3; twice the speed brings c from 5 to 2.5.
        Notes notes;
    } cases[] = {
        {"extracts", Wav, Wav, [&] { select(2, 6, false); }, {{500, 2}, {700, 2}}, {u"b1 c3"_s, u"b1 c3"_s}},
        {"extracts without encoding", M4a, M4a, [&] { select(2, 6, false); }, {{500, 2}, {700, 2}},
            {u"b1 c3"_s, u"b1 c3"_s}},
        {"excludes", Wav, M4a, [&] { select(2, 6, true); }, {{300, 2}, {900, 2}},
            {u"00 a1 d3"_s, u"a1 d3"_s}},
        {"excludes the end", M4a, Wav, [&] { select(4, 7.95, true); }, {{300, 2}, {500, 2}},
            {u"00 a1 b3"_s, u"a1 b3"_s}},
        {"changes the format", Wav, M4a, [] {}, {{300, 2}, {500, 2}, {700, 2}, {900, 2}},
            {u"00 a1 b3 c5 d7"_s, u"a1 b3 c5 d7"_s}},
        {"finds what the file had no room for", Mp3, M4a, [] {}, {{300, 2}, {500, 2}, {700, 2}, {900, 2}},
            {u"00 a1 b3 c5 d7"_s, u"a1 b3 c5 d7"_s}},
        {"plays faster", Wav, M4a, [&] { find<KTUIScrubbingSlider>(u"Speed"_s)->adjustTo(2); },
            {{600, 1}, {1000, 1}, {1400, 1}, {1800, 1}},
            {u"00 a0.5 b1.5 c2.5 d3.5"_s, u"a0.5 b1.5 c2.5 d3.5"_s}},
        {"plays a part faster at its pitch", M4a, M4a,
            [&] {
                // The part from 4 to 8 lasts 2 seconds at twice the speed. The word c at 5 lies 1
                // second into it and so comes at 0.5, and d at 7 comes at 1.5.
                select(4, 8, false);
                find<KTUIScrubbingSlider>(u"Speed"_s)->adjustTo(2);
                // Without this the pitches would double to 1400 and 1800 Hz, as in the case
                // before; with it they stay at 700 and 900.
                press(u"Keep pitch"_s);
            },
            {{700, 1}, {900, 1}}, {u"c0.5 d1.5"_s, u"c0.5 d1.5"_s}},
    };
    for (const auto &[name, from, to, change, sound, notes] : cases) {
        SCOPED_TRACE(name);
        const auto memo = tones(QStringList{u"wav"_s, u"m4a"_s, u"mp3"_s}[from]);
        // Set beforehand so that the check below can see whether the conversion took it back.
        memo->setDownloaded(true);
        open({memo});
        choose(u"Format"_s, to);
        change();
        finish(u"Replace"_s);
        EXPECT_TRUE(alerts.isEmpty()) << qPrintable(alerts.value(0).message);
        EXPECT_EQ(memo->format(), to == Wav ? u"wav"_s : u"m4a"_s);
        expectSound(*memo, sound);
        // Four stretches mean that nothing was cut out, whatever the format or speed; then the
        // mark must stay.
        EXPECT_EQ(memo->downloaded(), sound.size() == 4) << "who cuts something out sends it again";
        EXPECT_EQ(notesIn(memo), notes);
        // The memo and its file are compared separately, since either could have kept the former
        // times.
        EXPECT_EQ(notesInFile(*memo), notes);
        EXPECT_EQ(root->presentedViewController(), nullptr);
    }
}

TEST_F(RefactorRecordingTest, TabReachesAllControlsEachTime) {
    open({tones(u"wav"_s)});
    // Presses Tab until Cancel has the focus and returns the names passed on the way, Cancel being
    // the last. The limit of 40 ends the round if Cancel is never reached.
    const auto goRound = [] {
        QStringList names;
        do {
            QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
            names << QApplication::focusWidget()->accessibleName();
        } while (names.last() != u"Cancel" && names.size() < 40);
        return names;
    };
    // The focus may start anywhere, so this first round only brings it to Cancel. The next two
    // both go from Cancel to Cancel and can be compared.
    goRound();
    const QStringList names = goRound();
    EXPECT_TRUE(names.contains(u"Choose the part"_s)) << names.join(u", "_s).toStdString();
    EXPECT_EQ(goRound(), names);
    // Who has gone too far comes back to the last one.
    for (const auto key : {Qt::Key_Backtab, Qt::Key_Tab})
        QTest::keyClick(QApplication::focusWidget(), key);
    EXPECT_EQ(QApplication::focusWidget()->accessibleName(), names.value(names.size() - 2));
}

TEST_F(RefactorRecordingTest, SaysToWhichBookmarkAnEndHasGone) {
    open({tones(u"wav"_s)});
    // The part begins at 0, where a bookmark stands already, so the next one is a at 1 second.
    press(u"Next bookmark"_s);
    const auto *popup = find<KTUIPopupLabelView>();
    // Ends the test here if there is no popup, since its text is read next.
    ASSERT_TRUE(popup);
    EXPECT_EQ(popup->text(), u"0:01"_s);
    press(u"Cancel"_s);
}

TEST_F(RefactorRecordingTest, CopiesStandBesideTheirMemos) {
    const auto first = tones(u"wav"_s, u"First"_s), second = tones(u"wav"_s, u"Second"_s);
    // Tags, star and date are given values of their own here, so that a copy made with mere
    // defaults would be noticed below.
    first->setTags(u"sea"_s);
    first->setStar(1);
    for (const auto &memo : {first, second})
        memo->setDate(Date(600'000'000));
    open({first, second});
    // With more than one memo no part can be chosen; each is converted from beginning to end.
    EXPECT_EQ(find<PortionCell>(), nullptr);
    press(u"Lower quality"_s);
    finish(u"Create copy"_s);
    // Two memos and a copy of each.
    ASSERT_EQ(list->count(), 4);
    for (const auto &memo : {first, second}) {
        // The lower quality belongs to the copy; the memo keeps its rate.
        EXPECT_EQ(memo->sampleRate(), 44100);
        // Kept in a variable because the iterator found and the end it is compared with must come
        // from the same list.
        const auto all = list->arrayCopy();
        const auto copy = std::find_if(
            all.begin(), all.end(), [&](const auto &one) { return one->title() == memo->title() + u'*'; });
        ASSERT_NE(copy, all.end());
        EXPECT_EQ((*copy)->tags(), memo->tags());
        EXPECT_EQ((*copy)->star(), memo->star());
        EXPECT_EQ((*copy)->date(), memo->date());
        EXPECT_EQ((*copy)->sampleRate(), 16000);
        // A rate of 16 kHz carries pitches up to 8 kHz, so all four tones survive it.
        expectSound(**copy, {{300, 2}, {500, 2}, {700, 2}, {900, 2}});
        EXPECT_EQ(notesIn(*copy), notesIn(memo));
    }
}

// Converts three memos to m4a at once. One is m4a already and has nothing to change, one is m4a
// but has a volume of its own, and one is wav.
TEST_F(RefactorRecordingTest, OfManyOnlyThoseAreReplacedThatChange) {
    const auto same = tones(u"m4a"_s, u"Same"_s), boosted = tones(u"m4a"_s, u"Boosted"_s),
               other = tones(u"wav"_s, u"Other"_s);
    // The volume is what sets this memo apart from the first: both are m4a, and the setting below
    // holds for both.
    boosted->setVolume(0.2);
    UserDefaults::setNormalizeVolumeFilterEnabled(true);
    // Tells whether a file was replaced: the same number afterwards means that the file was left
    // in place, another number that a new one took its place.
    const auto numberOf = [](const auto &memo) { return numberOfFile(memo->currentURL()); };
    const quint64 number = numberOf(same), formerNumber = numberOf(boosted);
    open({same, boosted, other});
    choose(u"Format"_s, 1);
    finish(u"Replace"_s);
    EXPECT_TRUE(alerts.isEmpty()) << qPrintable(alerts.value(0).message);
    EXPECT_EQ(numberOf(same), number);
    EXPECT_NE(numberOf(boosted), formerNumber);
    EXPECT_EQ(other->format(), u"m4a"_s);
}

TEST_F(RefactorRecordingTest, ASingleMemoDoesntWaitUntilManyOthersAreConverted) {
    const auto memo = tones(u"wav"_s);
    // Both turns are held until the end of the test, so the conversion below has to finish while
    // they are still taken.
    const ConversionTurn one(KTNSProgress::progress()), other(KTNSProgress::progress());
    open({memo});
    select(2, 6, false);
    press(u"Done"_s);
    press(u"Replace"_s);
    // The result of the wait is the real check: a memo that queued behind the two turns would
    // still have its progress when the time runs out.
    EXPECT_TRUE(wait([&] { return !memo->convertionProgress(); }));
    EXPECT_NEAR(memo->duration(), 4, 0.05);
}

TEST_F(RefactorRecordingTest, AFailureLeavesTheMemoAsItWas) {
    const auto memo = tones(u"wav"_s);
    const Notes before = notesIn(memo);
    const QString fileName = memo->fileName();
    // Looks at the memo, at its file and at the list, where a count of 1 shows that no half-made
    // copy was left behind.
    const auto expectUnchanged = [&] {
        EXPECT_EQ(memo->fileName(), fileName);
        EXPECT_EQ(notesIn(memo), before);
        EXPECT_EQ(notesInFile(*memo), before);
        EXPECT_EQ(memo->transcriptionType(), 2);
        expectSound(*memo, {{300, 2}, {500, 2}, {700, 2}, {900, 2}});
        EXPECT_EQ(list->count(), 1);
    };
    // Cuts out 2 to 6, which would bring the memo from 8 to 4 seconds, and starts without the
    // question.
    const auto convert = [&](bool replaces) {
        open({memo});
        select(2, 6, true);
        screen->convert(replaces);
    };
    for (const bool replaces : {true, false}) {
        SCOPED_TRACE(replaces);
        // While the queue stands still the conversion can't finish, so there is sure to be
        // something left to cancel.
        MemoWork::fileOperationQueue()->suspend();
        convert(replaces);
        // Looks through the whole list, because with a copy the progress need not belong to the
        // memo that was opened.
        for (const auto &one : list->arrayCopy())
            if (const auto progress = one->convertionProgress()) {
                EXPECT_TRUE(progress->isCancelable());
                progress->cancel();
            }
        // Has to come before finishWork(), as suspended work couldn't end.
        MemoWork::fileOperationQueue()->resume();
        finishWork();
        expectUnchanged();
        // Who cancels knows it already, so no message is expected.
        EXPECT_TRUE(alerts.isEmpty());
    }
    // Counts the rounds, including the last one, which succeeds.
    int failures = 0;
    // Lets the disk fail later and later, at n = 1, 2, 3, 5, 7, 10, 14 and so on, until the
    // conversion gets through and the memo is 4 seconds long instead of 8. The growing steps keep
    // the number of rounds small.
    for (int n = 1; memo->duration() > 5; n += 1 + n / 3, ++failures) {
        SCOPED_TRACE(n);
        // Ends the test if no round ever succeeds.
        ASSERT_LT(n, 5000);
        // Checks what the round before has left, at a time when writing works again.
        expectUnchanged();
        // Lasts until the end of the round, so it covers both the start of the conversion and its
        // work on the queue.
        const FailingFileWrites full(n);
        convert(true);
        finishWork();
    }
    EXPECT_GT(failures, 5);
    // One alert for each round that failed. If the seventh round succeeds, there are seven rounds
    // and six alerts.
    EXPECT_EQ(alerts.size(), failures - 1);
    EXPECT_EQ(notesIn(memo).bookmarks, u"00 a1 d3"_s);
}

TEST_F(RefactorRecordingTest, RefusesWhatWouldLeaveNothing) {
    open({tones(u"wav"_s)});
    // What remains decides. Cutting out 0 to 7.95 leaves 0.05 seconds and is refused, while 0 to
    // 7.5 leaves half a second and is allowed. An empty part from 3 to 3 can't be kept but can be
    // cut out, since that removes nothing. Keeping 7.9996 to 8 would leave 0.4 milliseconds.
    const struct {
        double start, end;
        bool isExcluded, leavesSound;
    } cases[] = {{0, 8, false, true}, {0, 8, true, false}, {0, 7.95, true, false}, {0, 7.5, true, true},
        {3, 3, false, false}, {3, 3, true, true}, {7.9996, 8, false, false}};
    for (const auto &[start, end, isExcluded, leavesSound] : cases) {
        // Back to the whole memo first, so that no case depends on the ends left by the one
        // before.
        select(0, 8, false);
        select(start, end, isExcluded);
        EXPECT_EQ(control(u"Done"_s)->isEnabled(), leavesSound) << start << " to " << end;
    }
}

TEST_F(RefactorRecordingTest, SaysTheRateThatTheMemoHasUntilAnotherIsChosen) {
    // Made by hand rather than by tones(), whose sounds have 44.1 kHz; this one needs a rate that
    // the slider's own steps don't lead back to.
    const auto memo = newMemo();
    saveSound(MemoFolders::absoluteFilePathFor(memo->fileName()), tone({48000, 1}, 2, 300));
    memo->recalculateFileInfoData();
    open({memo});
    const auto *quality = find<QualitySlider>();
    EXPECT_EQ(quality->accessibleValue(), u"48 kHz"_s);
    press(u"Lower quality"_s);
    EXPECT_EQ(quality->accessibleValue(), u"16 kHz"_s);
    EXPECT_EQ(quality->parentWidget()->accessibleName(), u"Quality, 16 kHz"_s);
    // One step down and one up doesn't return to 48 kHz: above 16 comes 44.1.
    press(u"Better quality"_s);
    EXPECT_EQ(quality->accessibleValue(), u"44.1 kHz"_s);
    // The row's name must follow a change made in code as well, with the position counted from 1.
    for (const bool isCompressed : {true, false}) {
        screen->setCompressSelected(isCompressed);
        EXPECT_EQ(find<SegmentedControl>(u"Format"_s)->parentWidget()->accessibleName(),
            isCompressed ? u"Format, m4a, 2 of 2"_s : u"Format, wav, 1 of 2"_s);
    }
}

TEST_F(RefactorRecordingTest, EscapeCancelsAndAPressBesideAsks) {
    open({tones(u"wav"_s)});
    // The point near the window's corner lies beside the screen. The second {3, 3} is relative to
    // the widget found there.
    QTest::mouseClick(hands.window->childAt(3, 3), Qt::LeftButton, {}, {3, 3});
    settle();
    EXPECT_NE(control(u"Create copy"_s), nullptr);
    press(u"Cancel"_s);
    // An ASSERT in here leaves this lambda only, not the test.
    const auto escape = [&] {
        ASSERT_NE(root->presentedViewController(), nullptr);
        QTest::keyClick(hands.window->focusWidget(), Qt::Key_Escape);
        settle();
    };
    // Nothing has been changed on the screen, so it closes without asking.
    escape();
    EXPECT_EQ(root->presentedViewController(), nullptr);

    // Finding the part may have taken a while.
    open({list->recordingAtIndex(0)});
    select(2, 6, false);
    // Now a part is chosen, so Escape brings the question instead of closing. Cancel returns to
    // the screen, where the part must still begin at 2.
    escape();
    press(u"Cancel"_s);
    EXPECT_EQ(screen->conversion().part->start, 2);
    escape();
    press(u"Discard"_s);
    EXPECT_EQ(root->presentedViewController(), nullptr);
    EXPECT_EQ(list->count(), 1);
}

TEST_F(RefactorRecordingTest, AMemoThatIsBeingWorkedOnStays) {
    const auto memo = tones(u"wav"_s);
    const Notes before = notesIn(memo);
    const auto progress = KTNSProgress::progress();
    // The progress stays open until the end of the test, so the memo counts as being transcribed
    // throughout.
    memo->setTranscriptionProgress(progress);
    open({memo});
    select(2, 6, false);
    finish(u"Replace"_s);
    ASSERT_EQ(alerts.size(), 1);
    EXPECT_TRUE(alerts[0].message.contains(u"“Tones” could not be converted."));
    EXPECT_EQ(notesIn(memo), before);

    // One message for all that fail, whenever they do.
    const auto damaged = tones(u"wav"_s, u"Damaged"_s), good = tones(u"wav"_s, u"Good"_s);
    // Opening for writing empties the file, and the bytes that follow are no sound. The memo
    // itself still looks as it did before.
    QFile file(damaged->currentURL().path());
    ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write(QByteArray(5000, 'x')));
    file.close();
    alerts.clear();
    open({memo, damaged, good});
    choose(u"Format"_s, 1);
    finish(u"Replace"_s);
    ASSERT_EQ(alerts.size(), 1);
    EXPECT_TRUE(alerts[0].message.contains(u"Tones: Something else")) << qPrintable(alerts[0].message);
    EXPECT_TRUE(alerts[0].message.contains(u"Damaged: ")) << qPrintable(alerts[0].message);
    ASSERT_EQ(alerts[0].actions.size(), 1);
    // Taking the alert out leaves the list empty before its action runs, so the one counted below
    // is new and comes from that action.
    alerts.takeFirst().actions[0].run();
    finishWork();
    EXPECT_TRUE(wait([&] { return !damaged->convertionProgress(); }));
    EXPECT_EQ(alerts.size(), 1) << "nothing of it can be read";
    progress->setProgressFinishedWithError();
}

TEST_F(RefactorRecordingTest, NobodyGetsWhatIsJustBeingCutOut) {
    const auto memo = tones(u"wav"_s);
    // A fixed date, so that a copy dated today can be told from the memo.
    memo->setDate(Date(600'000'000));
    open({memo});
    select(2, 6, false);
    // Holds the first conversion back, so that it is still pending when the copy is asked for.
    MemoWork::fileOperationQueue()->suspend();
    screen->convert(true);
    open({memo});
    // Even a copy is refused now, because the memo's sound is about to be cut. One alert and an
    // unchanged list show it.
    screen->convert(false);
    MemoWork::fileOperationQueue()->resume();
    EXPECT_TRUE(wait([&] { return !memo->convertionProgress(); }));
    EXPECT_EQ(list->count(), 1);
    ASSERT_EQ(alerts.size(), 1);
    EXPECT_TRUE(alerts[0].message.contains(u"Something else is being done")) << qPrintable(alerts[0].message);
    // Who transcribes it changes nothing.
    const auto progress = KTNSProgress::progress();
    // Unlike replacing, which a running transcription prevents in AMemoThatIsBeingWorkedOnStays,
    // making a copy leaves the memo alone and is allowed.
    memo->setTranscriptionProgress(progress);
    open({memo});
    select(0, 2, false);
    finish(u"Create copy"_s);
    progress->setProgressFinishedWithError();
    ASSERT_EQ(list->count(), 2);
    // Still the alert from before; the copy has brought none.
    EXPECT_EQ(alerts.size(), 1);
    for (const auto &one : list->arrayCopy())
        EXPECT_EQ(one->date() == memo->date(), one == memo) << "a part is of today";
}

TEST_F(RefactorRecordingTest, AnImportIsAnEarlierVersionInTheTrashOnceItWasReplaced) {
    // A folder apart from the memos, so that adding the file is a real import.
    const QTemporaryDir elsewhere;
    const QString path = elsewhere.filePath(u"Walk.m4a"_s);
    saveSound(path, tone({44100, 1}, 2, 300));
    const auto memo = list->addRecordingFromURL(Url::fromFilePath(path, false));
    finishWork();
    // The memo must have a fingerprint, or it wouldn't count as an import here.
    ASSERT_TRUE(memo && memo->fingerprint());
    open({memo});
    // The import is m4a, so choosing wav makes sure that its file is replaced.
    choose(u"Format"_s, 0);
    finish(u"Replace"_s);
    EXPECT_EQ(memo->format(), u"wav"_s);
    const Url trashed =
        KTNSFileManagerTrash::defaultManager()->baseURL().appendingPathComponent(u"Walk.m4a"_s);
    // The file in the trash carries the memo's identifier, which is what ties the earlier version
    // to the memo.
    EXPECT_EQ(RecordingFile::recordingFileWithURL(trashed)->loadMetadataAndReturnError().value(
                  RecordingFileMetadataKeyUID),
        memo->uid());
}

TEST_F(RefactorRecordingTest, LeavesARecordingAloneThatBeginsMeanwhile) {
    // Would empty the coordinator if the conversion dismissed what is presented, and the last
    // check would see it.
    Screens screens(coordinator);
    const auto memo = tones(u"wav"_s), other = newMemo(u"Other"_s);
    open({memo});
    // Loaded only after the screen was opened, so the coordinator no longer holds what the screen
    // had put there.
    load(other, RecordingAudioManager::RecordingMode);
    ASSERT_TRUE(coordinator->start());
    screen->convert(true);
    advance(1);
    EXPECT_TRUE(coordinator->isRunning());
    EXPECT_EQ(coordinator->recording(), other);
}

TEST_F(RefactorRecordingTest, WhatPlaysGoesOnWhileSeveralOthersAreConverted) {
    Screens screens(coordinator);
    const auto one = tones(u"wav"_s, u"One"_s), two = tones(u"wav"_s, u"Two"_s), heard = tones(u"wav"_s);
    load(heard, RecordingAudioManager::PlayingMode);
    ASSERT_TRUE(coordinator->start());
    open({one, two});
    screen->convert(true);
    // Neither of the two memos is the one being heard, so playing goes on.
    EXPECT_TRUE(coordinator->isRunning());
    open({two, heard});
    screen->convert(true);
    // Checked before the work is finished: what plays is dismissed as soon as convert() is called,
    // not when the new file is there.
    EXPECT_EQ(coordinator->recording(), nullptr);
    finishWork();
}

TEST_F(RefactorRecordingTest, WhatPlaysEndsWhereItsSoundWasCut) {
    const auto memo = tones(u"wav"_s);
    // Opens the memo at 5 seconds, confirms the conversion while the queue stands still, starts
    // playing if wanted, and only then lets the work run. So the sound is replaced while it plays.
    const auto convert = [&](const std::function<void()> &select, bool plays) {
        load(memo, RecordingAudioManager::PlayingMode);
        coordinator->setPosition(5);
        memo->setLastPosition(5);
        open({memo});
        select();
        MemoWork::fileOperationQueue()->suspend();
        press(u"Done"_s);
        press(u"Replace"_s);
        wait([&] { return coordinator->isReadyToStart(); });
        // The screen has closed and must have put the position back where it was before.
        EXPECT_EQ(coordinator->position(), 5);
        if (plays) {
            EXPECT_TRUE(coordinator->start());
        }
        MemoWork::fileOperationQueue()->resume();
        EXPECT_TRUE(wait([&] { return !memo->convertionProgress(); }));
        finishWork();
    };
    convert([] {}, true);
    EXPECT_TRUE(coordinator->isRunning()) << "it sounds the same";
    for (const bool plays : {true, false}) {
        SCOPED_TRACE(plays);
        // Takes one second off the end in each round, from 8 to 7 and then to 6 seconds. Position
        // 5 lies before both cuts and so keeps its meaning.
        convert([&] { select(0, memo->duration() - 1, false); }, plays);
        EXPECT_FALSE(coordinator->isRunning());
        EXPECT_EQ(coordinator->position(), 5) << "at the same words";
    }
    EXPECT_NEAR(memo->duration(), 6, 0.05);
}

TEST_F(RefactorRecordingTest, PlaysThePartAndNothingElse) {
    const auto memo = tones(u"wav"_s, u"First"_s);
    // Gives the list a next memo, so that going on to it after the part would be possible and
    // noticed.
    tones(u"wav"_s, u"Second"_s);
    coordinator->setActionAtPlaybackEnd(RecordingAudioManager::PlayNextMemo);
    load(memo, RecordingAudioManager::PlayingMode);
    coordinator->setPosition(2.5);
    open({memo});
    // Here heard lists positions that must be passed and stop is where playing ends. Cutting out 1
    // to 6 plays 0 to 1 and then 6 to 8, so 0.5, 6.5 and 7.5 occur and nothing near 3 does.
    const struct {
        double start, end;
        bool isExcluded;
        QList<double> heard;
        double stop;
    } cases[] = {
        {2, 4, false, {2.5, 3.5}, 4}, {6, 8, false, {6.5, 7.5}, 8}, {1, 6, true, {0.5, 6.5, 7.5}, 8}};
    for (const auto &[start, end, isExcluded, heard, stop] : cases) {
        select(0, 8, false);
        select(start, end, isExcluded);
        press(u"Play"_s);
        QList<double> positions;
        // Each look moves time on by 0.04 seconds and notes the position. The step has to stay
        // well below the 0.1 allowed when the positions are compared.
        ASSERT_TRUE(wait([&] {
            MainLoop::shared().advance(0.04);
            positions << coordinator->position();
            return !coordinator->isRunning();
        }));
        for (const double position : heard)
            EXPECT_TRUE(std::any_of(positions.begin(), positions.end(), [&](double one) {
                return std::abs(one - position) < 0.1;
            })) << position;
        // The margins allow for the step and for sound already under way: for 2 to 4, positions
        // between 1.9 and 4.25 pass.
        for (const double position : positions)
            EXPECT_TRUE(isExcluded ? position < start + 0.25 || position > end - 0.25
                                   : position > start - 0.1 && position < end + 0.25)
                << position;
        EXPECT_NEAR(coordinator->position(), stop, 0.25);
        EXPECT_EQ(coordinator->recording(), memo);
        settle();
    }
    press(u"Cancel"_s);
    // Playing the part needs other settings for the time being; after Cancel both the action at
    // the end and the position are as before.
    EXPECT_EQ(coordinator->actionAtPlaybackEnd(), RecordingAudioManager::PlayNextMemo);
    EXPECT_NEAR(coordinator->position(), 2.5, 0.01) << "where it was before";
}

TEST_F(RefactorRecordingTest, ADoubleClickAndSpacePlayThePart) {
    open({tones(u"wav"_s)});
    // Must count as one start: if the second click paused again, nothing would be running.
    doubleClick(u"Play"_s);
    EXPECT_TRUE(coordinator->isRunning());
    press(u"Pause"_s);
    auto *rows = screen->tableView();
    rows->setFocus();
    // Brings the table to its first row, so that Space arrives from a known place. Space then
    // starts and, pressed again, stops.
    QTest::keyClick(rows, Qt::Key_Home);
    QTest::keyClick(rows, Qt::Key_Space);
    EXPECT_TRUE(coordinator->isRunning());
    QTest::keyClick(rows, Qt::Key_Space);
    EXPECT_FALSE(coordinator->isRunning());
}

} // namespace

TEST_F(RefactorRecordingTest, AllOfAMemoIsAllThatItHasByThen) {
    const auto memo = tones(u"wav"_s);
    open({memo});
    // The file grows from 8 to 12 seconds while the screen is open. As no part was chosen, the
    // conversion must take the 12 seconds and not stop at the 8 it knew when it opened.
    saveSound(memo->currentURL().path(), tone({44100, 1}, 12, 300));
    memo->recalculateFileInfoData();
    finishWork();
    finish(u"Replace"_s);
    EXPECT_TRUE(alerts.isEmpty());
    EXPECT_NEAR(memo->duration(), 12, 0.05);
}
