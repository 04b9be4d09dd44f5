/*
 * Turns page views and events into query strings for a Matomo server and hands them to a
 * ReportQueue. setSiteId() creates the queue; until then send(), through which each request goes,
 * drops what it gets. send() adds what the requests have in common: site, visitor, time,
 * dimensions and the mark of a new visit. The last page view is remembered, so that its end can be
 * matched and it can be logged again when the program returns to the foreground.
 */
#include "InHouseLibrary/Usage/KTAKMatomoTracker.h"

#include "InHouseLibrary/Foundation/Formats/KTNSJSON.h"
#include "InHouseLibrary/Usage/ReportQueue.h"
#include "Platform/Formats/DatePattern.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Network/HttpMessage.h"
#include "Platform/Settings/Defaults.h"

#include <QRandomGenerator>

namespace {
constexpr double DispatchInterval = 300;

/// The server recognises a device by 16 hexadecimal digits, which say nothing else.
QString visitorIdentifier() {
    const QString key = u"KTAKMatomoVisitorID"_s;
    if (!Defaults::standard().contains(key))
        Defaults::standard().set(
            key, u"%1"_s.arg(QRandomGenerator::system()->generate64(), 16, 16, QLatin1Char('0')));
    return Defaults::standard().string(key);
}

QString encoded(const QString &text) {
    return percentEncoded(text, UrlCharacters::unreserved);
}

/// The server wants an address for each view.
QString addressOf(const QStringList &view) {
    QString address = "http://" + Identity::bundleIdentifier;
    // Each part is encoded by itself, so a slash within one becomes %2F and doesn't look like a
    // further level.
    for (const QString &part : view)
        address += u'/' + encoded(part);
    return address;
}
} // namespace

const std::shared_ptr<KTAKMatomoTracker> &KTAKMatomoTracker::sharedTracker() {
    static const auto &tracker = *new std::shared_ptr<KTAKMatomoTracker>(::make<KTAKMatomoTracker>());
    return tracker;
}

void KTAKMatomoTracker::setSiteId(const QString &siteID, const Url &baseURL) {
    const std::lock_guard lock(monitor());
    // The first valid server stays for good: further calls are ignored, as are an empty site and a
    // server that isSafeServer() turns down. siteID() then stays as it was.
    if (m_queue || siteID.isEmpty() || !isSafeServer(baseURL))
        return;
    m_siteID = siteID;
    m_visitor = visitorIdentifier();
    m_queue = ::make<ReportQueue>(ReportQueue::Options{
        baseURL, DispatchInterval, [](const QVariantList &requests) {
            return KTNSJSON::JSONForObject(QVariantMap{{u"requests"_s, requests}}).toUtf8();
        }});
    // The observer doesn't keep the tracker alive. It relies on sharedTracker() never letting go
    // of its own.
    m_foreground = NotificationCenter::defaultCenter().addObserver(
        AppLifecycle::willEnterForeground, [this](const Notification &) { willEnterForeground(); });
}

// Goes along with all requests from now on; those already in the queue are finished texts and
// don't change.
void KTAKMatomoTracker::setDimension(const QString &text, int forIndex) {
    const std::lock_guard lock(monitor());
    m_dimensions[forIndex] = text;
}

void KTAKMatomoTracker::logPageViewStart(const QStringList &view) {
    const std::lock_guard lock(monitor());
    m_lastPageView = view;
    send({{u"action_name"_s, view.join(u'/')}, {u"url"_s, addressOf(view)}});
}

void KTAKMatomoTracker::logPageViewEnd(const QStringList &view) {
    const std::lock_guard lock(monitor());
    // Only the latest view can end. If B starts before A ends, the end of A is ignored and B stays
    // the current one.
    if (m_lastPageView.isEmpty() || view != m_lastPageView)
        return;
    m_lastPageView.clear();
    // Only tells how long it was looked at.
    send({{u"ping"_s, u"1"_s}, {u"url"_s, addressOf(view)}});
}

void KTAKMatomoTracker::logEvent(
    const QString &category, const QString &action, const QString &name, const QVariant &number) {
    const std::lock_guard lock(monitor());
    Parameters parameters{{u"ca"_s, u"1"_s}, {u"e_c"_s, category}, {u"e_a"_s, action}, {u"e_n"_s, name}};
    if (number.isValid())
        parameters.append({u"e_v"_s, number.toString()});
    send(parameters);
}

// To be called with monitor() held, as the callers here do, since it reads and changes members.
void KTAKMatomoTracker::send(const Parameters &parameters) {
    if (!m_queue)
        return;
    static const DatePattern time(u"yyyy-MM-dd HH:mm:ss"_s, u"en_US_POSIX"_s, u"UTC"_s);
    // The time is taken now, because the queue may send the request much later.
    Parameters all{{u"idsite"_s, m_siteID}, {u"rec"_s, u"1"_s}, {u"apiv"_s, u"1"_s}, {u"_id"_s, m_visitor},
        {u"cdt"_s, time.text(Date::now())}};
    for (const auto &[index, text] : m_dimensions)
        all.append({"dimension" + QString::number(index), text});
    // Only the first request after a return to the foreground has the mark. Without a queue this
    // isn't reached, so the mark isn't used up.
    if (std::exchange(m_beginsSession, false))
        all.append({u"new_visit"_s, u"1"_s});
    QStringList pairs;
    for (const auto &[name, value] : all + parameters)
        pairs << name + u'=' + encoded(value);
    m_queue->add(u'?' + pairs.join(u'&'));
}

void KTAKMatomoTracker::willEnterForeground() {
    const std::lock_guard lock(monitor());
    // Set before the view is logged again, so that this request is the one that opens the new
    // visit. logPageViewStart() takes monitor() a second time, so the lock must allow that to the
    // same thread.
    m_beginsSession = true;
    if (!m_lastPageView.isEmpty())
        logPageViewStart(m_lastPageView);
}

QString KTAKMatomoTracker::siteID() const {
    const std::lock_guard lock(monitor());
    return m_siteID;
}

QStringList KTAKMatomoTracker::lastPageView() const {
    const std::lock_guard lock(monitor());
    return m_lastPageView;
}
