#include "InHouseLibrary/Foundation/Network/KTNSCertificate.h"

#include "InHouseLibrary/Foundation/Addresses/KTNSKeychainUtilities.h"
#include "InHouseLibrary/Foundation/Formats/KTNSASN1.h"
#include "InHouseLibrary/Foundation/Network/KTNSSocketAddress.h"
#include "Platform/Kernel/Format.h"

namespace {
constexpr int daysBeforeRenewal = 275;
constexpr int daysOfValidity = 365;

const QString keyKey = u"key"_s;
const QString certificateKey = u"certificate"_s;
const QString createdKey = u"created"_s;

/// The secrets' answers, as the numbers by which callers know them.
const Error notReachable(OSStatusErrorDomain, -25291);
const Error notFound(OSStatusErrorDomain, -25300);

Error certificateError(KTNSCertificate::ErrorCode code, const Error &underlying = {}) {
    const Error error(KTNSCertificateErrorDomain, code,
        format("Error creating certificate: %ld (%@)", int(code), underlying.localizedDescription()));
    return underlying ? error.withUnderlying(underlying) : error;
}
} // namespace

TlsIdentity KTNSCertificate::selfSignedIdentityForHost(const QString &host, Error *error) {
    const QString label = format("HTTPS Server KTLibrary %@", host);
    Error problem;
    const TlsIdentity found = findIdentityLabeled(label, daysBeforeRenewal, &problem);
    if (problem)
        fail(error, problem);
    return found || problem ? found
                            : generateAndStoreSelfSignedIdentityWithLabel(label, host, daysOfValidity, error);
}

TlsIdentity KTNSCertificate::findIdentityLabeled(const QString &label, int validityDays, Error *error) {
    Secrets::Result status;
    const QByteArray data = KTNSKeychainUtilities::keychainDictionaryForKey(label, &status).secret;
    if (status == Secrets::Result::Unreachable)
        fail(error, certificateError(Finding, notReachable));
    if (status != Secrets::Result::Done)
        return {};
    const QVariantMap stored = KTNSKeychainUtilities::objectOfClasses({}, data).toMap();
    const QVariant created = stored.value(createdKey);
    if (isDate(created) && created.value<Date>().addingSeconds(validityDays * 86400.0) > Date::now())
        if (const TlsIdentity identity =
                TlsIdentity::create(RsaKey::fromPrivateData(stored.value(keyKey).toByteArray()),
                    stored.value(certificateKey).toByteArray()))
            return identity;
    removeIdentityWithLabel(label, error);
    return {};
}

TlsIdentity KTNSCertificate::generateAndStoreSelfSignedIdentityWithLabel(
    const QString &label, const QString &host, int validityDays, Error *error) {
    Error problem;
    const auto failed = [&](ErrorCode code, const Error &underlying) {
        fail(error, certificateError(code, underlying));
        return TlsIdentity();
    };
    const RsaKey key = RsaKey::generate(2048, &problem);
    if (!key)
        return failed(KeyPair, problem);
    const RsaKey publicKey = key.publicKey();
    if (!publicKey)
        return failed(PublicKey, {});
    QStringList names{host};
    if (const KTNSSocketAddress address = KTNSSocketAddress::preferredPrivateLocalAddress())
        names.append(address.numericAddressString().remove(u'[').remove(u']'));
    const QByteArray certificate = generateSelfSignedCertificateWithPublicKey(
        publicKey, key, validityDays, {{u"CN"_s, host}}, names, &problem);
    if (certificate.isNull()) {
        fail(error, problem);
        return {};
    }
    const TlsIdentity identity = TlsIdentity::create(key, certificate);
    if (!identity)
        return failed(
            Refused, Error(KTNSCertificateErrorDomain, 0, format("Possible host error for name: %@", host)));
    const QVariantMap stored{
        {keyKey, key.data()}, {certificateKey, certificate}, {createdKey, QVariant::fromValue(Date::now())}};
    if (!KTNSKeychainUtilities::setObject(stored, label))
        return failed(Storing, notReachable);
    const TlsIdentity found = findIdentityLabeled(label, validityDays, &problem);
    return found == identity ? found : failed(Finding, problem ? problem.underlying() : notFound);
}

QByteArray KTNSCertificate::generateSelfSignedCertificateWithPublicKey(const RsaKey &publicKey,
    const RsaKey &privateKey, int validityDays, const QVariantMap &entries,
    const QStringList &alternativeNames, Error *error) {
    return KTNSASN1::dataWithSelfSignedX509PublicKey(
        publicKey, privateKey, validityDays, entries, error, alternativeNames);
}

bool KTNSCertificate::removeIdentityWithLabel(const QString &label, Error *error) {
    return KTNSKeychainUtilities::removeObjectForKey(label) ||
           fail(error, certificateError(Deleting, notReachable));
}
