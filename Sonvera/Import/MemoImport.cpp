#include "Sonvera/Import/MemoImport.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Files/FileReading.h"
#include "Platform/Files/FileTree.h"
#include "Platform/Files/TypeRegistry.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/PlatformProgress.h"
#include "Platform/Kernel/SystemPath.h"
#include "Platform/Kernel/Values.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"
#include "Sonvera/Import/ArrivingMemos.h"
#include "Sonvera/Import/PendingFiles.h"
#include "Sonvera/Navigation/RootScreens.h"
#include "Sonvera/Sending/FinishedMemo.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/AudioFiles/MemoFormats.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/FileRemovals.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/Files/TrashedFiles.h"
#include "SonveraShared/Model/RowSync.h"
#include "SonveraShared/Settings/TitleFormat.h"

#include <QDir>
#include <QDirIterator>
#include <QMimeData>
#include <QUrl>
#include <QUuid>

#include <algorithm>
#include <functional>
#include <map>
#include <shared_mutex>

namespace {
/// One import after the other, so that the inbox can be cleared between them.
const std::shared_ptr<DispatchQueue> &queue() {
    static const auto queue = DispatchQueue::serial(u"Import"_s);
    return queue;
}

/// Exclusively while the inbox is cleared.
std::shared_mutex &inboxUse() {
    static std::shared_mutex mutex;
    return mutex;
}

QString inbox() {
    return Containers::documents() + u"/Inbox"_s;
}

bool isRecognized(const Url &url) {
    return MemoFormats::fileExtensionIsRecognized(url.pathExtension());
}

Error unreadable() {
    return Error(CocoaErrorDomain, CocoaError::FileReadCorruptFile, localizedText(u"Import-NoSound"_s));
}

bool isReadable(const RecordingFile &file) {
    return file.loadAudioPropertiesAndReturnError().contains(RecordingFileAudioPropertyKeyDuration);
}

/// Only a repair tells an interrupted recording from a file of another kind. Changes the file, which has to
/// be a copy.
bool makeReadable(const Url &copy, Error *error) {
    const auto file = RecordingFile::recordingFileWithURL(copy);
    if (isReadable(*file))
        return true;
    const QVariant date = KT_attributesOfItemAtURL(copy).value(FileAttribute::modificationDate);
    Error problem;
    if (file->repairFileAndReturnError(&problem)) {
        // The memo's, if the file names none.
        FileManager::defaultManager().setAttributes({{FileAttribute::modificationDate, date}}, copy.path());
        return true;
    }
    // Other problems are such as a full disk.
    return fail(error,
        !problem || problem.is(CocoaErrorDomain, CocoaError::FileReadCorruptFile) ? unreadable() : problem);
}

/// Another program is about to make more of it.
bool isBeingWritten(const Url &url) {
    constexpr double secondsBetweenWrites = 10;
    const QVariant date = KT_attributesOfItemAtURL(url).value(FileAttribute::modificationDate);
    return isDate(date) && -date.value<Date>().secondsSinceNow() < secondsBetweenWrites &&
           DiskFile::isOpenForWriting(url.path());
}

/// A folder of its own keeps the file's name, which becomes the memo's title.
QString makeFolderInInbox(Error *error) {
    const QString folder = inbox() + u'/' + QUuid::createUuid().toString(QUuid::WithoutBraces);
    return FileManager::defaultManager().createFolder(folder, true, {}, error) ? folder : QString();
}

constexpr qsizetype identifierLength = 36;

/// Of a file that is named after its import, as a folder for each would cost more than all the rest; or null.
/// It's hidden, so that those who follow the memos' folder aren't told of it several times.
QString identifierIn(const QString &name) {
    const QString identifier = name.mid(1, identifierLength);
    return name.startsWith(u'.') && !QUuid(identifier).isNull() ? identifier : QString();
}

/// A copy has no other name until it's whole.
bool isPartOfCopy(const QFileInfo &item) {
    const QString name = item.fileName();
    return item.isFile() && name.size() == identifierLength + 1 && !identifierIn(name).isNull();
}

/// The one that the memo is to get.
QString nameOfCopy(const Url &copy) {
    const QString name = copy.lastPathComponent();
    return identifierIn(name).isNull() ? name : name.sliced(identifierLength + 2);
}

bool isOwnCopy(const Url &url) {
    return !identifierIn(url.lastPathComponent()).isNull() ||
           !QUuid(url.deletingLastPathComponent().lastPathComponent()).isNull();
}

/// Where names aren't UTF-8, most are Latin-1.
QString readableNameOf(const Url &url) {
    const QString name = url.lastPathComponent();
    if (!name.contains(QChar::ReplacementCharacter))
        return name;
    const QByteArray path = systemPath(url.path());
    const QByteArray bytes = path.sliced(path.lastIndexOf('/') + 1);
    return textOf(bytes).toUtf8() == bytes ? name : QString::fromLatin1(bytes);
}

Recording::Pointer takeCopy(
    const RecordingList::Pointer &list, const Url &copy, Error *error, const QString &name = {}) {
    Error problem;
    const auto recording = list->addRecordingFromURL(copy, name, &problem);
    if (!recording)
        fail(error, problem ? problem : Error::cocoa(CocoaError::FileWriteUnknown));
    return recording;
}

/// Tells most sounds of one length apart. Some have to be read as a whole to open them, so that each memo's
/// is taken only once.
size_t sampleOf(const AudioFileReader &sound) {
    const qint64 count = sound.packetCount();
    size_t sample = size_t(count);
    for (const qint64 part : {1, 2, 3})
        sample = qHash(sound.storedPacket(count * part / 4), sample);
    return sample;
}

/// From any thread.
class FileImport {
public:
    FileImport(const RecordingList::Pointer &list, const KTNSProgress::Pointer &progress)
        : list(list)
        , m_progress(progress) {
        for (const auto &memo : list->arrayCopy())
            m_former.emplace(memo->duration(), FormerMemo{memo, {}});
    }

