#include "Sonvera/MemoActions/MemoCopy.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"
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

/// The copy goes with other old temporary files.
void makeCopy(const Recording::Pointer &recording, const std::function<void(const Url &copy)> &completion) {
    MemoWork::fileOperationQueue()->async([recording, completion] {
        Error error;
        // The copy should say what the memo says.
        const bool isSaved = recording->commitSynchronously(true);
        const MemoFileAccess source = recording->coordinateReadingURLError(&error);
        const Url copy = source ? KT_createTemporaryCopyOfFileAtURL(source.url(), &error) : Url();
        if (!copy)
            return UserAlert::ofFailure(localizedText(u"CopyingMemoFailedTitle"_s), error).present();
        if (!isSaved)
            UserAlert{localizedText(u"CopyingMemoNotWholeTitle"_s),
                format(localizedText(u"SavingFailedMessage"_s), recording->title()), {}}
                .present();
        MainLoop::shared().post([completion, copy] { completion(copy); });
    });
}

QMimeData *dataFor(const Url &copy) {
    auto *data = new QMimeData;
    data->setUrls({QUrl::fromLocalFile(copy.path())});
    return data;
}

} // namespace

void MemoCopy::toClipboard(const Recording::Pointer &recording) {
    makeCopy(recording, [](const Url &copy) { QGuiApplication::clipboard()->setMimeData(dataFor(copy)); });
}

void MemoCopy::drag(const Recording::Pointer &recording, QWidget *source, const QPixmap &picture) {
    if (!recording->isCopyable())
        return;
    makeCopy(recording, [source = QPointer(source), picture](const Url &copy) {
        // Qt offers no drag that returns before it has ended. Begun here, it would hold up the calls of the
        // main loop that wait behind this one.
        QTimer::singleShot(0, qApp, [source, copy, picture] {
            if (!source || !(QGuiApplication::mouseButtons() & Qt::LeftButton))
                return;
            auto *drag = new QDrag(source);
            drag->setMimeData(dataFor(copy));
            drag->setPixmap(picture);
            drag->exec(Qt::CopyAction);
        });
    });
}
