#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/Remote/ListedSize.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Files/DiskRoom.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Linux/SleepInhibitor.h"
#include "Platform/Network/HttpTransfer.h"
#include "Platform/Optional/ZipArchive.h"
#include "SonveraShared/Transcription/WhisperModels.h"

#include <QCryptographicHash>

namespace {
const QString publicModels = u"https://huggingface.co/ggerganov/whisper.cpp/resolve/main"_s;

Error wrongFile() {
    return Error(u"SVTranscriptionErrorDomain"_s, 3, localizedText(u"Error-TranscriptionWrongModel"_s));
}

/// One model on its way. Works on a thread that may wait.
class Download : public std::enable_shared_from_this<Download> {
public:
    Download(const WhisperModel &model, const KTNSProgress::Pointer &progress)
        : m_model(model)
        , m_progress(progress)
        , m_path(WhisperModels::folder() + u"/ggml-"_s + model.name + u".bin"_s)
        , m_part(m_path + u".part"_s) {}

    void cancel() {
        const std::lock_guard lock(m_mutex);
        if (m_transfer)
            m_transfer->cancel();
    }

    bool run(Error *error) {
        FileManager &files = FileManager::defaultManager();
        if (!files.createFolder(WhisperModels::folder(), true, {}, error))
            return false;
        Error problem;
        if (!fetch(&problem)) {
            // What came stays for the next time, unless others need the room now.
            if (m_fetched != m_part || problem.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace))
                files.removeItem(m_fetched);
            return fail(error, problem);
        }
        const bool isModel = unpack(error) && check(error);
        if (m_progress->isCanceled())
            return fail(error, Error::cocoa(CocoaError::UserCancelled));
        if (!isModel) {
            // Wrong bytes don't get better when more are added.
            files.removeItem(m_fetched);
            return false;
        }
        if (!(files.fileExists(m_path) ? files.replaceItem(m_path, m_fetched, error)
                                       : files.moveItem(m_fetched, m_path, error)))
            return false;
        files.removeItem(m_part);
        return true;
    }

private:
    static constexpr qint64 Piece = 4 << 20;
    struct Answer {
        HttpResponse response;
        QByteArray data;
        Error error;
        Semaphore hasEnded;
    };

    /// Gets the whole file into `m_fetched`, in pieces, so that little is lost when the connection breaks.
    bool fetch(Error *error) {
        const QVariant setting = KTLibrarySettings::sharedSettings().objectForKey(u"WhisperModelsURL"_s);
        QString folder = setting.toString().isEmpty() ? publicModels : setting.toString();
        while (folder.endsWith(u'/'))
            folder.chop(1);
        const QString name = folder + u"/ggml-"_s + m_model.name;
        Error problem;
        for (const QString &address : {name + u".bin"_s, name + u".zip"_s}) {
            problem = {};
            if (fetch(Url::fromString(address), &problem))
                return true;
            if (!problem.is(UrlErrorDomain, UrlError::FileDoesNotExist))
                break;
        }
        // Who wants words knows of no server whose address could be wrong.
        const bool isAway = problem.domain() == UrlErrorDomain &&
                            problem.code() != UrlError::FileDoesNotExist &&
                            problem.code() != UrlError::BadServerResponse;
        return fail(error,
            isAway ? Error::url(problem.code(), localizedText(u"Error-TranscriptionNetwork"_s)) : problem);
    }

