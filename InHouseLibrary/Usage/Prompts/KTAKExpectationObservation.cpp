/*
 * Holds what is known of one moment and what came of asking the user then, all in one map of
 * values. populateWithCompletion() asks several sources at once and waits for them through
 * Gathering; a prediction or reportResult() later fills in the result. The state goes from new to
 * gathering to waiting for a result to having one, and never back. The dictionary methods
 * translate the map for the model, which wants normalized values, and for the service, which wants
 * names with underscores.
 */
#include "InHouseLibrary/Usage/Prompts/KTAKExpectationObservation.h"

#include "InHouseLibrary/Foundation/Network/KTNSNetworkReachability.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Usage/MakerServices.h"
#include "InHouseLibrary/Usage/Prompts/KTAKExpectation.h"
#include "InHouseLibrary/Usage/Prompts/KTNSURLSessionService.h"
#include "InHouseLibrary/Usage/Prompts/ObservationFields.h"
#include "Platform/AudioDevices/AudioSession.h"
#include "Platform/Interface/DeviceIdiom.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Values.h"
#include "Platform/Linux/PowerStatus.h"
#include "Platform/Settings/Defaults.h"

#include <QDateTime>
#include <QJsonDocument>
#include <QJsonObject>
#include <QSysInfo>
#include <QUuid>
#include <QVersionNumber>

namespace {
/// Seconds.
constexpr double LongestWaitForSource = 5;
// Stands for something that hasn't happened or can't be reached. Being the largest number, it
// compares as later than any real time.
constexpr qint64 Never = std::numeric_limits<qint64>::max();

const QString idKey = u"id"_s, identifierKey = u"identifier"_s, factorKey = u"factor"_s;
const QStringList identificationKeys{
    u"appVersion"_s, u"deviceType"_s, factorKey, identifierKey, u"osVersion"_s};

QVariantMap valuesOfAudio() {
    const auto session = AudioSession::shared();
    QVariantMap values{{u"audioOtherPlaying"_s, session->isOtherAudioPlaying()}};
    // Without an output the field isn't mentioned, and the observation keeps its default.
    if (const auto outputs = session->currentRoute().outputs; !outputs.isEmpty()) {
        const auto &fields = observationContextFields();
        const auto field = std::ranges::find(fields, u"audioOutputType"_s, &ObservationField::key);
        const QString name = QString(outputs[0].type).remove(u"AVAudioSessionPort"_s);
        // The position in the list of choices is stored, not the name. An unknown name gives -1,
        // which is raised to 0, the first choice.
        values.insert(field->key(), qint64(std::max<qsizetype>(0, field->choices.indexOf(name))));
    }
    return values;
}

// What the device can't tell is left out, so that the defaults stay.
QVariantMap valuesOfPower() {
    QVariantMap values;
    if (const auto battery = batteryStatus())
        values.insert({{u"batteryLevel"_s, battery->level}, {u"batteryState"_s, qint64(battery->state)}});
    if (const auto brightness = screenBrightness())
        values.insert(u"screenBrightness"_s, *brightness);
    return values;
}

// Qt counts Monday as 1 and Sunday as 7. The remainder by 7 plus 1 makes Sunday 1, Monday 2 and
// Saturday 7. Hours and days are whole ones that have passed: 5400 seconds give 1 hour.
QVariantMap valuesOfUse() {
    const auto &expectation = *KTAKExpectation::sharedExpectation();
    const QDateTime now = Date::now().toDateTime();
    const auto secondsSince = [](Date date) { return qint64(-date.secondsSinceNow()); };
    const auto previous = expectation.previousForegroundDate();
    QVariantMap values{
        // Sunday comes first.
        {u"timeWeekday"_s, qint64(now.date().dayOfWeek() % 7 + 1)},
        {u"timeHour"_s, qint64(now.time().hour())},
        {u"foregroundCount"_s, expectation.foregroundCount()},
        {u"timeForegroundSeconds"_s, secondsSince(expectation.foregroundDate())},
        {u"timeLaunchSeconds"_s, secondsSince(expectation.launchDate())},
        {u"timePreviousForegroundHours"_s, previous ? secondsSince(*previous) / 3600 : Never},
    };
    // Left at its default when no date was ever stored under this key.
    if (const QVariant firstRun = Defaults::standard().value(u"FirstRunDate"_s); isDate(firstRun))
        values.insert(u"timeFirstRunDays"_s, secondsSince(firstRun.value<Date>()) / (24 * 3600));
    return values;
}
} // namespace

/// Waits for all that tells something of the moment.
class KTAKExpectationObservation::Gathering : public std::enable_shared_from_this<Gathering> {
public:
    using Answer = std::function<void(const QVariantMap &values)>;

    Gathering(const Pointer &observation, std::function<void(const Error &)> completion)
        : m_observation(observation)
        , m_completion(std::move(completion)) {}

