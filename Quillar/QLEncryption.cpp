#include "Quillar/QLEncryption.h"

#include "Quillar/QLAESEncryption.h"
#include "Quillar/QLTraditionalEncryption.h"

#include <algorithm>

namespace {
using Schemes = std::vector<std::unique_ptr<const QLEncryption>>;

Schemes &schemes() {
    static Schemes schemes = [] {
        Schemes known;
        known.push_back(std::make_unique<QLTraditionalEncryption>());
        known.push_back(std::make_unique<QLAESEncryption>());
        return known;
    }();
    return schemes;
}

const QLEncryption *schemeOfType(quint64 type) {
    for (const auto &scheme : schemes()) {
        if (scheme->encryptionType() == type)
            return scheme.get();
    }
    return nullptr;
}
} // namespace

void QLEncryption::registerEncryption(std::unique_ptr<const QLEncryption> scheme) {
    if (!schemeOfType(scheme->encryptionType()))
        schemes().push_back(std::move(scheme));
}

const Schemes &QLEncryption::encryptionClasses() {
    return schemes();
}

bool QLEncryption::fileHasThisEncryption(const QLEntryHeader &header) {
    return encryptionTypeFromHeader(header) != 0;
}

quint64 QLEncryption::encryptionTypeFromHeader(const QLEntryHeader &header) {
    for (const auto &scheme : schemes()) {
        if (scheme->recognizes(header))
            return scheme->encryptionType();
    }
    return 0;
}

std::unique_ptr<QLEncryption> QLEncryption::encryptionWithTypeFromHeader(
    QLEntryHeader &header, const QString &password) {
    return encryptionWithType(encryptionTypeFromHeader(header), password, header);
}

std::unique_ptr<QLEncryption> QLEncryption::encryptionWithType(
    quint64 type, const QString &password, QLEntryHeader &header) {
    const QLEncryption *scheme = schemeOfType(type);
    if (!scheme)
        return nullptr;
    auto encryption = scheme->newObject();
    encryption->m_header = &header;
    encryption->setPassword(password);
    return encryption;
}

void QLEncryption::setPassword(const QString &password) {
    m_password = password;
    reset();
}

bool QLEncryption::errorWithCode(ErrorCode code, Error *error) {
    return fail(error, Error(u"QLEncryption"_s, code));
}
