#include "InHouseLibrary/Accounts/SendCopies.h"
#include "InHouseLibrary/Interface/Alerts/MailFailure.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "Platform/Optional/MailComposer.h"

#include <QRegularExpression>
#include <QTextDocumentFragment>

using Selector = KTUISendSelectorViewController;

namespace {
const QString errorDomain = QStringLiteral("KTNSSendSelectorErrorDomain");
/// Mail programs are started with one address that holds all of the mail, and Linux passes no longer ones
/// on. The rest of it are the attachments' paths.
constexpr qsizetype MostTextBytes = 60000;

/// Without accents, which addresses don't have.
QStringList recipientsFromText(const QString &text) {
    static const QRegularExpression marks(QStringLiteral("\\p{M}"));
    QStringList recipients;
    for (const QString &part :
        text.normalized(QString::NormalizationForm_D).remove(marks).split(u',', Qt::SkipEmptyParts))
        if (const QString recipient = part.trimmed(); !recipient.isEmpty())
            recipients << recipient;
    return recipients;
}

QString textFromHTML(const QString &html) {
    QString text = QTextDocumentFragment::fromHtml(html).toPlainText();
    const auto isTooLong = [&text] { return text.toUtf8().toPercentEncoding().size() > MostTextBytes; };
    if (!isTooLong())
        return text;
    while (isTooLong())
        text.truncate(text.size() * 9 / 10);
    return text + QStringLiteral("…");
}
} // namespace

QString Selector::subjectFromFormat(const QString &format, const QString &titleName) {
    // The name may hold such signs of its own.
    static const QRegularExpression place(QStringLiteral("\\$[tn]"));
    return format.split(place).join(titleName);
}

QString Selector::subjectFromFormat(const QString &format, const QStringList &titleNames) {
    if (titleNames.isEmpty())
        return format;
    // A title like "Talk of 14.11" has no extension.
    const QString name = titleNames.first();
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
    SendCopies::make(request.items, progresses, usingViewController, [=](const SendCopies &copies) {
        const auto completion = [progresses](const Error &error) {
            SendCopies::end(
                progresses, error && !error.isCancelled()
                                ? Error(errorDomain, 0, mailFailureText(error)).withUnderlying(error)
                                : error);
        };
        const auto composer = MailComposer::create();
        if (!composer)
            return completion(Error::cocoa(CocoaError::FeatureUnsupported));
        for (qsizetype i = 0; i < copies.paths.size(); ++i)
            KTAKAnalyticsHelper::logEvent(
                QStringLiteral("Share/File sent"), QStringLiteral("Destination"), QStringLiteral("email"));
        composer->composeMail({recipientsFromText(request.destination.addresses),
                                  subjectFromFormat(request.destination.subject, names),
                                  textFromHTML(request.body + copies.html), copies.paths},
            completion);
    });
    return progresses;
}