    /// The source answers from any thread, or not at all.
    void ask(const std::function<void(const Answer &)> &source) {
        // Counted before the source is asked, so that the gathering can't end without it.
        ++m_pending;
        const auto isDone = std::make_shared<bool>(false);
        // Runs for the answer or for the timeout, whichever comes first; the flag drops the other.
        // Otherwise one source would be counted down twice and the gathering would end too early.
        // Both run on the main loop, so the flag needs no lock.
        const auto take = [self = shared_from_this(), isDone](const QVariantMap &values) {
            if (std::exchange(*isDone, true))
                return;
            self->m_observation->m_values.insert(values);
            self->end();
        };
        // The timeout brings no values, so what the observation held before stays. It makes sure
        // that a silent source delays the whole by five seconds at most.
        MainLoop::shared().after(LongestWaitForSource, [take] { take({}); }).release();
        // Sources answer from any thread, but the observation's values are changed on the main
        // one, hence the post.
        source(
            [take](const QVariantMap &values) { MainLoop::shared().post([take, values] { take(values); }); });
    }
    // Called once for each source and once by the one who asks them. The last call opens the
    // observation for a result and tells the caller.
    void end() {
        if (--m_pending > 0)
            return;
        m_observation->m_state = State::WaitingForResult;
        m_completion({});
    }

private:
    const Pointer m_observation;
    const std::function<void(const Error &)> m_completion;
    // Begins at 1 for the one who asks. The count can't reach zero before that one calls end()
    // too, after the last source was asked.
    int m_pending = 1;
};

// Every field gets its default first. So sources may leave things out, and reading a field always
// finds a value. The identifier is new for each observation, unlike the user's, which is stored.
void KTAKExpectationObservation::init(const QString &factor) {
    for (const auto &fields : {observationContextFields(), observationResultFields()})
        for (const ObservationField &field : fields)
            m_values.insert(field.key(), field.defaultValue());
    const DeviceNumbers device = deviceNumbers();
    m_values.insert(
        {{factorKey, factor}, {identifierKey, QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper()},
            {u"appVersion"_s, device.appVersion}, {u"deviceType"_s, device.type},
            {u"osVersion"_s, device.osVersion}});
}

void KTAKExpectationObservation::populateWithCompletion(std::function<void(const Error &)> completion) {
    // An observation describes one moment, so it can be populated once; a second call fails at
    // once and changes nothing.
    if (m_state != State::New)
        return completion(Error(KTAKExpectationErrorDomain, 0));
    m_state = State::Gathering;
    // Taken directly, not through a source, because it reads the shared expectation, which belongs
    // to the main thread.
    m_values.insert(valuesOfUse());
    const auto gathering = std::make_shared<Gathering>(sharedFrom(this), std::move(completion));
    // These two may have to wait for the system, so they are read in the background and can't hold
    // up the main thread.
    for (const auto &values : {valuesOfAudio, valuesOfPower})
        gathering->ask([values](const Gathering::Answer &answer) {
            DispatchQueue::global()->async([values, answer] { answer(values()); });
        });
    gathering->ask([](const Gathering::Answer &answer) {
        askForPowerSaving([answer](bool isSaving) { answer({{u"batteryLowPowerMode"_s, isSaving}}); });
    });

    const auto reachability =
        KTNSNetworkReachability::reachabilityForInternetConnection()->currentReachabilityStatus();
    const Url service = KT_servicesURLWithPath(u"/"_s);
    const QString secondsKey = u"networkReachabilitySeconds"_s;
    // Set in advance, so that it remains when the network isn't asked or doesn't answer within the
    // time for a source.
    m_values.insert({{u"networkReachability"_s, qint64(reachability)}, {secondsKey, Never}});
    // Measures how long the service takes to answer a small request. That makes no sense without a
    // network or without a service, and then there is one source less to wait for.
    if (reachability != KTNSNetworkReachability::NotReachable && service)
        gathering->ask([=](const Gathering::Answer &answer) {
            HttpRequest request{service, u"OPTIONS"_s};
            request.isSafeOnly = true;
            const double begin = MainLoop::shared().uptime();
            KTNSURLSessionService::sharedSession()->requestData(
                request, [=](const QByteArray &, const HttpResponse &, const Error &error) {
                    // Only whole seconds count: an answer after 0.4 seconds gives 0, one after 2.7
                    // gives 2. The content and the status don't matter, only that there was no
                    // error.
                    answer({{secondsKey, error ? Never : qint64(MainLoop::shared().uptime() - begin)}});
                });
        });
    // Gives back the count that Gathering began with. From here on the last source ends it.
    gathering->end();
}

// Replaces the context and the result, but neither the state nor what identifies the observation.
void KTAKExpectationObservation::populateSemiRandomly() {
    for (const auto &fields : {observationContextFields(), observationResultFields()})
        for (const ObservationField &field : fields)
            m_values.insert(field.key(), field.random());
}

// Only sets the start for measuring the seconds. The state was changed when the gathering ended.
void KTAKExpectationObservation::beginWaitingForResult() {
    m_resultWaitingDate = Date::now();
}

