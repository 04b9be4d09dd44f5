/*
 * Opens addresses in other programs and collects the translations of a bundle. The search for a
 * handler runs on a background queue because it takes time, while opening and callbacks are posted
 * to the main loop. Collecting translations reads the string tables directly, on the calling
 * thread.
 */
#include "InHouseLibrary/Foundation/Application/ApplicationExtensions.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Formats/StringTable.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Linux/AddressHandlers.h"
#include "Platform/Settings/Bundle.h"

#include <QFile>

void KT_openURL(const Url &url, std::function<void(bool success)> completion) {
    DispatchQueue::global()->async([url, completion = std::move(completion)] {
        const bool canOpen = KT_canOpenURL(url);
        MainLoop::shared().post([url, completion, canOpen] {
            if (canOpen)
                openAddress(url);
            if (completion)
                completion(canOpen);
        });
    });
}

void KT_openSignInPage(const Url &page, std::function<void(const Error &error)> failed) {
    DispatchQueue::global()->async([page, failed = std::move(failed)] {
        // With a browser present the page is opened and failed is not called. Otherwise failed is
        // called without a test, so it must not be empty.
        if (hasBrowser())
            return KT_openURL(page);
        MainLoop::shared().post([failed] {
            failed(Error(
                CocoaErrorDomain, CocoaError::FeatureUnsupported, localizedText(u"Account-NoBrowser"_s)));
        });
    });
}

bool KT_canOpenURL(const Url &url) {
    return isAddressHandled(url);
}

QHash<QString, QHash<QString, QString>> KT_localizedStringDictionaryForKeys(
    const Bundle &bundle, const QStringList &keys, const QString &table) {
    QHash<QString, QHash<QString, QString>> texts;
    for (const QString &localization : bundle.localizations()) {
        QFile file(bundle.path() + u'/' + localization + u".lproj/"_s +
                   (table.isEmpty() ? u"Localizable"_s : table) + u".strings"_s);
        // A localization without this table adds nothing, so a key may lack that language; if no
        // table opens, the result is empty.
        if (!file.open(QFile::ReadOnly))
            continue;
        const auto entries = readStringTable(file.readAll());
        // What all languages fall back on is written in the developers' own.
        const QString language = localization == u"Base" ? u"en"_s : localization;
        for (const QString &key : keys)
            texts[key][language] = entries.value(key, key);
    }
    return texts;
}
