/*
 * Turns two failures of an account's check into questions for the user: a server without
 * encryption, and an SSH server with another key than before. ofError recognises the error, fills
 * the texts from its details and gives the options that consent adds; for other errors there is no
 * question.
 */
#include "InHouseLibrary/Accounts/AccountQuestion.h"

#include "InHouseLibrary/Accounts/ServerAccountTypes.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerSFTP.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Kernel/Format.h"

namespace {
const QString domain = u"KTACAccountErrorDomain"_s;
constexpr qint64 plainConnection = 1;
const QString hostKey = u"Host"_s;

/// So that it can be compared, whatever room there is: no line of it is too long to stay whole.
QString inEvenLines(QString fingerprint) {
    const int lines = Theme::textScale() > 1.2 ? 4 : 2;
    // For 95 characters in 2 lines the length is (95 + 1) / 2 = 48. The breaks go in from the last
    // to the first, since each one moves what is behind it: in 4 lines at 72, 48 and 24.
    const qsizetype length = (fingerprint.size() + 1) / lines;
    for (int line = lines - 1; line > 0; --line)
        fingerprint.insert(line * length, u'\n');
    return fingerprint;
}
} // namespace

Error AccountQuestion::aboutPlainConnection(const QString &host) {
    return Error(domain, plainConnection, localizedText(u"Account-NoEncryption"_s), {{hostKey, host}});
}

std::optional<AccountQuestion> AccountQuestion::ofError(const Error &error) {
    const QVariantMap details = error.userInfo();
    const QString host = details.value(hostKey).toString();
    if (error.is(domain, plainConnection))
        return AccountQuestion{localizedText(u"Account-PlainTitle"_s),
            format(localizedText(u"Account-PlainMessage"_s), host), localizedText(u"Account-PlainConsent"_s),
            {{KTACAccountOptionAllowsPlainConnection, true}}};
    if (!KTNSFileManagerSFTP::isOtherKey(error))
        return std::nullopt;
    // The answer holds the key as it came, without the line breaks that the message gets.
    const QString present = details.value(KTNSFileManagerSFTPPresentKey).toString();
    return AccountQuestion{localizedText(u"Account-OtherKeyTitle"_s),
        format(localizedText(u"Account-OtherKeyMessage"_s),
            inEvenLines(details.value(KTNSFileManagerSFTPFormerKey).toString()), inEvenLines(present)),
        localizedText(u"Account-OtherKeyConsent"_s), {{KTACAccountTypeSFTPFingerprintKey, present}}};
}
