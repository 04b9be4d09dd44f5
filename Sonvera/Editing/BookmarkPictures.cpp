/*
 * Brings pictures of bookmarks to the screen and moves them from and to the user's files. Each job
 * starts on the main thread, does its reading, scaling or writing on a background queue, and posts
 * back to the main loop what the interface has to know. The file dialogs begin such jobs only when
 * a file was selected, so cancelling one has no effect. Failures are shown on the screen that
 * asked, which is held weakly and may be gone by then.
 */
#include "Sonvera/Editing/BookmarkPictures.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Controls/Sharing/ActivityFailure.h"
#include "InHouseLibrary/Interface/Lists/KTUIImageViewController.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Linux/FileDialogs.h"
#include "Sonvera/Navigation/BottomLayoutGuide.h"

#include <QFileDialog>
#include <QImageReader>
#include <QStandardPaths>

namespace {
// A picture travels inside its memo, and has to be legible there, not more.
constexpr int LongestEdge = 2048;

// The common part of opening and saving. The dialog belongs to the window, not to the screen, and
// so can outlast the latter.
QFileDialog *pictureDialog(ViewController &screen, QFileDialog::AcceptMode mode) {
    auto *dialog = new QFileDialog(screen.view()->window(), localizedText("Picture"));
    dialog->setAcceptMode(mode);
    dialog->setDirectory(QStandardPaths::writableLocation(QStandardPaths::PicturesLocation));
    return dialog;
}

/// JPEG data; nothing for what is no picture.
QByteArray readPicture(const QString &path) {
    QImageReader reader(path);
    // Cameras leave it to others to turn the picture.
    reader.setAutoTransform(true);
    // The size is known before the picture is decoded, so a large one never has to be unpacked in
    // full by a reader that can scale: 4096 by 3072 becomes 2048 by 1536. The box is square, which
    // suits pictures that are yet to be turned as well. For an unreadable file the size is
    // invalid, with -1 for both edges, and no scaling is set.
    if (const QSize size = reader.size(); std::max(size.width(), size.height()) > LongestEdge)
        reader.setScaledSize(size.scaled(LongestEdge, LongestEdge, Qt::KeepAspectRatio));
    // A passing bookmark does the conversion, so that the data is just what a bookmark keeps of an
    // image.
    return make<Bookmark>()->bookmarkByChangingImage(reader.read())->imageData();
}

void savePicture(const Bookmark::Pointer &bookmark, ViewController &screen) {
    auto *dialog = pictureDialog(screen, QFileDialog::AcceptSave);
    // A name typed without an ending gets this one: "Beach" is saved as "Beach.jpg".
    dialog->setDefaultSuffix("jpg");
    const QString name = bookmark->imageFileName();
    dialog->selectFile(name.isEmpty() ? localizedText("Bookmark") + ".jpg" : name);
    QObject::connect(dialog, &QFileDialog::fileSelected,
        [bookmark, presenter = std::weak_ptr(screen.sharedFrom(&screen))](const QString &path) {
            DispatchQueue::global()->async([bookmark, presenter, path] {
                Error error;
                // Fetched only here, as it may have to come from a file. The data is written as it
                // is, without being encoded again. If there is none, no file is written and the
                // user sees an error; success passes silently.
                const QByteArray data = bookmark->imageData();
                if (data.isEmpty())
                    error = Error::cocoa(CocoaError::FileReadUnknown, path);
                else if (FileManager::defaultManager().writeFile(data, path, &error))
                    return;
                MainLoop::shared().post([error, presenter] { showActivityFailure(error, presenter.lock()); });
            });
        });
    FileDialogs::show(dialog);
}
} // namespace

void loadBookmarkPicture(
    const Bookmark::Pointer &bookmark, const QSize &within, std::function<void(const QImage &)> handler) {
    // One after the other: a small file can hold pictures that take half a gigabyte each.
    static const auto queue = DispatchQueue::serial(u"Bookmarks' pictures"_s);
    queue->async([bookmark, within, handler = std::move(handler)] {
        QImage image = bookmark->image();
        // Pictures are only ever made smaller, with their proportions kept: 4000 by 3000 within
        // 300 by 300 becomes 300 by 225. A null image goes to the handler unchanged.
        if (!image.isNull() && !within.isEmpty() &&
            (image.width() > within.width() || image.height() > within.height()))
            image = image.scaled(within, Qt::KeepAspectRatio, Qt::SmoothTransformation);
        MainLoop::shared().post([image, handler] { handler(image); });
    });
}

void showBookmarkPicture(ViewController &screen, const Bookmark::Pointer &bookmark, bool canSave) {
    auto viewer = make<KTUIImageViewController>();
    viewer->setTitle(localizedText("Picture"));
    // The viewer opens empty and gets its picture when that is ready, unless it has been closed
    // before.
    loadBookmarkPicture(bookmark, {}, whileAlive(viewer.get(), &KTUIImageViewController::setImage));
    BarButtonItems save;
    // The button belongs to the viewer, so the plain pointer lasts as long as the button does; a
    // shared one would keep the viewer alive through its own button.
    if (canSave)
        save << BarButtonItem::withIcon("download", localizedText("SaveAsButtonTitle"),
            [bookmark, viewer = viewer.get()] { savePicture(bookmark, *viewer); });
    const auto navigation = screen.navigationController();
    // Pushed only where the bottom layout guide takes nothing away. Otherwise it is presented in a
    // navigation controller of its own, where it needs a Done button, having no screen to go back
    // to.
    if (navigation && KT_bottomLayoutGuide(screen) == 0) {
        viewer->setRightBarButtonItems(save, 0);
        navigation->push(viewer);
        return;
    }
    // A picture needs all the room that there is.
    viewer->setLeftBarButtonItems(save, 0);
    viewer->setRightBarButtonItems(
        BarButtonItems{make<BarButtonItem>(
            localizedText("DoneButtonTitle"), [viewer = viewer.get()] { viewer->disappear(); },
            BarButtonItem::Style::Done)},
        0);
    screen.present(make<NavigationController>(viewer));
}

void choosePictureFile(ViewController &screen, std::function<void(const QByteArray &)> handler) {
    auto *dialog = pictureDialog(screen, QFileDialog::AcceptOpen);
    dialog->setFileMode(QFileDialog::ExistingFile);
    QStringList patterns;
    // File names on Linux distinguish capitals, so each format is listed twice, as in "*.png
    // *.PNG". A name like "a.Png" can still be found among all files.
    for (const QByteArray &extension : QImageReader::supportedImageFormats())
        patterns << "*." + QString::fromLatin1(extension) << "*." + QString::fromLatin1(extension.toUpper());
    dialog->setNameFilters(
        {localizedText("Pictures") + " (" + patterns.join(' ') + ')', localizedText("AllFiles") + " (*)"});
    QObject::connect(dialog, &QFileDialog::fileSelected,
        [handler = std::move(handler), presenter = std::weak_ptr(screen.sharedFrom(&screen))](
            const QString &path) {
            DispatchQueue::global()->async([handler, presenter, path] {
                const QByteArray data = readPicture(path);
                MainLoop::shared().post([handler, presenter, path, data] {
                    // Whether a file is a picture is decided by reading it, not by its name, since
                    // the dialog also offers all files.
                    if (data.isEmpty())
                        showActivityFailure(
                            Error::cocoa(CocoaError::FileReadCorruptFile, path), presenter.lock());
                    else
                        handler(data);
                });
            });
        });
    FileDialogs::show(dialog);
}
