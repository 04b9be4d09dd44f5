/*
 * Fills a menu with ways to save, copy or hand on a set of items, and does the saving and copying
 * itself. The actions for these two capture `kept`, which travels on into the file dialog and the
 * copying job, or into the clipboard's data, so that what it owns can outlive the menu. Files are
 * copied on a background queue, while dialogs and alerts stay on the main thread. The callbacks
 * hold views and screens weakly, since these may go in the meantime; showActivityFailure then
 * looks for another screen.
 */
#include "InHouseLibrary/Foundation/Application/KTLibraryBundle.h"
#include "InHouseLibrary/Interface/Controls/Sharing/ActivityFailure.h"
#include "InHouseLibrary/Interface/Controls/Sharing/KTUIActivity.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/Button.h"
#include "Platform/Interface/Icon.h"
#include "Platform/Interface/Window.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Url.h"
#include "Platform/Linux/FileDialogs.h"

#include <QClipboard>
#include <QFileDialog>
#include <QFileInfo>
#include <QGuiApplication>
#include <QMenu>
#include <QMimeData>
#include <QStandardPaths>

namespace {

QList<Url> filesIn(const QVariantList &items) {
    QList<Url> files;
    for (const QVariant &item : items) {
        if (const Url url = item.value<Url>(); url.isFileUrl())
            files.append(url);
    }
    return files;
}

using Kept = std::shared_ptr<void>;

// Sorts the items into files, links and texts. A link counts as both link and text, so a plain
// text field can take it too. A file together with the text "Hello" puts only "Hello" on the
// clipboard; files alone go there as URLs.
void copyToClipboard(const QVariantList &items, const Kept &kept) {
    QList<QUrl> urls, files;
    QStringList texts;
    for (const QVariant &item : items) {
        const Url url = item.value<Url>();
        if (url.isFileUrl()) {
            files.append(QUrl::fromLocalFile(url.path()));
            continue;
        }
        if (url)
            urls.append(QUrl(url.toString()));
        texts.append(url ? url.toString() : item.toString());
    }
    // Word processors would take a link to the file in place of its text.
    if (texts.isEmpty())
        urls = files;
    auto *data = new QMimeData;
    if (!urls.isEmpty())
        data->setUrls(urls);
    if (!texts.isEmpty())
        data->setText(texts.join('\n'));
    // The clipboard owns the data and deletes it once something else is copied. The connection
    // goes with it, and so does this hold on `kept`.
    QObject::connect(data, &QObject::destroyed, [kept] {});
    QGuiApplication::clipboard()->setMimeData(data);
}

/// The first name that is free, counting on behind it.
Error copyBeside(const QString &from, const QString &folder) {
    auto &files = FileManager::defaultManager();
    const QFileInfo info(from);
    const QString suffix = info.suffix().isEmpty() ? QString() : '.' + info.suffix();
    for (int number = 1;; ++number) {
        // "a.txt" is followed by "a 2.txt" and "a 3.txt", "a.tar.gz" by "a.tar 2.gz", as only the
        // last suffix is set apart.
        const QString name =
            number == 1 ? info.fileName() : u"%1 %2%3"_s.arg(info.completeBaseName()).arg(number).arg(suffix);
        Error error;
        // The copy itself tests whether the name is free, which leaves no gap between a check and
        // the copying. Only a taken name leads to another round; other errors, such as a full
        // disk, would come back with each number and never end the loop.
        if (files.copyItem(from, folder + '/' + name, &error))
            return {};
        if (!error.is(CocoaErrorDomain, CocoaError::FileWriteFileExists))
            return error;
    }
}

/// Nothing shows that it goes on. So the system may bring the copies to a slow stick by itself: who quits
/// meanwhile has them, too.
void save(const QList<Url> &files, const QString &target, const std::shared_ptr<ViewController> &presenter,
    const Kept &kept) {
    DispatchQueue::global()->async([files, target, presenter = std::weak_ptr(presenter), kept] {
        Error error;
        // For several files `target` is a folder, for a single one the full path of the copy, just
        // as askWhereToSave sets up its dialog. A single file that is saved onto itself is left
        // alone.
        if (files.size() > 1) {
            for (const Url &file : files) {
                // One failure doesn't stop the other files. Only the last error is kept, so the
                // user sees one alert at most.
                if (const Error failure = copyBeside(file.path(), target))
                    error = failure;
            }
        } else if (QFileInfo(target) != QFileInfo(files.first().path())) {
            // The dialog has asked about what stands there.
            FileManager::defaultManager().copyItemReplacing(files.first().path(), target, &error);
        }
        if (error)
            MainLoop::shared().post([error, presenter] { showActivityFailure(error, presenter.lock()); });
    });
}

void askWhereToSave(const QList<Url> &files, QWidget *view, const std::shared_ptr<ViewController> &presenter,
    const Kept &kept) {
    auto *dialog = new QFileDialog(view ? view->window() : nullptr);
    dialog->setDirectory(QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation));
    // One file can be renamed in the dialog, while several keep their names and only need a
    // folder. save() tells the cases apart by the same count.
    if (files.size() == 1) {
        dialog->setAcceptMode(QFileDialog::AcceptSave);
        dialog->selectFile(files.first().lastPathComponent());
    } else {
        dialog->setFileMode(QFileDialog::Directory);
    }
    // The connection keeps `kept` alive while the dialog waits, and save() takes it over from
    // there.
    QObject::connect(dialog, &QFileDialog::fileSelected,
        [files, presenter = std::weak_ptr(presenter), kept](
            const QString &target) { save(files, target, presenter.lock(), kept); });
    FileDialogs::show(dialog);
}

} // namespace