    bool copy(const Url &url, const Url &copy, KTNSProgress &ownProgress, Error *error) {
        const quint64 size = KT_sizeOfItemAtURL(url);
        const auto turn = turnOf(size);
        const auto copying = [&](qint64 copied) {
            m_progress->setCurrentProgress(float(m_copiedBytes + quint64(copied)));
            ownProgress.setCurrentProgress(float(copied));
            return !m_progress->isCanceled();
        };
        FileManager &files = FileManager::defaultManager();
        const QString part = inbox() + u"/."_s + identifierIn(copy.lastPathComponent());
        const bool isDone = copyTree(systemPath(url.path()), systemPath(part), false, copying, error) &&
                            files.moveItem(part, copy.path(), error);
        if (!isDone)
            files.removeItem(part);
        m_copiedBytes += size;
        return isDone;
    }

    /// One that was there before and has the same sound, whatever it's called by now: a recorder's folder is
    /// dropped again and again. What the file of a memo says may be news.
    Recording::Pointer knownMemoOf(const Url &url, const AudioFileReader &sound) {
        const double duration = double(sound.length()) / sound.format().sampleRate;
        constexpr double rounding = 0.01;
        const auto first = m_former.lower_bound(duration - rounding),
                   last = m_former.upper_bound(duration + rounding);
        if (first == last)
            return nullptr;
        const QString uid = MemoFile(url).uid;
        const size_t sample = sampleOf(sound);
        const auto goesOn = [this] { return !m_progress->isCanceled(); };
        const std::lock_guard turn(m_mutex);
        const auto hasSameSound = [&](const Url &own, std::optional<size_t> &itsSample) {
            if (!itsSample)
                if (const auto itsSound = AudioFileReader::open(own.path()))
                    itsSample = sampleOf(*itsSound);
            return itsSample == sample && AudioFileConverter::audioContentsEqualAtURL(url, own, goesOn);
        };
        // Most files are unchanged, which is found out much sooner.
        for (const bool isChanged : {false, true})
            for (auto former = first; former != last && !(isChanged && !uid.isEmpty()); ++former) {
                auto &[memo, itsSample] = former->second;
                const Url own = memo->currentURL();
                if (!own || memo->containsSourceFileDescriptions() ||
                    !(isChanged ? hasSameSound(own, itsSample) : haveSameContent(url, own, goesOn)) ||
                    memo->isBeingCut() || memo->isDeleted())
                    continue;
                m_copiedBytes += KT_sizeOfItemAtURL(url);
                return memo;
            }
        return nullptr;
    }

