/*
 * Keeps a note for each background transfer that outlives the program, with URLs and lists
 * flattened to text. add() writes one, identifiers() names those still held, takeOnce() turns one
 * back into an Entry and blanks its stored address, and remove() drops it.
 */
#include "InHouseLibrary/Storage/Transfers/TransferJournal.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Files/WorkNotes.h"

namespace {
const WorkNotes notes(u"Transfers"_s);

QString textOf(const Url &url) {
    return url ? KT_relativePathAndIdentifier(url) : QString();
}

// Undoes textOf(): an empty text, which stands for a null URL, becomes a null URL again.
Url urlOf(const QVariant &text) {
    return text.toString().isEmpty() ? Url() : KT_URLWithRelativePathAndIdentifier(text.toString());
}
} // namespace

void TransferJournal::add(const QString &identifier, const Entry &entry) {
    notes.write(identifier,
        {{"method", entry.method}, {"address", entry.address}, {"headers", entry.headers.toMap()},
            {"body", textOf(entry.bodyFile)}, {"destination", textOf(entry.destination)},
            {"trusted", entry.trustedHosts.join(u' ')}},
        WorkNotes::Outlives::Program);
}

void TransferJournal::remove(const QString &identifier) {
    notes.remove(identifier);
}

QStringList TransferJournal::identifiers() {
    return notes.keys();
}

std::optional<TransferJournal::Entry> TransferJournal::takeOnce(const QString &identifier) {
    auto found = notes.read(identifier);
    if (!found)
        return {};
    QVariantMap &entry = *found;
    const QString address = std::exchange(entry["address"], QString()).toString();
    // Written back before the address is handed out: if the program ends right after this, the
    // next start finds an empty address and can't begin the transfer twice.
    notes.write(identifier, entry, WorkNotes::Outlives::Program);
    HttpHeaders headers;
    for (const auto &[name, text] : entry["headers"].toMap().asKeyValueRange())
        headers.set(name, text.toString());
    // An empty host list is stored as an empty text; without SkipEmptyParts it would come back as
    // a list of one empty host.
    return Entry{entry["method"].toString(), address, headers, urlOf(entry["body"]),
        urlOf(entry["destination"]), entry["trusted"].toString().split(u' ', Qt::SkipEmptyParts)};
}
