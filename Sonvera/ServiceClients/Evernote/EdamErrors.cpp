#include "Sonvera/ServiceClients/Evernote/EdamErrors.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/Format.h"

namespace {
/// Thrift's number for "nothing came back".
constexpr int missingResult = 5;

QString textForLimit(const QString &parameter) {
    // What is too long, too, and not only too many.
    const bool isSize = parameter.endsWith(u"size");
    return isSize ? localizedText("Evernote-TooLarge")
                  : format(localizedText("Evernote-LimitReached"), parameter);
}

QString textForPause(qint64 seconds) {
    const qint64 minutes = (seconds + 59) / 60;
    return minutes <= 1 ? localizedText("Evernote-WaitAMinute")
                        : format(localizedText("Evernote-WaitMinutes"), minutes);
}

QString textForCode(qint64 code, const QVariantMap &exception) {
    const QString parameter = exception.value(u"parameter"_s, exception.value(u"message"_s)).toString();
    switch (code) {
    case EDAMError::PermissionDenied:
        return localizedText("Evernote-PermissionDenied");
    case EDAMError::InternalError:
    case EDAMError::ShardUnavailable:
        return format(localizedText("Bad response from HTTP server: %ld"), code);
    case EDAMError::LimitReached:
        return textForLimit(parameter);
    case EDAMError::QuotaReached:
        return localizedText("Evernote-QuotaReached");
    case EDAMError::InvalidAuth:
    case EDAMError::AuthExpired:
        return localizedText("Evernote-LinkAgain");
    case EDAMError::DataConflict:
        if (parameter.endsWith(u".name"))
            return localizedText("Evernote-NameTaken");
        break;
    case EDAMError::EnmlValidation:
        return format(localizedText("Evernote-BadMarkup"), parameter);
    case EDAMError::RateLimitReached:
        return textForPause(exception.value(u"rateLimitDuration"_s).toLongLong());
    default:
        break;
    }
    return format(localizedText("Evernote-Refused"), code, parameter);
}
} // namespace

Error errorFromRefusal(const QString &callName, const QVariantMap &answer) {
    for (const char *kind : {"user", "system"}) {
        const QVariantMap exception = answer.value(QString::fromLatin1(kind)).toMap();
        const qint64 code = exception.value(u"errorCode"_s).toLongLong();
        if (!exception.isEmpty())
            return Error(EDAMErrorDomain, code, textForCode(code, exception), exception);
    }
    if (answer.contains(u"notFound"_s))
        return Error(EDAMErrorDomain, EDAMError::NotFound, localizedText("Evernote-NotFound"),
            answer.value(u"notFound"_s).toMap());
    return errorFromFailure(
        {{u"type"_s, missingResult}, {u"message"_s, callName + u" failed: unknown result"_s}});
}

Error errorFromFailure(const QVariantMap &failure) {
    static const char *const names[] = {"Unknown", "Unknown method", "Invalid message type",
        "Wrong method name", "Bad sequence ID", "Missing result"};
    const qint64 type = failure.value(u"type"_s).toLongLong();
    const char *name = names[type > 0 && type < qint64(std::size(names)) ? type : 0];
    return Error(EDAMErrorDomain, EDAMError::NoAnswer,
        QString::fromLatin1(name) + u": "_s + failure.value(u"message"_s).toString());
}

Error errorForUnreadableReply() {
    return Error(EDAMErrorDomain, EDAMError::NoAnswer, localizedText("Evernote-Unreadable"))
        .withUnderlying(Error::url(UrlError::CannotParseResponse));
}

Error errorForMisfit(const QString &callName, const QString &field) {
    return Error(EDAMErrorDomain, EDAMError::BadDataFormat,
        format(localizedText("Evernote-Refused"), qint64(EDAMError::BadDataFormat), callName + u' ' + field));
}
