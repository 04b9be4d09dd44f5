/*
 * Records onto a simulated disk of 2 MB until it is full, and checks what is given up for the take
 * to go on: the program's own safety copies go, while what the user deleted stays in the trash.
 * The small home has to be in place before the coordinator's fixture opens anything in it.
 */
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Files/Containers.h"
#include "Sonvera/Coordinator/SafetyCopies.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "Tests/Sonvera/Coordinator/CoordinatorTest.h"
#include "Tests/Support/SimulatedDisks.h"

#include <QDir>

namespace {
/// A disk of 2 MB for all that the program keeps.
class SmallHome {
protected:
    SmallHome() {
        // The containers have to be looked up anew, or they would still be those of the former
        // home.
        qputenv("SONVERA_HOME", m_folder.path().toUtf8());
        Containers::reset();
    }

private:
    // Declared before the disk, which needs its path.
    const QTemporaryDir m_folder;
    SmallDisk m_disk{m_folder.path(), 2 << 20};
};

// The order of the bases matters: SmallHome is built first and destroyed last, so the coordinator
// works within the small disk from beginning to end.
class FullDiskTest : public SmallHome, public CoordinatorTest {
protected:
    /// Puts a file into the trash, whose list doesn't know of it.
    static Url put(const QString &name, qint64 size) {
        const Url url = KTNSFileManagerTrash::defaultManager()->baseURL().appendingPathComponent(name);
        QFile file(url.path());
        EXPECT_TRUE(file.open(QFile::WriteOnly) && file.write(QByteArray(size, 'x')) == size);
        return url;
    }
    static QStringList trashed() {
        // Comes sorted by name, which the comparisons below rely on.
        return QDir(KTNSFileManagerTrash::defaultManager()->baseURL().path()).entryList(QDir::Files);
    }
};
} // namespace

TEST_F(FullDiskTest, SafetyCopiesGoBeforeATakeStops) {
    UserDefaults::setCompressNewRecordings(true);
    UserDefaults::setTrashcanEnabled(true);
    ASSERT_TRUE(KTNSFileManagerTrash::defaultManager()->registerItemAtFileURL(put(u"Deleted.m4a"_s, 1 << 18),
        MemoFolders::localReferenceURL().appendingPathComponent(u"Deleted.m4a"_s)));
    for (const QString &name : {u"1.wav"_s, u"2.wav"_s})
        SafetyCopies::add(put(name, 1000));
    // As a crash leaves one.
    put(u"Older.wav"_s, 1 << 19);
    SafetyCopies::addLeft(u"Older.wav"_s);
    // Adding 2.wav has already removed 1.wav, while the copy that was left over stays beside it.
    EXPECT_EQ(trashed(), QStringList({u"2.wav"_s, u"Deleted.m4a"_s, u"Older.wav"_s}));
    const auto memo = newMemo(u"Long"_s, u"m4a"_s);
    memo->setSampleRate(48000);
    memo->setNumberOfChannels(2);
    load(memo, RecordingAudioManager::RecordingMode);
    ASSERT_TRUE(coordinator->start());
    // The take is expected to stop by itself when the disk is full; 1000 seconds merely keep the
    // loop from running on.
    while (coordinator->isTaking() && coordinator->position() < 1000)
        advance(5);
    // Read before the remaining work is finished, to compare with what the memo has kept.
    const double end = coordinator->position();
    finishWork();
    EXPECT_EQ(trashed(), QStringList(u"Deleted.m4a"_s)) << "what the user threw away may be wanted";
    EXPECT_EQ(errors.size(), 1);
    // The simulated clock is ahead of the disk.
    EXPECT_GT(memo->duration(), end - 30);
    // Deleted.m4a holds 262,144 of the 2,097,152 bytes, so at most 1,835,008 are left, and the
    // memo must have got more than half of the disk.
    EXPECT_GT(memo->fileSize(), 1U << 20);
}
