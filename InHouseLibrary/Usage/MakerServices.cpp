/*
 * Builds the addresses of the maker's services from the base in the library settings, and fetches
 * data with a timeout of ten seconds. KT_servicesURLWithPath() is the gate: it gives a null URL
 * where there is no acceptable base, and the web clip function then does nothing. The blocking
 * fetch waits on a semaphore for the asynchronous one.
 */
#include "InHouseLibrary/Usage/MakerServices.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/ApplicationExtensions.h"
#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Network/HttpTransfer.h"

Url KT_servicesURLWithPath(const QString &path, const QString &query) {
    QString base = KTLibrarySettings::sharedSettings().objectForKey(u"ServicesURL"_s).toString();
    // The path brings its own "/", so a base that ends in one would give two in a row.
    while (base.endsWith(u'/'))
        base.chop(1);
    const Url url = Url::fromString(base + path);
    if (!isSafeServer(url))
        return {};
    // Only a null query leaves the URL as it is; an empty one that isn't null still goes through
    // the replacement.
    return query.isNull() ? url : KT_URLReplacingQuery(url, query);
}

void KT_addWebClipToHomeScreenWithTitle(const QString &title, const Url &url, quint64 iconId) {
    const QString application =
        KTLibrarySettings::sharedSettings().objectForKey(u"AppInternalID"_s).toString();
    const Url page = KT_servicesURLWithPath(u"/ip/WebClipCreator.php"_s,
        format("app=%@&r=%@&l=%@&p=%ld", application,
            KT_stringBySanitizingURLQueryValue(KT_stringBySanitizingURLPath(url.path())),
            KT_stringBySanitizingURLQueryValue(title), iconId));
    if (page)
        KT_openURL(page);
}

void KT_requestDataShortTimeout(const Url &url, std::function<void(const QByteArray &)> completion) {
    HttpTransferOptions options{{url}};
    options.request.cachePolicy = HttpRequest::CachePolicy::ReloadIgnoringLocal;
    options.request.timeoutSeconds = 10;
    options.request.isSafeOnly = true;
    HttpTransfer::create(options, {.finished = [completion = std::move(completion)](
                                                   const Error &error, const QByteArray &data) {
        // An empty answer and a failure look the same to the caller.
        completion(error ? QByteArray() : data);
    }})->resume();
}

QByteArray KT_dataWithContentsOfURLShortTimeout(const Url &url) {
    struct Answer {
        QByteArray data;
        Semaphore came;
    };
    // signal() may still be running when the waiting side returns, so both sides own the semaphore
    // and the data together.
    const auto answer = std::make_shared<Answer>();
    KT_requestDataShortTimeout(url, [answer](const QByteArray &data) {
        answer->data = data;
        answer->came.signal();
    });
    answer->came.wait();
    return answer->data;
}
