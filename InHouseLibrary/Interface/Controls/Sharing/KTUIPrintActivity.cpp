/*
 * Prints one widget, one text file, or a batch of PDF and picture files as a sharing activity. The
 * factories tie the activity to a view or a bar button, from which showPrintController later finds
 * the window for its dialog. canPerformWithActivityItems decides whether the items suit; the
 * handler set in init opens the dialog, and accepting that starts the job. Widgets are printed on
 * the main thread, files on a background queue, whose failures are posted back to the main loop.
 */
#include "InHouseLibrary/Foundation/Application/KTLibraryBundle.h"
#include "InHouseLibrary/Interface/Controls/Sharing/ActivityFailure.h"
#include "InHouseLibrary/Interface/Controls/Sharing/KTUIActivity.h"
#include "Platform/Interface/Printing.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/SystemLog.h"
#include "Platform/Kernel/Url.h"

#include <QFileInfo>
#include <QTextBrowser>
#include <QtPrintSupport/QPrintDialog>
#include <QtPrintSupport/QPrinter>

namespace {
QWidget *widgetOf(const QVariant &item) {
    return item.value<QPointer<QWidget>>();
}

// Lower case lets "Scan.PDF" match the accepted "pdf". Only what follows the last dot counts.
QString suffixOf(const QVariant &item) {
    return QFileInfo(item.value<Url>().path()).suffix().toLower();
}

void tellFailure(const Error &error, const std::shared_ptr<KTUIActivity> &activity) {
    systemLog("Printing could not complete because of error: %@", error);
    showActivityFailure(error, activity->resolvedPresentingViewController());
}
} // namespace

void KTUIPrintActivity::init() {
    KTUIActivity::init(KTUIActivityOpenInAppActivityType,
        KTLibraryBundle::mainBundle()->localizedStringForKey("PrintAction"), "printer",
        [](const Pointer &activity, const QVariantList &items) {
            // The handler takes the activity from its argument: if it captured a shared pointer
            // instead, the activity would own itself and never go. The cast holds because this
            // lambda is only installed by this class.
            std::static_pointer_cast<KTUIPrintActivity>(activity)->showPrintController(items);
        });
    // As the activity has finished before the handler runs, showPrintController doesn't call
    // activityDidFinish.
    setFinishActivityBeforeCallingHandler(true);
}

KTUIActivity::Pointer KTUIPrintActivity::activityForPrintingFromBarButtonItem(
    const std::shared_ptr<BarButtonItem> &item) {
    auto activity = make<KTUIPrintActivity>();
    activity->setRelatedBarButtonItem(item);
    return activity;
}

KTUIActivity::Pointer KTUIPrintActivity::activityForPrintingFromView(QWidget *view) {
    auto activity = make<KTUIPrintActivity>();
    activity->setRelatedView(view);
    return activity;
}

const QStringList &KTUIPrintActivity::acceptedTextFileExtensions() {
    static const QStringList extensions{"txt", "rtf", "rtfd", "htm", "html"};
    return extensions;
}

const QStringList &KTUIPrintActivity::acceptedNativeFileExtensions() {
    static const QStringList extensions{"pdf", "jpg", "png", "jpeg"};
    return extensions;
}

bool KTUIPrintActivity::canPerformWithActivityItems(const QVariantList &items) const {
    if (canPerformWithAnyItems())
        return true;
    // With "a.pdf" and "b.png" the loop runs through and the answer is true. With "a.pdf" and
    // "b.txt" it ends at the second item, as a text must be the only one.
    for (const QVariant &item : items) {
        if (widgetOf(item) || acceptedTextFileExtensions().contains(suffixOf(item)))
            return items.size() == 1;
        if (!acceptedNativeFileExtensions().contains(suffixOf(item)))
            return false;
    }
    return !items.isEmpty();
}

QString KTUIPrintActivity::jobName(const QVariantList &items) {
    QStringList names;
    for (const QVariant &item : items) {
        const auto *page = qobject_cast<QTextBrowser *>(widgetOf(item));
        // A text browser is named after the page that it shows. Items without a name are left out,
        // so that the list gets no stray commas.
        const QString name = page ? page->source().fileName() : item.value<Url>().lastPathComponent();
        if (!name.isEmpty())
            names.append(name);
    }
    return names.join(u", "_s);
}

void KTUIPrintActivity::showPrintController(const QVariantList &items) {
    const auto printer = std::make_shared<QPrinter>(QPrinter::HighResolution);
    printer->setDocName(jobName(items));
    const auto item = relatedBarButtonItem();
    // The view goes before the bar button; without either, the dialog has no parent.
    QWidget *view = relatedView() ? relatedView() : item ? item->view() : nullptr;
    auto *dialog = new QPrintDialog(printer.get(), view ? view->window() : nullptr);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    // The dialog uses the printer until it has gone.
    QObject::connect(dialog, &QObject::destroyed, [printer] {});
    // open() returns at once, so the lambda itself holds the activity, the printer and the items
    // until the user decides.
    QObject::connect(dialog, qOverload<QPrinter *>(&QPrintDialog::accepted),
        [self = sharedFrom(static_cast<KTUIActivity *>(this)), printer, items] {
            // Widgets may be used on the main thread only, so this case never reaches the queue
            // below.
            if (items.size() == 1 && widgetOf(items.first())) {
                if (!Printing::printWidget(widgetOf(items.first()), *printer))
                    tellFailure(Error::cocoa(CocoaError::FileWriteUnknown), self);
                return;
            }
            QStringList paths;
            for (const QVariant &item : items)
                paths.append(item.value<Url>().path());
            DispatchQueue::global()->async([self, printer, paths] {
                Error error;
                if (!Printing::printFiles(paths, *printer, &error))
                    MainLoop::shared().post([self, error] { tellFailure(error, self); });
            });
        });
    dialog->open();
}
