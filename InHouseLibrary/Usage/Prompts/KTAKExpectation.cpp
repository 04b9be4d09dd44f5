/*
 * Decides when to call a handler that asks the user something, and posts the outcome to the
 * prediction service. optimizeFactor() fills a new observation with the circumstances of the
 * moment, lets the factor's model add a predicted result, and calls the handler if that result is
 * a yes. When the outcome is reported on the observation, its result handler leads back to
 * sendObservation(). The dates and the count kept here are themselves part of what an observation
 * gathers.
 */
#include "InHouseLibrary/Usage/Prompts/KTAKExpectation.h"

#include "InHouseLibrary/Foundation/Values/DefaultsExtensions.h"
#include "InHouseLibrary/Foundation/Values/DictionaryExtensions.h"
#include "InHouseLibrary/Usage/MakerServices.h"
#include "InHouseLibrary/Usage/Prompts/KTNSURLSessionService.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/Values.h"

#include <QUuid>

namespace {
const QString foregroundCountKey = u"KTAKExpectation-ForegroundCount"_s;
const QString foregroundDateKey = u"KTAKExpectation-ForegroundDate"_s;
const QString userKey = u"KTAKExpectation-User"_s;

/// A random one, which says nothing else.
QString userIdentifier() {
    auto &defaults = Defaults::standard();
    if (!defaults.contains(userKey))
        defaults.set(userKey, QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper());
    return defaults.string(userKey);
}
} // namespace

// The pointer is never destroyed, so it stays usable while the program ends.
const std::shared_ptr<KTAKExpectation> &KTAKExpectation::sharedExpectation() {
    static const auto &shared = *new std::shared_ptr<KTAKExpectation>(make<KTAKExpectation>());
    return shared;
}

void KTAKExpectation::init() {
    m_launchDate = Date::now();
    // The launch counts as coming to the foreground too, so the dates and the count are set before
    // anybody asks for them.
    willEnterForeground();
    m_foreground = NotificationCenter::defaultCenter().addObserver(
        AppLifecycle::willEnterForeground, whileAlive(this, &KTAKExpectation::willEnterForeground));
}

void KTAKExpectation::willEnterForeground() {
    auto &defaults = Defaults::standard();
    m_foregroundDate = Date::now();
    // Has to be read before the next line overwrites it with the present date.
    m_previousForegroundDate = dateOf(defaults.value(foregroundDateKey));
    defaults.set(foregroundDateKey, QVariant::fromValue(m_foregroundDate));
    m_foregroundCount = KT_incrementIntegerForKey(defaults, foregroundCountKey);
}

void KTAKExpectation::setupWithAppIdentifier(const QString &appIdentifier, const QStringList &factors) {
    m_appIdentifier = appIdentifier;
    m_launchDate = Date::now();
    for (const QString &factor : factors) {
        // A model keeps the application identifier it was made with, so an old one must go for the
        // new identifier to take effect.
        m_models.remove(factor);
        modelForFactor(factor)->downloadModelIfNeededWithCompletion([](const Error &) {});
    }
}

std::shared_ptr<KTAKExpectationModel> KTAKExpectation::modelForFactor(const QString &factor) {
    auto &model = m_models[factor];
    if (!model)
        model = make<KTAKExpectationModel>(factor, m_appIdentifier, KTNSURLSessionService::sharedSession());
    return model;
}

void KTAKExpectation::optimizeFactor(
    const QString &factor, std::function<void(const KTAKExpectationObservation::Pointer &)> handler) {
    const auto observation = make<KTAKExpectationObservation>(factor);
    observation->setResultHandler(whileAlive(this, &KTAKExpectation::sendObservation));
    // The error can be ignored: populating fails only for an observation that was populated
    // before, and this one is new.
    observation->populateWithCompletion([=, self = sharedFrom(this)](const Error &) {
        self->modelForFactor(factor)->requestPredictionForObservation(observation, [=](const Error &error) {
            // No prediction counts as a yes with full desirability, so the user is still asked
            // where there is no service or no model.
            if (error)
                observation->setDictionaryRepresentation(
                    {{u"result"_s, true}, {u"resultDesirability"_s, 1.0}, {u"resultSeconds"_s, 0}},
                    KTAKExpectationObservation::Result);
            else if (!observation->result())
                return;
            // Must come before the handler, which may report at once: the seconds until the result
            // are counted from here.
            observation->beginWaitingForResult();
            handler(observation);
        });
    });
}

void KTAKExpectation::sendObservation(const KTAKExpectationObservation::Pointer &observation) {
    HttpRequest request{
        KT_servicesURLWithPath(u"/expectation/0/observations"_s,
            KT_parameterString({{u"app_id"_s, m_appIdentifier}, {u"enduser_id"_s, userIdentifier()}})),
        u"POST"_s};
    // Without a service the observation is dropped. A failed request isn't repeated either.
    if (!request.url)
        return;
    request.headers.set(u"Content-Type"_s, u"application/json"_s);
    request.body = observation->dataRepresentation();
    request.isSafeOnly = true;
    KTNSURLSessionService::sharedSession()->requestData(
        request, [](const QByteArray &, const HttpResponse &, const Error &) {});
}
