#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Sonvera/Import/MemoImport.h"
#include "Sonvera/Recording/RecordingSession.h"
#include "Sonvera/Settings/CloudSetting.h"
#include "Sonvera/Settings/TrashViewController.h"
#include "Tests/Sonvera/Coordinator/CoordinatorTest.h"
#include "Tests/Support/FailingFileWrites.h"

#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Files/CloudContainer.h"

#include <QDir>

#include <sys/mount.h>

class FailuresTest : public CoordinatorTest {
protected:
    FailuresTest() {
        RecordingList::setSharedRecordingList(list);
        UserAlert::presenter() = [this](const UserAlert &alert) { alerts << alert.message; };
    }
    ~FailuresTest() override {
        finishWork();
        UserAlert::presenter() = {};
        RecordingList::setSharedRecordingList(nullptr);
    }
    Recording::Pointer memoWithSound() {
        const auto memo = newMemo();
        saveSound(memo->currentURL().path(), tone({44100, 1}, 0.3, 440));
        memo->recalculateFileInfoData();
        EXPECT_TRUE(memo->commitSynchronously(true));
        finishWork();
        return memo;
    }

    const QTemporaryDir folder;
    QStringList alerts;
};

TEST_F(FailuresTest, SayTheSameEverywhere) {
    const struct {
        int number;
        const char *remedy;
    } failures[] = {
        {ENOSPC, "The disk is full. Delete something to make room, then go on."},
        {EACCES, "The folder can’t be written to. Check who may change it, and whether its disk is locked."},
        {EROFS, "The folder can’t be written to. Check who may change it, and whether its disk is locked."},
        {ENOLCK, "The file is in use. Close it in other programs, or wait a moment, then try again."},
    };
    const auto session = make<RecordingSession>(coordinator);
    QDir().mkpath(folder.filePath(u"cloud/Documents"_s));
    CloudContainer::setShared(make<CloudContainer>(Url::fromFilePath(folder.filePath(u"cloud"_s), true)));
    ASSERT_TRUE(MemoFolders::claimCloudFolder());
    const auto setting = make<CloudSetting>();
    const Url file = Url::fromFilePath(folder.filePath(u"Walk.m4a"_s), false);
    saveSound(file.path(), tone({44100, 1}, 0.3, 440));
    Recording::Pointer memo;
    const struct {
        const char *name;
        std::function<void()> prepares, fails;
    } ways[] = {
        {"recording",
            [&] {
                session->beginNew();
                session->record();
                ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
            },
            [&] { advance(2); }},
        {"import", [] {}, [&] { MemoImport::importFiles(list, {file}); }},
        {"conversion", [&] { memo = memoWithSound(); }, [&] { memo->convertToAAC(0); }},
        {"cloud", [&] { memo = memoWithSound(); }, [&] { UserDefaults::setUseiCloud(true); }},
    };
    for (const auto &[number, remedy] : failures)
        for (const auto &[name, prepares, fails] : ways) {
            SCOPED_TRACE(testing::Message() << name << ": " << strerror(number));
            prepares();
            alerts.clear();
            {
                const FailingFileWrites broken(1, number);
                fails();
                EXPECT_TRUE(wait([&] { return !alerts.isEmpty(); }));
            }
            EXPECT_TRUE(alerts.value(0).contains(QString::fromUtf8(remedy))) << qPrintable(alerts.value(0));
            session->finish();
            finishWork();
        }
    CloudContainer::setShared(nullptr);
}

TEST_F(FailuresTest, SayTheSameInTheTrash) {
    const auto trash = KTNSFileManagerTrash::defaultManager();
    const QString locked = trash->baseURL().path() + u"/Locked"_s;
    QDir().mkpath(locked);
    const QByteArray path = locked.toUtf8();
    if (::mount("tmpfs", path.constData(), "tmpfs", 0, nullptr) != 0)
        GTEST_SKIP() << "only root may mount";
    saveSound(locked + u"/Walk.m4a"_s, tone({44100, 1}, 0.3, 440));
    EXPECT_EQ(::mount(nullptr, path.constData(), nullptr, MS_REMOUNT | MS_RDONLY, nullptr), 0);
    TrashViewController::emptyTrash();
    EXPECT_TRUE(wait([&] { return !alerts.isEmpty(); }));
    EXPECT_TRUE(alerts.value(0).startsWith(u"The folder can’t be written to."_s))
        << qPrintable(alerts.value(0));
    EXPECT_EQ(::umount(path.constData()), 0);
    trash->emptyTrashAndReturnError();
}

TEST_F(FailuresTest, KnowWhatHelpsAgainstTheirCause) {
    using Sound = UserAlert::Sound;
    const Error full = Error::cocoa(CocoaError::FileWriteOutOfSpace);
    const Error unreadable = Error::fromErrno(EACCES, u"/memo.m4a"_s);
    const struct {
        Error error;
        Sound sound;
        const char *begin;
    } cases[] = {
        {Error(u"Other"_s, 1, u"Stopped"_s).withUnderlying(full), Sound::None, "The disk is full."},
        {Error(CocoaErrorDomain, full.code(), u"The server is full."_s), Sound::None, "The server is full."},
        {unreadable, Sound::Recording, "The file may not be opened."},
        {Error::url(UrlError::NotConnectedToInternet), Sound::None, "The server can’t be reached."},
        {Error::cocoa(CocoaError::UbiquityServerNotAvailable), Sound::None, "The cloud folder can’t"},
        {Error::posix(EACCES), Sound::Recording, "Sonvera may not use the microphone."},
        {Error::posix(ENODEV), Sound::Recording, "The microphone isn’t connected."},
        {Error::fromErrno(ENODEV, u"/memo.m4a"_s, true), Sound::Recording, ""},
        {Error::posix(EBUSY), Sound::Recording, "Check that a microphone is connected"},
        {Error::posix(ENODEV), Sound::Playing, "There is no speaker."},
        {Error::posix(ECONNRESET), Sound::Playing, "The system’s sound service"},
        {Error::posix(ECONNRESET), Sound::None, ""},
    };
    for (const auto &[error, sound, begin] : cases) {
        const QString remedy = UserAlert::remedyFor(error, sound), wanted = QString::fromUtf8(begin);
        EXPECT_TRUE(wanted.isEmpty() ? remedy.isEmpty() : remedy.startsWith(wanted)) << qPrintable(remedy);
    }
}
