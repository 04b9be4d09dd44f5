/*
 * Counts the start of the application, then asks a service for a signed answer. The path leads
 * from a delay, through a check of the connection unless the scheme is http, to the host name,
 * checkIn, verifiedAnswer and didCheckIn, which stores the answer and posts the completion to the
 * main loop. The stored answer is shared between threads and is touched only under the monitor.
 * The tutorial sends the same device parameters, but leaves that state alone.
 */
#include "InHouseLibrary/Services/KTCheckIn.h"

#include "InHouseLibrary/Foundation/Application/ApplicationExtensions.h"
#include "InHouseLibrary/Foundation/Application/DeviceExtensions.h"
#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Formats/KTNSJSON.h"
#include "InHouseLibrary/Foundation/Network/KTNSNetUtilities.h"
#include "InHouseLibrary/Foundation/Network/KTNSSocketAddress.h"
#include "InHouseLibrary/Foundation/Values/DataExtensions.h"
#include "InHouseLibrary/Foundation/Values/DefaultsExtensions.h"
#include "InHouseLibrary/Foundation/Values/DictionaryExtensions.h"
#include "InHouseLibrary/Foundation/Values/KTNSBase64.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "InHouseLibrary/Usage/MakerServices.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/Values.h"

#include <QLocale>
#include <QRandomGenerator>
#include <QSysInfo>

namespace {
// The command isInstalledFor reads this key too, so both must change together.
const QString firstRunDateKey = u"FirstRunDate"_s;
const QString launchCountKey = u"KTApplicationUtilsLaunchCount"_s;
const QString lastLoginDateKey = u"KTApplicationLastLoginDate"_s;
const QString signatureKey = u"signature"_s;

constexpr double Week = 7 * 24 * 60 * 60;
/// Seconds: first the user gets the processor.
constexpr double Delay = 0.5;

QVariant librarySetting(const QString &key) {
    return KTLibrarySettings::sharedSettings().objectForKey(key);
}

Url checkInURL(const QString &query = {}) {
    return KT_servicesURLWithPath(u"/ip/login.php"_s, query);
}

/// Comes on some other thread than the main one.
void requestHostName(const std::function<void(const QString &)> &completion) {
    DispatchQueue::global()->async([completion] {
        KTNSNetUtilities::requestHostNameAllowingLocalNetworkRequest(
            KTNSNetUtilities::hasAccessedLocalNetwork(), completion);
    });
}

/// What the service hears of this device. It has no number by which others would know it again.
QVariantMap loginParameters(const QString &hostName) {
    const QString application = librarySetting(u"AppInternalID"_s).toString();
    const QLocale locale;
    QVariantMap parameters{
        {u"p"_s, u"0"_s},
        {u"os"_s, QSysInfo::productType() + u' ' + QSysInfo::productVersion()},
        {u"dm"_s, KT_platformExactString()},
        {u"hn"_s, hostName},
        {u"app"_s, application.isEmpty() ? Identity::bundleIdentifier : application},
        {u"appv"_s, Identity::version},
        {u"lg"_s, locale.uiLanguages().value(0)},
        {u"ct"_s, QLocale::territoryToCode(locale.territory())},
        {u"llg"_s, QLocale::languageToCode(locale.language())},
    };
    // Without such an address the parameter is left out, like those below that turn out empty.
    if (const auto address = KTNSSocketAddress::preferredPrivateLocalAddress())
        parameters.insert(u"ip"_s, address.numericAddressString());
    parameters.removeIf([](const auto &parameter) { return parameter.value().toString().isEmpty(); });
    return parameters;
}

/// Empty for an answer to another question, or none at all.
QVariantMap verifiedAnswer(const QByteArray &data, quint32 salt) {
    const QVariant answer = KTNSJSON::objectWithJSONString(QString::fromUtf8(data), nullptr);
    // Anything but a JSON object becomes an empty map, so empty data, broken text and unsigned
    // answers all end at the next check.
    const QString signature = answer.toMap().value(signatureKey).toString();
    if (signature.isEmpty())
        return {};
    QByteArray signedData = data;
    // The signature can't cover itself, so its text is cut from the raw bytes:
    // {"a":"1","signature":"XYZ"} is checked as {"a":"1","signature":""}. Writing the parsed map
    // anew might change order or spacing, and with them the checksum.
    signedData.replace(signature.toUtf8(), QByteArray());
    const bool isRight = KTNSBase64::decode(signature) == KTCheckIn::signatureForData(signedData, salt);
    return isRight ? answer.toMap() : QVariantMap();
}
} // namespace

const std::shared_ptr<KTCheckIn> &KTCheckIn::shared() {
    // The pointer is on the heap and isn't deleted, so the object outlives static destruction at
    // exit, when other threads may still use it.
    static const auto &shared = *new std::shared_ptr<KTCheckIn>(make<KTCheckIn>());
    return shared;
}

