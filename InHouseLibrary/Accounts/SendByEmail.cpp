/*
 * Turns a send request into a mail in the user's mail program. SendCopies first makes files of the
 * items; up to MostAttachments they are attached as they are, and beyond that they are packed into
 * one zip on the send queue. The composer then gets the recipients, the subject and the body as
 * plain text. The progresses are returned at once and ended later, by the composer's completion or
 * by a failed packing.
 */
#include "InHouseLibrary/Accounts/SendCopies.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/MailFailure.h"
#include "InHouseLibrary/Storage/Archives/KTNSFileManagerZip.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Interface/DeviceIdiom.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Optional/MailComposer.h"

#include <QRegularExpression>
#include <QTextDocumentFragment>

using Selector = KTUISendSelectorViewController;

namespace {
const QString errorDomain = u"KTNSSendSelectorErrorDomain"_s;
/// Mail programs are started with one address that holds all of the mail, and Linux passes no longer ones
/// on. The rest of it are the attachments' paths.
constexpr qsizetype MostTextBytes = 60000;
/// The session bus refuses a message with more files.
constexpr qsizetype MostAttachments = 16;

/// Without accents, which addresses don't have.
QStringList recipientsFromText(const QString &text) {
    // The normalization splits an accented letter into the letter and its mark, and the marks are
    // then removed. "José, , Ann" gives "Jose" and "Ann", as blank parts are dropped.
    static const QRegularExpression marks(u"\\p{M}"_s);
    QStringList recipients;
    for (const QString &part :
        text.normalized(QString::NormalizationForm_D).remove(marks).split(u',', Qt::SkipEmptyParts))
        if (const QString recipient = part.trimmed(); !recipient.isEmpty())
            recipients << recipient;
    return recipients;
}

QString textFromHTML(const QString &html) {
    QString text = QTextDocumentFragment::fromHtml(html).toPlainText();
    // The limit applies to the encoded text, which can be far longer than the visible one: "ä"
    // takes two bytes in UTF-8 and six as "%C3%A4".
    const auto isTooLong = [&text] { return text.toUtf8().toPercentEncoding().size() > MostTextBytes; };
    if (!isTooLong())
        return text;
    // Each round drops a tenth and measures again. 100000 plain letters shrink to 90000, 81000,
    // 72900, 65610 and then 59049, which fits.
    while (isTooLong())
        text.truncate(text.size() * 9 / 10);
    return text + u"…"_s;
}

/// Puts the files into one archive, which takes their place. Empty on failure. Not for the main thread.
QStringList packedFiles(const QStringList &paths, Error *error) {
    // The archive lies beside the first file and takes its name, as "Talk.mp3" gives "Talk.zip".
    // The list must not be empty.
    const Url archive =
        Url::fromFilePath(paths.first(), false).deletingPathExtension().appendingPathExtension(u"zip"_s);
    const auto store = KTNSFileManagerZip::managerForArchiveAtURL(archive);
    const Url root = Url::fromString(u"zip:///"_s);
    for (const QString &path : paths) {
        const Url file = Url::fromFilePath(path, false);
        if (!store->createFileAtURL(root.appendingPathComponent(file.lastPathComponent()), file, {}, error))
            return {};
        // Each copy is removed as soon as it is in the archive, so the files don't take up their
        // space twice until the end.
        FileManager::defaultManager().removeItem(path);
    }
    return {archive.path()};
}
} // namespace

QString Selector::noteForBrowsers() {
    return deviceIdiom() == DeviceIdiom::Phone ? QString() : localizedText(u"Send-InBrowser"_s);
}

QString Selector::subjectFromFormat(const QString &format, const QString &titleName) {
    // The name may hold such signs of its own.
    static const QRegularExpression place(u"\\$[tn]"_s);
    // Only the format is searched, and the name goes in untouched: "File: $t" with the name "Cost
    // in $n" gives "File: Cost in $n".
    return format.split(place).join(titleName);
}

QString Selector::subjectFromFormat(const QString &format, const QStringList &titleNames) {
    if (titleNames.isEmpty())
        return format;
    // A title like "Talk of 14.11" has no extension.
    const QString name = titleNames.first();
    // Only an audio extension is cut off: "Talk.mp3" becomes "Talk", while "notes.pdf" stays
    // whole. With several names, the first one alone counts.
    const bool hasExtension =
        KTNSFileManager::mimeTypeForFileExtensionAtPath(name).startsWith(QLatin1String("audio/"));
    return subjectFromFormat(format, hasExtension ? name.left(name.lastIndexOf(u'.')) : name);
}

Selector::Progresses Selector::sendToEmailAddresses(
    const SendRequest &request, const Controller &usingViewController) {
    const auto progresses = SendCopies::progressesForItems(request.items, usingViewController);
    QStringList names;
    for (const auto &item : request.items)
        names << item->name();
    // It captures by value because it runs after this function has returned.
    const auto compose = [=](const QStringList &paths, const QString &html) {
        const auto completion = [progresses](const Error &error) {
            // Success and cancellation are passed on unchanged. Other errors are wrapped in one
            // with a readable text, and the hint about browsers is left out if an address was
            // refused, as another way of sending wouldn't cure that.
            if (!error || error.isCancelled())
                return SendCopies::end(progresses, error);
            QStringList reason{mailFailureText(error)};
            if (const QString note = noteForBrowsers(); !hasRefusedAddress(error) && !note.isEmpty())
                reason << note;
            SendCopies::end(progresses, Error(errorDomain, 0, reason.join(u' ')).withUnderlying(error));
        };
        const auto composer = MailComposer::create();
        if (!composer)
            return completion(Error::cocoa(CocoaError::FeatureUnsupported));
        for (qsizetype i = 0; i < paths.size(); ++i)
            KTAKAnalyticsHelper::logEvent(u"Share/File sent"_s, u"Destination"_s, u"email"_s);
        composer->composeMail({recipientsFromText(request.destination.addresses),
                                  subjectFromFormat(request.destination.subject, names),
                                  textFromHTML(request.body + html), paths},
            completion);
    };
    SendCopies::make(request.items, progresses, usingViewController, [=](const SendCopies &copies) {
        // 16 files are attached one by one, while 17 become a single archive. The packing leaves
        // the main thread, and the result is posted back to it for the composer.
        if (copies.paths.size() <= MostAttachments)
            return compose(copies.paths, copies.html);
        sendQueue()->async([=] {
            Error error;
            const QStringList paths = packedFiles(copies.paths, &error);
            MainLoop::shared().post([=] {
                if (paths.isEmpty())
                    SendCopies::end(progresses, error);
                else
                    compose(paths, copies.html);
            });
        });
    });
    return progresses;
}