    bool wasThereBefore(const Recording::Pointer &memo) const {
        return std::ranges::any_of(m_former, [&](const auto &former) { return former.second.memo == memo; });
    }

    const RecordingList::Pointer list;

private:
    /// One large file after the other, which most disks do faster than several at once.
    std::unique_lock<std::mutex> turnOf(quint64 size) {
        constexpr quint64 largeBytes = 1 << 20;
        return size >= largeBytes ? std::unique_lock(m_mutex) : std::unique_lock<std::mutex>();
    }

    struct FormerMemo {
        Recording::Pointer memo;
        std::optional<size_t> sample;
    };

    /// By their lengths in seconds.
    std::multimap<double, FormerMemo> m_former;
    const KTNSProgress::Pointer m_progress;
    std::mutex m_mutex;
    std::atomic<quint64> m_copiedBytes = 0;
};

struct GivenFile {
    Url url;
    /// Of the note for the next start.
    QString identifier;
    std::shared_ptr<ArrivingMemo> arriving;
};

struct Imported {
    Recording::Pointer memo;
    /// Why there is none yet.
    bool isDamaged = false, isInTrash = false;
    Error error;
};

/// As the list and the trash know it, whatever links lead there.
Url ownPlaceOf(const Url &given) {
    const Url url = given.resolvingSymlinks();
    for (const Url &folder : {MemoFolders::localReferenceURL(), MemoFolders::ubiquitousReferenceURL(),
             KTNSFileManagerTrash::defaultManager()->baseURL()}) {
        QString rest;
        if (folder && Paths::leadsInside(url.path(), folder.path(), &rest) && !rest.isEmpty())
            return Url::fromFilePath(Paths::standardized(folder.path()) + rest, false);
    }
    return url;
}

/// Without `repair`, a file that needs one is only told to be damaged, and one in the trash to be there.
Recording::Pointer importFile(
    FileImport &import, const GivenFile &source, PlatformProgress *repair, Imported &result) {
    bool *const isDamaged = &result.isDamaged;
    Error *const error = &result.error;
    const Url &given = source.url, url = ownPlaceOf(given);
    if (const auto known = import.list->recordingForURL(url))
        return known;
    if (KT_attributesOfItemAtURL(url, error).value(FileAttribute::type) != FileAttribute::typeRegular) {
        if (error && !*error)
            *error = unreadable();
        return nullptr;
    }
    if (isBeingWritten(url)) {
        fail(
            error, Error(CocoaErrorDomain, CocoaError::FileLocking, localizedText(u"Import-BeingWritten"_s)));
        return nullptr;
    }
    if (!isRecognized(given)) {
        fail(error,
            Error(CocoaErrorDomain, CocoaError::FileReadCorruptFile, localizedText(u"Import-OtherKind"_s)));
        return nullptr;
    }
    const auto sound = AudioFileReader::open(url.path());
    *isDamaged = !sound;
    if (KT_sizeOfItemAtURL(url) == 0 ||
        (*isDamaged && !RecordingFile::recordingFileWithURL(url)->needsRepair())) {
        *isDamaged = false;
        fail(error, unreadable());
        return nullptr;
    }
    result.isInTrash =
        Paths::leadsInside(url.path(), KTNSFileManagerTrash::defaultManager()->baseURL().path());
    if (result.isInTrash || (*isDamaged && !repair))
        return nullptr;
    const QString folder = inbox(), name = readableNameOf(given);
    if (const auto known = *isDamaged ? nullptr : import.knownMemoOf(url, *sound))
        return known;
    if (!FileManager::defaultManager().createFolder(folder, true, {}, error))
        return nullptr;
    const Url copy = Url::fromFilePath(folder, true)
                         .appendingPathComponent(fittingFileName(u'.' + source.identifier + u' ' + name));
    // Mostly, it has become the memo's.
    const auto removal = qScopeGuard([&] { FileManager::defaultManager().removeItem(copy.path()); });
    if (!import.copy(url, copy, *source.arriving->progress, error))
        return nullptr;
    // From now on, the inbox has it for the next start.
    PendingFiles::remove(source.identifier);
    // Its title and bookmarks go into it, also when it came from a disk that can't be written.
    QFile(copy.path())
        .setPermissions(QFile(copy.path()).permissions() | QFile::ReadOwner | QFile::WriteOwner);
    if (*isDamaged) {
        repair->becomeCurrent(1);
        const bool isRepaired = makeReadable(copy, error);
        repair->resignCurrent();
        if (!isRepaired)
            return nullptr;
    }
    // The memo looks at it next.
    const auto known = sound ? AudioFileReader::keepOwnCopy(copy.path(), *sound) : nullptr;
    return takeCopy(import.list, copy, error, name);
}

/// Whoever sees the memos may delete the originals, such as on a recorder. Nobody waits for it.
void bringToDisk(const QList<Recording::Pointer> &memos) {
    DispatchQueue::global()->async([memos] {
        QList<MemoImport::Failure> failures;
        for (const auto &memo : memos) {
            const Url url = memo->currentURL();
            Error error;
            DiskFile file;
            if (!(file.open(url.path(), DiskFile::Mode::Reading, &error) && file.sync(&error)) &&
                !error.isNoSuchFile())
                failures.append({url.lastPathComponent(), UserAlert::reasonOf(error)});
        }
        MemoImport::tellFailures(failures);
    });
}

/// The formats of the data that are sound, with the extensions of their files.
QList<std::pair<QString, QString>> soundFormats(const QMimeData *data) {
    QList<std::pair<QString, QString>> found;
    for (const QString &format : data->formats()) {
        const QString extension = MemoFormats::fileExtensionForUTI(TypeRegistry::typeForMimeType(format));
        if (!extension.isNull())
            found.append({format, extension});
    }
    return found;
}

QList<Url> filesIn(const QMimeData *data) {
    QList<Url> files;
    for (const QUrl &url : data->urls()) {
        // Names that aren't UTF-8 would keep their escapes.
        const QByteArray path = QByteArray::fromPercentEncoding(url.path(QUrl::FullyEncoded).toLatin1());
        if (url.isLocalFile())
            files.append(Url::fromFilePath(textOf(path), false));
    }
    return files;
}

/// Forms in which phones and recorders keep them, and which no type calls sound.
bool isOtherRecording(const QString &extension) {
    static const QSet<QString> extensions{
        u"3gp"_s, u"3gpp"_s, u"3ga"_s, u"awb"_s, u"dss"_s, u"ds2"_s, u"dvf"_s, u"msv"_s};
    return extensions.contains(extension.toLower());
}

/// The sounds in a folder and below it. With those that can't be taken, and with what can't be looked into,
/// so that the user is told of them.
QList<Url> soundsBelow(const QByteArray &folder) {
    QList<QByteArray> names, folders;
    if (!readNames(folder, names, &folders))
        return {Url::fromFilePath(textOf(folder), false)};
    std::sort(names.begin(), names.end());
    QList<Url> sounds;
    for (const QByteArray &name : std::as_const(names)) {
        // Macs leave a hidden file beside each one on a stick.
        if (name.startsWith('.'))
            continue;
        const QByteArray path = folder + '/' + name;
        const Url url = Url::fromFilePath(textOf(path), false);
        const QString type = TypeRegistry::typeForExtension(url.pathExtension());
        if (folders.contains(name))
            sounds << soundsBelow(path);
        else if (isRecognized(url) || TypeRegistry::conforms(type, TypeIdentifier::audio) ||
                 TypeRegistry::conforms(type, u"public.archive"_s) || isOtherRecording(url.pathExtension()))
            sounds << url;
    }
    return sounds;
}

/// Puts what is in folders in their place. Answers the folders' identifiers, for when the files are on
/// record.
QStringList openFolders(QList<Url> &files, QStringList &identifiers) {
    QStringList opened;
    for (qsizetype index = files.size() - 1; index >= 0; --index) {
        bool isFolder = false;
        KT_fileExistsAtURL(files[index], &isFolder);
        const QList<Url> sounds = isFolder ? soundsBelow(systemPath(files[index].path())) : QList<Url>();
        // The import says that a folder has none.
        if (sounds.isEmpty())
            continue;
        opened << identifiers[index];
        files = files.first(index) + sounds + files.sliced(index + 1);
        identifiers = identifiers.first(index) + PendingFiles::add(sounds) + identifiers.sliced(index + 1);
    }
    return opened;
}
} // namespace

