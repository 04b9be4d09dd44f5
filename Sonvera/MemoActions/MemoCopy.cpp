#include "Sonvera/MemoActions/MemoCopy.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/FailureGroups.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/AudioFiles/MemoFormats.h"
#include "SonveraShared/Model/Files/MemoWork.h"

#include <QClipboard>
#include <QDrag>
#include <QGuiApplication>
#include <QMimeData>
#include <QPointer>
#include <QTimer>
#include <QUrl>
#include <QWidget>

namespace {

using Memos = QList<Recording::Pointer>;
using Copies = QList<Url>;

/// Why it can't be copied now; null where it can.
QString obstacleFor(Recording &memo, const RecordingAudioManager &coordinator, bool isForClipboard) {
    if (coordinator.isOpenForRecording(memo))
        return localizedText(u"Copy-Recording"_s);
    if (!memo.containsAudio())
        return localizedText(u"Copy-Empty"_s);
    if (MemoFormats::UTIForFileExtension(memo.format()).isNull())
        return localizedText(u"Copy-Format"_s);
    // A copy would come only when that has ended.
    if (!memo.isCopyable() || memo.convertionProgress())
        return localizedText(u"Convert-Busy"_s);
    if (isForClipboard && !memo.hasDictionaryForPasteboard())
        return localizedText(u"Copy-TooLarge"_s);
    return {};
}

/// Old copies go with other temporary files. They must leave room for recordings until then.
bool haveRoom(const Memos &memos) {
    quint64 size = 0;
    for (const auto &memo : memos)
        size += memo->fileSize();
    const QVariant free = FileManager::defaultManager()
                              .attributesOfFileSystem(KT_sharedTemporaryDirectoryURL().path())
                              .value(FileAttribute::systemFreeSize);
    return memos.size() < 2 || !free.isValid() || size < free.toULongLong() / 2;
}

Url copyOf(const Recording::Pointer &memo, Error *error) {
    const MemoFileAccess source = memo->coordinateReadingURLError(error);
    const Url copy = source ? KT_createTemporaryCopyOfFileAtURL(source.url(), error) : Url();
    if (copy)
        memo->noteOriginIn(copy);
    return copy;
}

/// Takes those out that can't be copied now.
QList<NamedFailure> refuse(Memos &memos, const RecordingAudioManager &coordinator, bool isForClipboard) {
    QList<NamedFailure> refused;
    memos.removeIf([&](const auto &memo) {
        const QString obstacle = obstacleFor(*memo, coordinator, isForClipboard);
        if (!obstacle.isNull())
            refused << NamedFailure{memo->title(), obstacle};
        return !obstacle.isNull();
    });
    return refused;
}

void tell(const QList<NamedFailure> &failures) {
    if (!failures.isEmpty())
        alertOfFailures(localizedText(u"CopyingMemoFailedTitle"_s), failures).present();
}

/// Tells of failures, also of those that are known. The completion only comes with copies.
void makeCopies(const Memos &memos, const QList<NamedFailure> &known,
    const std::function<void(const Copies &copies)> &completion) {
    MemoWork::fileOperationQueue()->async([memos, failures = known, completion]() mutable {
        Copies copies;
        QList<NamedFailure> unsaved;
        const Error full = haveRoom(memos) ? Error() : Error::cocoa(CocoaError::FileWriteOutOfSpace);
        for (const auto &memo : std::as_const(memos)) {
            Error error = full;
            // The copy should say what the memo says.
            const bool isSaved = error || memo->commitSynchronously(true);
            const Url copy = error ? Url() : copyOf(memo, &error);
            if (!copy)
                failures << NamedFailure{memo->title(), UserAlert::reasonOf(error)};
            else if (!isSaved)
                unsaved << NamedFailure{memo->title(), {}};
            if (copy)
                copies << copy;
        }
        tell(failures);
        if (!unsaved.isEmpty())
            UserAlert{localizedText(u"CopyingMemoNotWholeTitle"_s),
                format(localizedText(u"SavingFailedMessage"_s), groupedByReason(unsaved).first().name), {}}
                .present();
        if (!copies.isEmpty())
            MainLoop::shared().post([completion, copies] { completion(copies); });
    });
}

void remove(const Copies &copies) {
    MemoWork::fileOperationQueue()->async([copies] {
        for (const Url &copy : copies)
            KT_removeTemporaryFileURL(copy);
    });
}

QMimeData *dataFor(const Copies &copies) {
    QList<QUrl> urls;
    // Some file managers paste only this.
    QByteArray listed = "copy";
    for (const Url &copy : copies) {
        urls << QUrl::fromLocalFile(copy.path());
        listed += '\n' + urls.last().toEncoded();
    }
    auto *data = new QMimeData;
    data->setUrls(urls);
    data->setData(u"x-special/gnome-copied-files"_s, listed);
    return data;
}

} // namespace

void MemoCopy::toClipboard(const Memos &recordings, const RecordingAudioManager::Pointer &coordinator) {
    Memos memos = recordings;
    const auto refused = refuse(memos, *coordinator, true);
    makeCopies(memos, refused,
        [](const Copies &copies) { QGuiApplication::clipboard()->setMimeData(dataFor(copies)); });
}

void MemoCopy::drag(const Memos &recordings, const RecordingAudioManager::Pointer &coordinator,
    QWidget *source, const QPixmap &picture) {
    Memos memos = recordings;
    const auto refused = refuse(memos, *coordinator, false);
    const auto begin = [source = QPointer(source), picture, refused](const Copies &copies) {
        // Qt offers no drag that returns before it has ended. Begun here, it would hold up the calls of the
        // main loop that wait behind this one.
        QTimer::singleShot(0, qApp, [source, copies, picture, refused] {
            bool isWanted = false;
            if (source && (QGuiApplication::mouseButtons() & Qt::LeftButton)) {
                auto *drag = new QDrag(source);
                drag->setMimeData(copies.isEmpty() ? new QMimeData : dataFor(copies));
                drag->setPixmap(picture);
                isWanted = drag->exec(Qt::CopyAction) != Qt::IgnoreAction;
                // Nothing can't be taken, but somebody has wanted it elsewhere.
                if (copies.isEmpty() && source)
                    isWanted = !source->rect().contains(source->mapFromGlobal(QCursor::pos()));
            }
            // Who has only pressed a row, with an unsteady hand, needs neither copies nor reasons.
            isWanted ? tell(refused) : remove(copies);
        });
    };
    memos.isEmpty() ? begin({}) : makeCopies(memos, {}, begin);
}
