#include "InHouseLibrary/Storage/Transfers/TransferJournal.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "Platform/Settings/Defaults.h"

#include <mutex>

namespace {
const QString journalKey = QStringLiteral("KTNSURLDownloadJournal");
std::mutex journalMutex;

QString textOf(const Url &url) {
    return url ? KT_relativePathAndIdentifier(url) : QString();
}

Url urlOf(const QVariant &text) {
    return text.toString().isEmpty() ? Url() : KT_URLWithRelativePathAndIdentifier(text.toString());
}

void change(const std::function<void(QVariantMap &)> &change) {
    QVariantMap journal = Defaults::standard().map(journalKey);
    change(journal);
    Defaults::standard().set(journalKey, journal);
}
} // namespace

void TransferJournal::add(const QString &identifier, const Entry &entry) {
    const std::lock_guard lock(journalMutex);
    change([&](QVariantMap &journal) {
        journal.insert(identifier,
            QVariantMap{{"method", entry.method}, {"address", entry.address},
                {"headers", entry.headers.toMap()}, {"body", textOf(entry.bodyFile)},
                {"destination", textOf(entry.destination)}, {"trusted", entry.trustedHosts.join(u' ')}});
    });
    Defaults::standard().synchronize();
}

void TransferJournal::remove(const QString &identifier) {
    const std::lock_guard lock(journalMutex);
    if (Defaults::standard().map(journalKey).contains(identifier))
        change([&](QVariantMap &journal) { journal.remove(identifier); });
}

std::optional<TransferJournal::Entry> TransferJournal::takeOnce(const QString &identifier) {
    const std::lock_guard lock(journalMutex);
    const QVariant value = Defaults::standard().map(journalKey).value(identifier);
    if (!value.isValid())
        return {};
    const QVariantMap entry = value.toMap();
    change([&](QVariantMap &journal) {
        QVariantMap taken = entry;
        taken["address"] = QString();
        journal.insert(identifier, taken);
    });
    Defaults::standard().synchronize();
    HttpHeaders headers;
    for (const auto &[name, text] : entry["headers"].toMap().asKeyValueRange())
        headers.set(name, text.toString());
    return Entry{entry["method"].toString(), entry["address"].toString(), headers, urlOf(entry["body"]),
        urlOf(entry["destination"]), entry["trusted"].toString().split(u' ', Qt::SkipEmptyParts)};
}