void MemoImport::tellFailures(const QList<Failure> &failures) {
    if (!failures.isEmpty())
        alertOfFailures(localizedText(u"Import-FailedTitle"_s), failures).present();
}

void MemoImport::showFirst(const QList<Recording::Pointer> &memos) {
    auto *screens = RootScreens::shared();
    // Whoever writes a transcript meanwhile would go on in this one's.
    if (screens && !memos.isEmpty() && memosBeingNamed().isEmpty() &&
        screens->isRecordingControllerHidden() &&
        !RecordingAudioManager::sharedRecordingAudioManager()->isRunningOrStarting())
        screens->presentRecordingAndStartPlaying(memos.front(), false);
}

static void importNotedFiles(const RecordingList::Pointer &list, const QList<Url> &files,
    const QStringList &identifiers, MemoImport::Completion completion) {
    auto progress = KTNSProgress::progress();
    progress->setName(localizedText(u"Import-Progress"_s));
    progress->setCancelable(true);
    progress->setBackgroundTask(true);
    queue()->async([list, files = files, identifiers = identifiers, completion = std::move(completion),
                       progress]() mutable {
        const QStringList opened = openFolders(files, identifiers);
        const auto repair = make<PlatformProgress>(files.size());
        progress->setProgressProcessorBlock([repair](const KTNSProgress::Pointer &) { repair->cancel(); });
        quint64 total = 0;
        std::vector<Imported> results(size_t(files.size()));
        QList<GivenFile> sources;
        QList<std::shared_ptr<ArrivingMemo>> arriving;
        for (qsizetype index = 0; index < files.size(); ++index) {
            // Not listed by itself.
            const auto ownProgress = std::make_shared<KTNSProgress>();
            const quint64 size = KT_sizeOfItemAtURL(files[index]);
            total += size;
            ownProgress->setMaxProgress(float(std::max<quint64>(size, 1)));
            arriving << make<ArrivingMemo>(readableNameOf(files[index]), ownProgress);
            sources << GivenFile{files[index], identifiers[index], arriving.last()};
        }
        progress->setMaxProgress(float(std::max<quint64>(total, 1)));
        ArrivingMemos::shared()->add(arriving);
        PendingFiles::waitUntilAdded();
        for (const QString &folder : opened)
            PendingFiles::remove(folder);
        FileImport import(list, progress);
        const auto hasArrived = [&](qsizetype index) {
            ArrivingMemos::shared()->remove(sources[index].arriving);
            // There may be thousands.
            if (const auto &memo = results[size_t(index)].memo)
                memo->dehydrate();
        };
        const auto importFileAt = [&](qsizetype index, PlatformProgress *repair) {
            if (progress->isCanceled())
                return;
            Imported &result = results[size_t(index)];
            result.memo = importFile(import, sources[index], repair, result);
            if (!result.isInTrash && (!result.isDamaged || repair))
                hasArrived(index);
        };
        {
            RowSync rows;
            const auto importing = DispatchQueue::concurrent(u"Imported files"_s, MemoImport::MemosAtATime);
            for (qsizetype index = 0; index < files.size(); ++index)
                importing->async([&, index] {
                    const RowSync::Use use(rows);
                    importFileAt(index, nullptr);
                });
            importing->drain();
        }
        // What was a memo before comes back as it was, and leaves the trash.
        QList<qsizetype> trashed;
        for (qsizetype index = 0; index < files.size(); ++index)
            if (results[size_t(index)].isInTrash)
                trashed << index;
        if (!trashed.isEmpty())
            waitForRemovals();
        const auto trash = trashed.isEmpty() ? nullptr : std::make_unique<TrashedFiles>();
        // They are stored together.
        constexpr qsizetype most = 100;
        for (; !trashed.isEmpty() && !progress->isCanceled();
             trashed.remove(0, std::min(most, trashed.size()))) {
            QList<Url> some;
            for (const qsizetype index : trashed.first(std::min(most, trashed.size())))
                some << ownPlaceOf(files[index]);
            list->takeBackFromTrash(
                some, *trash, [&](qsizetype number, const auto &memo, const Error &error) {
                    results[size_t(trashed[number])] = {.memo = memo, .error = error};
                    hasArrived(trashed[number]);
                });
        }
        QList<Recording::Pointer> memos;
        QList<MemoImport::Failure> failures;
        // A repair can take minutes: the others go first.
        for (const bool areDamaged : {false, true})
            for (qsizetype index = 0; index < files.size(); ++index) {
                const Imported &result = results[size_t(index)];
                if (result.isDamaged != areDamaged)
                    continue;
                if (areDamaged)
                    importFileAt(index, repair.get());
                PendingFiles::remove(identifiers[index]);
                if (result.memo && !memos.contains(result.memo))
                    memos.append(result.memo);
                else if (result.error && !progress->isCanceled())
                    failures.append({files[index].lastPathComponent(),
                        result.error.isNoSuchFile() ? localizedText(u"Import-Gone"_s)
                                                    : UserAlert::reasonOf(result.error)});
            }
        // The first one is shown.
        std::stable_partition(
            memos.begin(), memos.end(), [&](const auto &memo) { return !import.wasThereBefore(memo); });
        // Also those that were left out when the user cancelled.
        for (const auto &memo : arriving)
            ArrivingMemos::shared()->remove(memo);
        progress->setProgressFinishedWithError();
        MemoImport::tellFailures(failures);
        bringToDisk(memos);
        if (completion)
            MainLoop::shared().post([completion, memos] { completion(memos); });
    });
}

