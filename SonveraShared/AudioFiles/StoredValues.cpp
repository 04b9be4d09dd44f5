#include "SonveraShared/AudioFiles/StoredValues.h"

#include "Platform/Formats/KeyedArchive.h"
#include "SonveraShared/AudioFiles/JSONClassManager.h"

#include "SonveraShared/Bookmarks/LegacyBookmarkContainers.h"

#include <QStringDecoder>

QByteArray storedFormOf(const QVariant &value) {
    return KTNSJSON::JSONForObject(value, JSONClassManager::defaultManager()).toUtf8();
}

QVariant valueInStoredForm(const QByteArray &data, const QString &archiveKey) {
    static const bool isRegistered = (registerBookmarkClasses(), true);
    Q_UNUSED(isRegistered);
    QStringDecoder decoder(QStringDecoder::Utf8, QStringDecoder::Flag::Stateless);
    QString text = decoder(data);
    if (!archiveKey.isNull() && (decoder.hasError() || text.startsWith(u"bplist")))
        return KeyedArchive::unarchive(data, JSONClassManager::archivedClasses(), archiveKey);
    return KTNSJSON::objectWithJSONString(text, &JSONClassManager::defaultManager());
}
