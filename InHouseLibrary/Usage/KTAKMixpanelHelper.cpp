/*
 * Collects usage events with their properties and hands them to a ReportQueue, which turns them
 * into JSON for the server's track path. The queue is made when the first acceptable token and
 * server arrive, and its existence is what makes track() report at all. Start times and super
 * properties are kept even before that. The monitor guards all of this state, so calls may come
 * from different threads.
 */
#include "InHouseLibrary/Usage/KTAKMixpanelHelper.h"

#include "InHouseLibrary/Foundation/Formats/KTNSJSON.h"
#include "InHouseLibrary/Usage/ReportQueue.h"
#include "Platform/Network/HttpMessage.h"
#include "Platform/Settings/Defaults.h"

#include <QUuid>

namespace {
constexpr double FlushInterval = 60;

QString newIdentifier() {
    return QUuid::createUuid().toString(QUuid::WithoutBraces);
}

// Made once and then stored, so that later runs report as the same device.
QString deviceIdentifier() {
    const QString key = u"KTAKMixpanelDistinctID"_s;
    if (!Defaults::standard().contains(key))
        Defaults::standard().set(key, newIdentifier());
    return Defaults::standard().string(key);
}
} // namespace

const std::shared_ptr<KTAKMixpanelHelper> &KTAKMixpanelHelper::sharedHelper() {
    static const auto &helper = *new std::shared_ptr<KTAKMixpanelHelper>(::make<KTAKMixpanelHelper>());
    return helper;
}

void KTAKMixpanelHelper::setToken(const QString &token, const Url &serverURL) {
    const std::lock_guard lock(monitor());
    if (m_queue || token.isEmpty() || !isSafeServer(serverURL))
        return;
    m_token = token;
    m_device = deviceIdentifier();
    m_queue = ::make<ReportQueue>(ReportQueue::Options{serverURL.appendingPathComponent(u"track"_s),
        FlushInterval, [](const QVariantList &events) { return KTNSJSON::JSONForObject(events).toUtf8(); }});
}

QString KTAKMixpanelHelper::token() const {
    const std::lock_guard lock(monitor());
    return m_token;
}

void KTAKMixpanelHelper::track(const QString &event, const QVariantMap &properties) {
    const std::lock_guard lock(monitor());
    if (!m_queue)
        return;
    const Date now = Date::now();
    // Later inserts replace earlier ones: the caller's properties win over the super properties
    // and the measured duration, and the four reserved ones at the end win over everything.
    QVariantMap all = m_superProperties;
    // take() uses up the start, so one call of time() gives one duration.
    if (m_timedEvents.contains(event))
        all.insert(u"$duration"_s, now.secondsSince(m_timedEvents.take(event)));
    all.insert(properties);
    all.insert({{u"token"_s, m_token}, {u"distinct_id"_s, m_device},
        {u"time"_s, qint64(now.secondsSince1970() * 1000)}, {u"$insert_id"_s, newIdentifier()}});
    m_queue->add(QVariantMap{{u"event"_s, event}, {u"properties"_s, all}});
}

void KTAKMixpanelHelper::time(const QString &event) {
    const std::lock_guard lock(monitor());
    m_timedEvents.insert(event, Date::now());
}

void KTAKMixpanelHelper::registerSuperProperties(const QVariantMap &properties) {
    const std::lock_guard lock(monitor());
    m_superProperties.insert(properties);
}