void MemoImport::importFiles(
    const RecordingList::Pointer &list, const QList<Url> &files, Completion completion) {
    for (const Url &file : files)
        FileReading::allow(file.path());
    importNotedFiles(list, files, PendingFiles::add(files), std::move(completion));
}

bool MemoImport::canImport(const QMimeData *data) {
    if (!data)
        return false;
    // Of files that can't be, the import says why.
    return !filesIn(data).isEmpty() || !soundFormats(data).isEmpty();
}

void MemoImport::importData(
    const RecordingList::Pointer &list, const QMimeData *data, Completion completion) {
    if (const QList<Url> files = filesIn(data); !files.isEmpty())
        return importFiles(list, files, std::move(completion));
    const auto formats = soundFormats(data);
    if (formats.isEmpty())
        return;
    // Each is the same sound in another form.
    const auto [type, extension] = formats.front();
    queue()->async([list, bytes = data->data(type), extension = extension, title = defaultTitle(),
                       completion = std::move(completion)] {
        Error error;
        Recording::Pointer memo;
        const QString folder = makeFolderInInbox(&error);
        const Url file =
            Url::fromFilePath(folder, true).appendingPathComponent(fittingFileName(title, {}, extension));
        if (!folder.isNull() && FileManager::defaultManager().writeFile(bytes, file.path(), &error)) {
            if (makeReadable(file, &error))
                memo = takeCopy(list, file, &error);
        }
        if (!folder.isNull())
            FileManager::defaultManager().removeItem(folder);
        if (!memo)
            tellFailures({{QString(), UserAlert::reasonOf(error)}});
        if (completion)
            MainLoop::shared().post([completion, memo] {
                completion(memo ? QList<Recording::Pointer>{memo} : QList<Recording::Pointer>());
            });
    });
}