void KTAKExpectationObservation::reportResult(bool result, double desirability) {
    // Counts only after populating, and only once. A second report is ignored, so the handler is
    // called and the observation sent at most once.
    if (m_state != State::WaitingForResult)
        return;
    // Set before the handler is called, so that a report from within it is ignored as well.
    m_state = State::HasResult;
    m_values.insert({{u"result"_s, result}, {u"resultDesirability"_s, desirability},
        {u"resultSeconds"_s, qint64(-m_resultWaitingDate.secondsSinceNow())}});
    if (m_resultHandler)
        m_resultHandler(sharedFrom(this));
}

// The predicted answer until the user's own is reported, which replaces it under the same key.
bool KTAKExpectationObservation::result() const {
    return m_values[u"result"_s].toBool();
}

// The options can be combined: some choose the groups of fields, the others how they are written.
// Normalizing concerns the context and the result only, and one field may then turn into entries
// with other names.
QVariantMap KTAKExpectationObservation::dictionaryRepresentationWithOptions(unsigned options) const {
    QVariantMap representation;
    const auto add = [&](const QList<ObservationField> &fields) {
        for (const ObservationField &field : fields)
            if (options & Normalized)
                field.addNormalized(m_values[field.key()], representation);
            else
                representation.insert(field.key(), m_values[field.key()]);
    };
    if (options & Context)
        add(observationContextFields());
    if (options & Result)
        add(observationResultFields());
    // Texts that are empty are left out here, while numbers are kept even when they are 0.
    if (options & Identification)
        for (const QString &key : identificationKeys)
            if (const QVariant value = m_values[key]; !isText(value) || !value.toString().isEmpty())
                representation.insert(key, value);
    if (!(options & Underscores))
        return representation;
    QVariantMap spelled;
    // The identifier is the exception to the rule for names: outside it is called "id".
    // setDictionaryRepresentation() has the same exception the other way round, and the two must
    // agree.
    for (const auto &[key, value] : representation.asKeyValueRange())
        spelled.insert(key == identifierKey ? idKey : KT_stringConvertingCamelCaseToUnderscore(key), value);
    return spelled;
}

// Takes over what the map has for the chosen groups and leaves all other values as they are. So a
// prediction can set the result without disturbing the context.
void KTAKExpectationObservation::setDictionaryRepresentation(
    const QVariantMap &representation, unsigned options) {
    QVariantMap values = representation;
    if (options & Underscores) {
        values.clear();
        for (const auto &[key, value] : representation.asKeyValueRange())
            values.insert(
                key == idKey ? identifierKey : KT_stringConvertingUnderscoreToCamelCase(key), value);
    }
    const auto take = [&](const QList<ObservationField> &fields) {
        for (const ObservationField &field : fields) {
            QVariant value = values.value(field.key());
            // A plain value wins over a normalized one. It is converted to the type of the field's
            // default, since JSON and models may deliver another kind of number. Only when it is
            // missing is the normalized form tried, and if that gives nothing either, the old
            // value stays.
            if (value.isValid())
                value.convert(field.defaultValue().metaType());
            else
                value = field.fromNormalized(values);
            if (value.isValid())
                m_values.insert(field.key(), value);
        }
    };
    if (options & Context)
        take(observationContextFields());
    if (options & Result)
        take(observationResultFields());
    if (options & Identification)
        for (const QString &key : identificationKeys)
            if (QVariant value = values.value(key); value.isValid()) {
                // init() has put a value of the right type under each of these keys, which serves
                // as the pattern.
                value.convert(m_values[key].metaType());
                m_values.insert(key, value);
            }
}

// What the service gets: everything but the normalized form, as compact JSON with the outside
// names.
QByteArray KTAKExpectationObservation::dataRepresentation() const {
    const QVariantMap values =
        dictionaryRepresentationWithOptions(Context | Result | Identification | Underscores);
    return QJsonDocument(QJsonObject::fromVariantMap(values)).toJson(QJsonDocument::Compact);
}

// The system's version becomes one number with two digits for each later part: 17.4.1 gives 170000
// + 400 + 1 = 170401, and a missing part counts as 0. The type is 1 for a phone and 0 for anything
// else.
KTAKExpectationObservation::DeviceNumbers KTAKExpectationObservation::deviceNumbers() {
    const auto system = QVersionNumber::fromString(QSysInfo::productVersion());
    return {deviceIdiom() == DeviceIdiom::Phone, versionNumber(Identity::version),
        system.majorVersion() * 10000 + system.minorVersion() * 100 + system.microVersion()};
}

// Each part moves the earlier ones up by two digits, so "3.2.1" becomes 3, then 302, then 30201. A
// part that isn't a number counts as 0.
qint64 KTAKExpectationObservation::versionNumber(const QString &version) {
    const QStringList parts = version.split(u'.');
    qint64 number = 0;
    for (qsizetype i = 0; i < parts.size(); ++i) {
        const qint64 part = std::abs(parts[i].toInt());
        // A later part is held at 99, so that it can't spill into the one before: "1.120.5" gives
        // 19905. The first part has nothing before it and needs no limit.
        number = number * 100 + (i == 0 ? part : std::min<qint64>(part, 99));
    }
    // A lone number is brought to the size of a version with three parts: "3" gives 30000, the
    // same as "3.0.0".
    return parts.size() == 1 ? number * 10000 : number;
}