    bool fetch(const Url &url, Error *error) {
        // A connection may break often, but one that never was there won't come soon.
        constexpr int Attempts = 30, FirstAttempts = 5;
        constexpr double LongestSilence = 60;
        DiskFile file;
        const bool exists = FileManager::defaultManager().fileExists(m_part);
        if (!file.open(m_part, exists ? DiskFile::Mode::Writing : DiskFile::Mode::Creating, error))
            return false;
        const auto begun = file.size(error);
        if (!begun)
            return false;
        qint64 here = qint64(*begun), total = -1;
        bool hasReceived = false;
        double lastReceived = MainLoop::shared().uptime();
        for (int failures = 0; total < 0 || here < total;) {
            m_progress->setCurrentProgress(float(here));
            const auto answer = fetchPiece(url, here);
            const int status = answer->response.status;
            if (status == 416 && here > 0) {
                // The file there has another length than the one that was begun, or this is all of it.
                if (totalOf(answer->response) == here)
                    return true;
                if (!file.truncate(0, error))
                    return false;
                here = 0;
                continue;
            }
            if (status == 200)
                return fetchWhole(url, error);
            if (status == 404)
                return fail(error,
                    Error::url(UrlError::FileDoesNotExist, localizedText(u"Error-TranscriptionNoModel"_s)));
            if (status >= 400)
                return fail(error,
                    Error::url(UrlError::BadServerResponse, localizedText(u"Error-TranscriptionServer"_s)));
            if (status == 206 && startOf(answer->response) == here) {
                if (const qint64 said = totalOf(answer->response); total >= 0 && said != total)
                    return fail(error, Error::url(UrlError::BadServerResponse));
                else
                    total = said;
                m_progress->setMaxProgress(float(std::max(total, m_model.size)));
                if (!hasRoomFor(total - here, error))
                    return false;
                if (!file.writeAt(quint64(here), answer->data, error))
                    return false;
                here += answer->data.size();
                if (!answer->data.isEmpty()) {
                    failures = 0;
                    hasReceived = true;
                    lastReceived = MainLoop::shared().uptime();
                    if (!answer->error)
                        continue;
                }
            }
            if (++failures == (hasReceived ? Attempts : FirstAttempts) ||
                MainLoop::shared().uptime() - lastReceived > LongestSilence)
                return fail(error, answer->error ? answer->error : Error::url(UrlError::BadServerResponse));
            MainLoop::shared().sleep(1);
            if (m_progress->isCanceled())
                return fail(error, Error::cocoa(CocoaError::UserCancelled));
        }
        if (here == total)
            return true;
        file.truncate(0);
        return fail(error, wrongFile());
    }

    static bool hasRoomFor(qint64 bytes, Error *error) {
        return leavesRoomForRecordings(WhisperModels::folder(), quint64(std::max<qint64>(bytes, 0))) ||
               fail(error, Error::cocoa(CocoaError::FileWriteOutOfSpace));
    }

    /// From a server that only gives whole files. Maybe it's none, but the login page of a network: what came
    /// before stays.
    bool fetchWhole(const Url &url, Error *error) {
        m_fetched = m_path + u".whole"_s;
        if (!hasRoomFor(m_model.size, error))
            return false;
        const HttpTransferOptions options = {.request = requestFor(url),
            .destinationFile = m_fetched,
            .mostBytesInFile = mostBytesOfFile(m_model.size)};
        const auto answer = transfer(options, 0, false);
        if (m_progress->isCanceled())
            return fail(error, Error::cocoa(CocoaError::UserCancelled));
        return !answer->error || fail(error, answer->error);
    }

    std::shared_ptr<Answer> fetchPiece(const Url &url, qint64 from) {
        HttpTransferOptions options = {.request = requestFor(url)};
        options.request.headers.set(u"Range"_s, u"bytes=%1-%2"_s.arg(from).arg(from + Piece - 1));
        return transfer(options, from, true);
    }

    static HttpRequest requestFor(const Url &url) {
        HttpRequest request = {.url = url};
        request.headers.set(u"Accept-Encoding"_s, u"identity"_s);
        return request;
    }

    std::shared_ptr<Answer> transfer(const HttpTransferOptions &options, qint64 from, bool isPiece) {
        const auto answer = std::make_shared<Answer>();
        const auto self = shared_from_this();
        const auto transfer = HttpTransfer::create(
            options, {
                         .response =
                             [self, answer, isPiece](const HttpResponse &response) {
                                 answer->response = response;
                                 // Gigabytes don't go into memory.
                                 if (isPiece && response.status == 200)
                                     self->cancel();
                             },
                         .progress =
                             [self, from, isPiece](const HttpTransfer::Counts &counts) {
                                 if (isPiece && counts.received > Piece)
                                     self->cancel();
                                 self->m_progress->setCurrentProgress(float(from + counts.received));
                             },
                         .finished =
                             [answer](const Error &error, const QByteArray &data) {
                                 answer->error = error;
                                 answer->data = data;
                                 answer->hasEnded.signal();
                             },
                     });
        {
            const std::lock_guard lock(m_mutex);
            m_transfer = transfer;
        }
        transfer->resume();
        if (m_progress->isCanceled())
            transfer->cancel();
        answer->hasEnded.wait();
        return answer;
    }