Recording::Pointer MemoImport::takeFile(const RecordingList::Pointer &list, const QString &path,
    const QString &name, const std::function<bool(const Url &file)> &prepare, Error *error) {
    const std::shared_lock use(inboxUse());
    FileManager &files = FileManager::defaultManager();
    const QString folder = makeFolderInInbox(error);
    const Url file = Url::fromFilePath(folder, true).appendingPathComponent(name);
    Recording::Pointer memo;
    if (folder.isNull() || !files.moveItem(path, file.path(), error)) {
        files.removeItem(path);
    } else if (!makeReadable(file, error) || !prepare(file)) {
        files.removeItem(file.path());
    } else {
        memo = takeCopy(list, file, error);
    }
    // The folder stays while it holds something.
    if (!folder.isNull())
        QDir().rmdir(folder);
    return memo;
}

Recording::Pointer MemoImport::takeFetchedFile(
    const RecordingList::Pointer &list, const QString &path, const QString &name, Error *error) {
    // It is looked at here, and once more by its memo.
    const auto sound = AudioFileReader::keepOwnFile(path);
    const Url file = Url::fromFilePath(path, false);
    return sound || makeReadable(file, error) ? takeCopy(list, file, error, name) : nullptr;
}

Recording::Pointer MemoImport::takeOwnFile(
    const RecordingList::Pointer &list, const Url &file, Error *error) {
    Recording::Pointer memo;
    queue()->sync([&] {
        if (!isRecognized(file))
            fail(error, unreadable());
        else if (makeReadable(file, error))
            memo = takeCopy(list, file, error);
    });
    return memo;
}