void KTCheckIn::applicationDidStartWithCompletion(Completion completion) {
    auto &defaults = Defaults::standard();
    // Written only while there is no valid date, so later starts keep the first one.
    if (!isDate(defaults.value(firstRunDateKey)))
        defaults.set(firstRunDateKey, QVariant::fromValue(Date::now()));
    KT_incrementIntegerForKey(defaults, launchCountKey);
    KTAKAnalyticsHelper::startAnalytics();
    const Url service = checkInURL();
    if (!service)
        return;
    const auto ask = [self = sharedFrom(this), completion = std::move(completion)] {
        requestHostName([=](const QString &hostName) { self->checkIn(hostName, completion); });
    };
    m_delay = MainLoop::shared().after(Delay, [self = sharedFrom(this), service, ask] {
        // One without encryption is on this device.
        if (service.scheme() == u"http")
            return ask();
        self->m_reachability = KTNSNetworkReachability::checkForReachableInternetConnection(
            [ask](KTNSNetworkReachability::Status status) {
                const bool isMobile = status == KTNSNetworkReachability::ReachableViaWWAN;
                // On a mobile connection whose use is prohibited, this status leads to no
                // question.
                if (!isMobile || !KTNSNetworkReachability::isWWANProhibited())
                    ask();
            });
    });
}

void KTCheckIn::checkIn(const QString &hostName, const Completion &completion) {
    {
        const std::lock_guard lock(monitor());
        // Cleared before the question, so that loginDictionary doesn't pass off an earlier answer
        // as the current one. The lock ends with this block, as didCheckIn takes the monitor
        // itself.
        m_loginDictionary = {};
    }
    auto &defaults = Defaults::standard();
    const QVariant last = defaults.value(lastLoginDateKey);
    // Seconds since now are negative for the past: eight days ago gives 691200 after the sign is
    // turned, more than the 604800 of a week, so it's due; six days give 518400 and are not.
    // Without a date it's due as well.
    const bool isDue = !isDate(last) || -last.value<Date>().secondsSinceNow() > Week;
    // Even without a question the way leads through didCheckIn, so the completion still comes,
    // with an empty answer.
    if (m_loginType == LoginType::Never || (m_loginType == LoginType::Weekly && !isDue))
        return didCheckIn({}, completion);
    // A new number for each question: an answer that was signed for another salt fails in
    // verifiedAnswer.
    const quint32 salt = QRandomGenerator::global()->generate();
    QVariantMap parameters = loginParameters(hostName);
    // The salt travels as a signed number with the same 32 bits: 4294967295 is sent as -1. The
    // unsigned value stays here for checking the answer.
    parameters.insert({{u"v"_s, u"2"_s}, {u"salt"_s, QString::number(qint32(salt))}});
    // Noted before the answer is there, so for weekly check-ins the attempt itself starts the new
    // week.
    defaults.set(lastLoginDateKey, QVariant::fromValue(Date::now()));
    KT_requestDataShortTimeout(checkInURL(KT_parameterString(parameters)),
        [self = sharedFrom(this), salt, completion](
            const QByteArray &data) { self->didCheckIn(verifiedAnswer(data, salt), completion); });
}

void KTCheckIn::didCheckIn(const QVariantMap &answer, const Completion &completion) {
    {
        const std::lock_guard lock(monitor());
        // Stored before the completion is posted, so a completion that reads loginDictionary finds
        // this answer unless another check-in has begun.
        m_loginDictionary = answer;
    }
    Defaults::standard().synchronize();
    if (completion)
        MainLoop::shared().post([completion, answer] { completion(answer); });
}

QVariantMap KTCheckIn::loginDictionary() const {
    const std::lock_guard lock(monitor());
    return m_loginDictionary;
}

QByteArray KTCheckIn::signatureForData(const QByteArray &data, quint32 salt) {
    // A missing setting gives 0, and the salt is then used as it is.
    const quint32 addend = librarySetting(u"CheckInAddend"_s).toUInt();
    QByteArray signature = KT_md5Data(data);
    // The sum wraps at 32 bits and is padded to eight hexadecimal digits: salt ffffffff with
    // addend 1 gives "00000000". The service must build the same text, or no answer is accepted.
    const QByteArray other = KT_md5Data(format("%08x", salt + addend).toLatin1());
    // Adds the two checksums byte by byte without a carry: f0 + 20 gives 10. Both have 16 bytes,
    // so one index serves for both.
    for (qsizetype i = 0; i < signature.size(); ++i)
        signature[i] = char(signature[i] + other[i]);
    return signature;
}

void KTCheckIn::presentTutorialFromViewController(
    const std::shared_ptr<ViewController> &controller, const std::function<void()> &completion) {
    // Holds the controller weakly, so a slow network doesn't keep a closed screen alive; lock()
    // then gives null. Each of the two branches calls the completion once.
    const auto present = [controller = std::weak_ptr(controller), completion](const Url &page) {
        if (page) {
            KTAKAnalyticsHelper::logInstallTimedEvent(u"Help/Watched tutorial"_s);
            return KT_openURL(page, [completion](bool) {
                if (completion)
                    completion();
            });
        }
        KTUIAlertControllerManager::infoAlertControllerWithTitle(
            localizedText(u"NoInternetConnectionAlertViewTitle"_s),
            localizedText(u"NoInternetConnectionAlertViewMSG"_s))
            ->presentFromViewController(controller.lock());
        if (completion)
            completion();
    };
    requestHostName([present](const QString &hostName) {
        const QString question = format("%@?%@", librarySetting(u"TutorialURL"_s).toString(),
            KT_parameterString(loginParameters(hostName)));
        KT_requestDataShortTimeout(Url::fromString(question), [present](const QByteArray &data) {
            const QString answer = QString::fromUtf8(data).trimmed();
            // Only text that begins with "http" is taken for an address. An empty answer or an
            // HTML page gives a null URL, which leads to the alert.
            const Url page = answer.startsWith(u"http") ? Url::fromString(answer) : Url();
            MainLoop::shared().post([present, page] { present(page); });
        });
    });
}