void showActivityFailure(const Error &error, const std::shared_ptr<ViewController> &presenter) {
    const Window *window = Window::keyWindow();
    // The presenter may have gone during a long copy or print job, so the topmost screen of the
    // key window steps in. Without that either, nothing is shown.
    const auto shown = presenter ? presenter : window ? window->topViewController() : nullptr;
    if (!shown)
        return;
    auto alert = make<AlertController>(error.localizedDescription(), QString());
    alert->addAction(make<AlertAction>(
        KTLibraryBundle::mainBundle()->localizedStringForKey("OkButtonTitle"), AlertAction::Style::Cancel));
    shown->present(alert);
}

void KTUISharingMenu::fill(QMenu &menu, const QVariantList &items,
    const QList<KTUIActivity::Pointer> &activities, QWidget *relatedView, const Kept &kept) {
    if (items.isEmpty())
        return;
    const auto &bundle = KTLibraryBundle::mainBundle();
    // The menu's actions can outlast the view, so they check this pointer when they are chosen.
    const QPointer view(relatedView);
    if (const QList<Url> files = filesIn(items); !files.isEmpty())
        menu.addAction(Icon::icon("download"), bundle->localizedStringForKey("SaveAsButtonTitle"),
                [files, view, kept] {
                    // The screen is looked up when the action is chosen, as another one may be on
                    // top by then.
                    const Window *window = view ? Window::around(view) : Window::keyWindow();
                    askWhereToSave(files, view, window ? window->topViewController() : nullptr, kept);
                })
            ->setData(KTUIActivitySaveActivityType);
    // A widget can't be put on the clipboard, so a single one among the items removes the copy
    // action for all.
    const bool hasView = std::any_of(items.begin(), items.end(),
        [](const QVariant &item) { return item.value<QPointer<QWidget>>() != nullptr; });
    if (!hasView)
        menu.addAction(Icon::icon("files"), bundle->localizedStringForKey("CopyButtonTitle"),
                [items, kept] { copyToClipboard(items, kept); })
            ->setData(KTUIActivityCopyActivityType);
    // QMenu hides a separator at its start or end by default, so this does no harm when no
    // activity follows.
    menu.addSeparator();
    for (const auto &activity : activities) {
        if (!activity->canPerformWithActivityItems(items))
            continue;
        menu.addAction(Icon::icon(activity->activityImage()), activity->activityTitle(),
                [activity, items, view] {
                    // A view or bar button that the activity already has takes precedence over the
                    // one the menu belongs to.
                    if (view && !activity->relatedView() && !activity->relatedBarButtonItem())
                        activity->setRelatedView(view);
                    // This comes first so that activityItems() is already right when the activity
                    // is performed.
                    activity->prepareWithActivityItems(items);
                    activity->performActivity();
                })
            ->setData(activity->activityType());
    }
}

QMenu *KTUISharingMenu::present(const QVariantList &items, const QList<KTUIActivity::Pointer> &activities,
    QWidget *relatedView, const Kept &kept) {
    // Unlike in fill(), the view must not be null here: its rectangle places the menu.
    auto *menu = new QMenu(relatedView);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    fill(*menu, items, activities, relatedView, kept);
    openBeside(menu, relatedView, relatedView->rect());
    return menu;
}