void MemoImport::importInbox(const RecordingList::Pointer &list) {
    if (!list->knowsItsRecordings())
        return;
    QList<PendingFiles::Entry> left = PendingFiles::takeLeft();
    // Memos that were leaving the trash have all their files first.
    RecordingList::listOperationQueue()->sync([] {});
    queue()->sync([&] {
        const std::unique_lock use(inboxUse());
        // Copies of files that are imported anew.
        QSet<QString> imported;
        for (const auto &[identifier, file] : left)
            if (KT_fileExistsAtURL(file))
                imported << identifier;
        for (const QFileInfo &item :
            QDir(inbox()).entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot)) {
            const QString name = item.fileName();
            if (isPartOfCopy(item) || imported.contains(identifierIn(name)) || imported.contains(name))
                FileManager::defaultManager().removeItem(item.filePath());
        }
        QDirIterator found(inbox(), QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
        while (found.hasNext()) {
            const Url url = Url::fromFilePath(found.next(), false);
            // Others hide what they haven't copied yet.
            if (!isRecognized(url) || (url.lastPathComponent().startsWith(u'.') && !isOwnCopy(url)) ||
                FileReading::turnOf(url.path()) != FileReading::Turn::Now)
                continue;
            Error error;
            if (makeReadable(url, &error) && list->addRecordingFromURL(url, nameOfCopy(url)))
                continue;
            MemoWork::memosLogger()->error(
                "Could not take in %@ (%@)", url.toString(), error.localizedDescription());
            // An import that was cut off had yet to find out; the user still has the original.
            if (error.is(CocoaErrorDomain, CocoaError::FileReadCorruptFile) && isOwnCopy(url))
                FileManager::defaultManager().removeItem(url.path());
        }
        // Folders that still hold something refuse to go.
        for (const QString &folder : QDir(inbox()).entryList(QDir::Dirs | QDir::NoDotAndDotDot))
            QDir(inbox()).rmdir(folder);
    });
    left.removeIf([](const auto &entry) {
        const bool waits = FileReading::turnOf(entry.file.path()) == FileReading::Turn::AfterOthers;
        if (waits)
            PendingFiles::leave(entry.identifier);
        return waits;
    });
    if (left.isEmpty())
        return;
    MainLoop::shared().post([list, left] {
        QList<Url> files;
        QStringList identifiers;
        for (const auto &[identifier, file] : left) {
            // What has left the trash is a memo again.
            if (isInTrash(file) && !KT_fileExistsAtURL(file)) {
                PendingFiles::remove(identifier);
                continue;
            }
            files << file;
            identifiers << identifier;
        }
        importNotedFiles(list, files, identifiers, {});
    });
}