    // Of "bytes 0-99/1234", or "bytes */1234". -1 where it says nothing of the kind.
    static qint64 totalOf(const HttpResponse &response) {
        bool isNumber = false;
        const qint64 total = range(response).section(u'/', 1).toLongLong(&isNumber);
        return isNumber ? total : -1;
    }
    static qint64 startOf(const HttpResponse &response) {
        bool isNumber = false;
        const qint64 start = range(response).section(u' ', 1).section(u'-', 0, 0).toLongLong(&isNumber);
        return isNumber ? start : -1;
    }
    static QString range(const HttpResponse &response) { return response.headers.value(u"Content-Range"_s); }

    /// Puts an archive's first entry in its place. Anything else stays.
    bool unpack(Error *error) {
        DiskFile file;
        if (!file.open(m_fetched, DiskFile::Mode::Reading, error))
            return false;
        const bool isArchive = file.readAt(0, 4) == "PK\x03\x04";
        file.close();
        if (!isArchive)
            return true;
        const QString unpacked = m_path + u".unpacked"_s;
        FileManager &files = FileManager::defaultManager();
        const auto archive = ZipArchive::archiveWithArchivePath(m_fetched);
        const auto entries = archive ? archive->entries() : QList<std::shared_ptr<ZipEntry>>();
        if (entries.isEmpty() || entries.first()->isDirectory())
            return fail(error, wrongFile());
        const std::lock_guard lock(archive->monitor());
        Error problem = wrongFile();
        const auto result = archive->inflateFile(
            entries.first(), unpacked, {}, [&](quint64, quint64, bool, bool &stop, const Error &reason) {
                stop = m_progress->isCanceled();
                if (reason)
                    problem = reason;
            });
        if (result == ZipArchive::Done)
            return files.replaceItem(m_fetched, unpacked, error);
        files.removeItem(unpacked);
        return fail(error, problem);
    }

    bool check(Error *error) {
        constexpr quint64 Portion = 1 << 20;
        DiskFile file;
        const auto size =
            file.open(m_fetched, DiskFile::Mode::Reading, error) ? file.size(error) : std::nullopt;
        if (!size)
            return false;
        QCryptographicHash hash(QCryptographicHash::Sha1);
        for (quint64 offset = 0; offset < *size && !m_progress->isCanceled();) {
            const QByteArray bytes = file.readAt(offset, std::min(Portion, *size - offset), error);
            if (bytes.isNull())
                return false;
            hash.addData(bytes);
            offset += quint64(bytes.size());
        }
        return hash.result().toHex() == m_model.sha1 ? file.sync(error) : fail(error, wrongFile());
    }

    const WhisperModel m_model;
    const KTNSProgress::Pointer m_progress;
    const QString m_path, m_part;
    QString m_fetched = m_part;
    std::mutex m_mutex;
    std::shared_ptr<HttpTransfer> m_transfer;
};

struct Running {
    std::recursive_mutex mutex;
    QHash<QString, std::weak_ptr<KTNSProgress>> downloads;
};

Running &running() {
    static auto &running = *new Running;
    return running;
}
} // namespace

KTNSProgress::Pointer WhisperModels::runningDownload(const QString &name) {
    const std::lock_guard lock(running().mutex);
    const auto progress = running().downloads.value(name).lock();
    return progress && !progress->isStopped() ? progress : nullptr;
}

KTNSProgress::Pointer WhisperModels::download(const WhisperModel &model) {
    const std::lock_guard lock(running().mutex);
    if (const auto progress = runningDownload(model.name))
        return progress;

    const auto progress = KTNSProgress::progress();
    running().downloads.insert(model.name, progress);
    progress->setMaxProgress(float(model.size));
    progress->setCancelable(true);
    progress->setDisplaysNetworkActivity(true);
    const auto download = std::make_shared<Download>(model, progress);
    progress->setProgressProcessorBlock([weak = std::weak_ptr(download)](const KTNSProgress::Pointer &) {
        if (const auto download = weak.lock())
            download->cancel();
    });
    // Somebody may wait for it who has left the machine to transcribe all night.
    DispatchQueue::global()->async([download, progress, name = model.name, wakefulness = inhibitSleep()] {
        Error error;
        if (!download->run(&error))
            KTNSLogger::loggerForIdentifier(u"Transcription"_s)
                ->error("Model %@ could not be fetched: %@", name, error.localizedDescription());
        update();
        progress->setProgressFinishedWithError(error);
    });
    return progress;
}
