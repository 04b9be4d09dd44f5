// Labels: threads
#include "SonveraShared/Model/RecordingList.h"

#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "Tests/Support/QtPrinters.h"

#include <gmock/gmock.h>

namespace {

class RecordingListTest : public testing::Test {
protected:
    Recording::Pointer add(const RecordingRow &row) {
        auto recording = make<Recording>(row, RecordingDatabase::Pointer(), list);
        list->addRecording(recording);
        return recording;
    }
    QString titles() const {
        QStringList titles;
        for (const auto &recording : list->arrayCopy())
            titles.append(recording->title());
        return titles.join(u' ');
    }

    const RecordingList::Pointer list = make<RecordingList>();
};

TEST_F(RecordingListTest, HasSevenOrders) {
    add({.title = u"b"_s, .date = Date(1), .duration = 3, .reminderDate = Date(10)});
    add({.title = u"A"_s, .date = Date(2), .duration = 1, .star = 1});
    add({.title = u"Ü"_s, .date = Date(3), .duration = 4, .star = 1, .reminderDate = Date(20)});
    add({.title = u"ü"_s, .date = Date(4), .duration = 2});
    const struct {
        qint64 type;
        const char16_t *titles;
    } cases[] = {{1, u"A b Ü ü"}, {5, u"ü Ü b A"}, {2, u"Ü b ü A"}, {3, u"Ü A ü b"}, {4, u"b A Ü ü"},
        {6, u"A ü b Ü"}, {0, u"ü Ü A b"}, {7, u"ü Ü A b"}};
    for (const auto &[type, expected] : cases) {
        list->setRecordingsSortingType(type);
        EXPECT_EQ(titles(), QString::fromUtf16(expected)) << type;
    }
    UserDefaults::setRecordingsSortingType(4);
    MainLoop::shared().runPending();
    EXPECT_EQ(titles(), u"b A Ü ü"_s);
}

TEST_F(RecordingListTest, MovesAMemoWhoseKeyChanged) {
    list->setRecordingsSortingType(1);
    const auto a = add({.title = u"a"_s}), c = add({.title = u"c"_s}), e = add({.title = u"e"_s});
    QList<std::pair<Change::Kind, qint64>> changes;
    const Observation observation = list->observe(KTNSSortedArrayArrayKey, [&](const Change &change) {
        changes.append({change.kind, change.indexes.first()});
    });
    c->setDate(Date(9));
    c->setTitle(u"D"_s);
    EXPECT_TRUE(changes.isEmpty());
    c->setTitle(u"f"_s);
    using Kind = Change::Kind;
    EXPECT_EQ(changes, (QList<std::pair<Kind, qint64>>{{Kind::Removal, 1}, {Kind::Insertion, 2}}));
    EXPECT_EQ(titles(), u"a e f"_s);
    // Its new key counts wherever the next one goes.
    add({.title = u"g"_s});
    EXPECT_EQ(titles(), u"a e f g"_s);
}

TEST_F(RecordingListTest, KeepsItsOrderWhateverDateAFileNames) {
    const auto a = add({.title = u"a"_s, .date = Date(3)}), b = add({.title = u"b"_s, .date = Date(2)}),
               c = add({.title = u"c"_s, .date = Date(1)});
    const auto nothing = QVariant::fromValue(Date(std::numeric_limits<double>::quiet_NaN()));
    b->setRecordingInfoFromDictionary({{u"date"_s, nothing}, {u"reminderDate"_s, nothing}}, true, false);
    EXPECT_FALSE(b->reminderDate());
    a->setDate(Date(0));
    EXPECT_EQ(titles(), u"b c a"_s);
    for (const auto &memo : {a, b, c})
        EXPECT_EQ(list->recordingAtIndex(list->indexOfObject(memo)), memo);
}

TEST_F(RecordingListTest, FindsMemosByWhatTheyAreNow) {
    const Url segment = MemoFolders::localReferenceURL().appendingPathComponent(u"Part.m4a"_s);
    const auto memo = add({.uid = u"1"_s, .title = u"a"_s, .fileName = u"Café.m4a"_s});
    const auto edited =
        add({.uid = u"2"_s, .title = u"b"_s, .fileName = u"b.m4a"_s, .editList = {{segment}}});
    EXPECT_EQ(list->recordingForUid(u"1"_s), memo);
    EXPECT_EQ(list->recordingForFileName(u"Cafe\u0301.m4a"_s), memo);
    EXPECT_EQ(list->recordingForFileName(u"Part.m4a"_s), edited);
    EXPECT_EQ(list->recordingForURL(segment), edited);
    EXPECT_EQ(list->recordingForURL(Url::fromFilePath(u"/elsewhere/Part.m4a"_s, false)), nullptr);
    EXPECT_TRUE(list->isFileUsed(segment, memo.get()));
    EXPECT_FALSE(list->isFileUsed(segment, edited.get()));

    memo->setFileName(u"New.m4a"_s, false);
    memo->setUid(u"3"_s);
    EXPECT_EQ(list->recordingForFileName(u"New.m4a"_s), memo);
    EXPECT_EQ(list->recordingForFileName(u"Café.m4a"_s), nullptr);
    EXPECT_EQ(list->recordingForUid(u"3"_s), memo);
    EXPECT_EQ(list->recordingForUid(u"1"_s), nullptr);
    EXPECT_EQ(list->recordingForUid({}), nullptr);
    EXPECT_EQ(list->recordingForFileName({}), nullptr);
}

TEST_F(RecordingListTest, KeepsUidsApart) {
    const auto first = add({.uid = u"1"_s}), second = add({.uid = u"1"_s});
    EXPECT_EQ(list->count(), 2);
    EXPECT_EQ(first->uid(), u"1"_s);
    EXPECT_EQ(second->uid().size(), 36);
    EXPECT_EQ(list->recordingForUid(second->uid()), second);
    list->addRecording(first);
    EXPECT_EQ(list->count(), 2);
}

TEST_F(RecordingListTest, RemovesSeveralInOneStep) {
    QList<Recording::Pointer> memos;
    for (const QString &title : {u"a"_s, u"b"_s, u"c"_s, u"d"_s})
        memos.append(add({.uid = title, .title = title}));
    int notices = 0;
    const Observation observation =
        list->observe(KTNSSortedArrayArrayKey, [&](const Change &) { ++notices; });
    list->removeRecordings({});
    list->removeRecordings({nullptr, make<Recording>()});
    EXPECT_EQ(notices, 0);
    list->eraseAndRemoveRecordings({memos[0], memos[2], memos[0]});
    EXPECT_EQ(notices, 1);
    EXPECT_EQ(list->count(), 2);
    EXPECT_EQ(list->recordingForUid(u"a"_s), nullptr);
    list->removeRecording(memos[1]);
    list->addRecording(memos[0]);
    EXPECT_EQ(list->arrayCopy().size(), 2);
    EXPECT_EQ(list->indexOfObject(memos[1]), NotFound);
}

TEST_F(RecordingListTest, ThreadsAddChangeAndRemoveMemos) {
    constexpr int threadCount = 4, memosEach = 50;
    list->setRecordingsSortingType(1);
    std::atomic<int> running = threadCount;
    std::vector<std::thread> threads;
    for (int number = 0; number < threadCount; ++number)
        threads.emplace_back([&, number] {
            for (int i = 0; i < memosEach; ++i) {
                const QString uid = u"%1-%2"_s.arg(number).arg(i);
                const auto memo = add({.uid = uid, .title = u"x"_s, .fileName = uid});
                EXPECT_EQ(list->recordingForUid(uid), memo);
                EXPECT_EQ(list->recordingForFileName(uid), memo);
                memo->setTitle(QString::number(i * 7 % memosEach));
                if (i % 2)
                    list->removeRecording(memo);
            }
            EXPECT_GE(list->arrayCopy().size(), memosEach / 2);
            --running;
        });
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return running == 0; }, 60));
    for (std::thread &thread : threads)
        thread.join();
    MainLoop::shared().runPending();

    const auto memos = list->arrayCopy();
    EXPECT_EQ(memos.size(), threadCount * memosEach / 2);
    EXPECT_TRUE(std::is_sorted(memos.begin(), memos.end(),
        [](const auto &one, const auto &other) { return one->compareNames(*other) < 0; }));
}

} // namespace
