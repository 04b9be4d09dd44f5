#pragma once

#include "Platform/Network/TlsIdentity.h"

#include <QStringList>

inline const QString KTNSCertificateErrorDomain = u"KTNSCertificateErrorDomain"_s;

/// Makes self-signed identities for this device's servers and keeps them among the user's secrets.
///
/// Blocks, for as long as the user needs to unlock these.
class KTNSCertificate {
public:
    enum ErrorCode : int {
        KeyPair = 1,
        PublicKey = 3,
        Refused = 4,
        Storing = 5,
        Deleting = 6,
        /// Also when the secrets can't be reached. No other identity takes the place of one that may be
        /// there.
        Finding = 8,
    };

    /// The same one until it is 275 days old. A new one names the device's address in the local network, too.
    static TlsIdentity selfSignedIdentityForHost(const QString &host, Error *error = nullptr);

    /// Null, without an error, when there is none. One that is older than that, or can't be used, is removed.
    static TlsIdentity findIdentityLabeled(const QString &label, int validityDays, Error *error = nullptr);
    static TlsIdentity generateAndStoreSelfSignedIdentityWithLabel(
        const QString &label, const QString &host, int validityDays, Error *error = nullptr);
    /// The certificate in its DER form.
    static QByteArray generateSelfSignedCertificateWithPublicKey(const RsaKey &publicKey,
        const RsaKey &privateKey, int validityDays, const QVariantMap &entries,
        const QStringList &alternativeNames, Error *error = nullptr);
    /// A missing one counts as removed.
    static bool removeIdentityWithLabel(const QString &label, Error *error = nullptr);
};
