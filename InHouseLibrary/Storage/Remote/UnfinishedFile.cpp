#include "InHouseLibrary/Storage/Remote/UnfinishedFile.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "Platform/Network/HttpMessage.h"

#include <mutex>

namespace {
const WorkNotes notes(u"UnfinishedFiles"_s);
const QString userKey = u"user"_s;

struct Current {
    std::mutex mutex;
    QStringList addresses;
};

/// Those that somebody is just sending.
Current &current() {
    static auto &current = *new Current;
    return current;
}
} // namespace

UnfinishedFile::UnfinishedFile(const Url &url)
    : url(url) {
    const QString address = KT_absoluteStringWithoutCredentials(url);
    {
        const std::lock_guard lock(current().mutex);
        current().addresses.append(address);
    }
    notes.write(address, {{userKey, url.user()}}, WorkNotes::Outlives::Program);
}

UnfinishedFile::~UnfinishedFile() {
    const std::lock_guard lock(current().mutex);
    current().addresses.removeOne(KT_absoluteStringWithoutCredentials(url));
}

QList<Url> UnfinishedFile::leftOn(const Url &server) {
    QList<Url> left;
    for (const QString &address : notes.keys()) {
        const Url url = Url::fromString(address);
        if (!isSameServer(url, server) ||
            notes.read(address).value_or(QVariantMap()).value(userKey) != server.user())
            continue;
        const std::lock_guard lock(current().mutex);
        if (!current().addresses.contains(address))
            left.append(KT_URLSettingUser(url, server.user(), server.password()));
    }
    return left;
}

void UnfinishedFile::forget(const Url &url) {
    notes.remove(KT_absoluteStringWithoutCredentials(url));
}
