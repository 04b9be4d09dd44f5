/*
 * Holds what is playing as one State: a position and duration measured at a clock time, together
 * with a rate. Readers extrapolate from these, so the state needs no updates while playback runs
 * steadily. Local setters go through changeState() and then announce the changed keys; states
 * received as a dictionary replace the local one unless they are older. The monitor guards the
 * state, and observers are told after it is released.
 */
#include "InHouseLibrary/Watch/KTMPSharedNowPlayingInfoCenter.h"

#include "InHouseLibrary/Watch/KTNSSharedObjectManager.h"
#include "Platform/Kernel/Values.h"

namespace {
const QString titleKey = u"title"_s;
const QString contentIdentifierKey = u"contentIdentifier"_s;
const QString typeKey = u"type"_s;
const QString rateKey = u"rate"_s;
const QString initialPositionKey = u"initialPosition"_s;
const QString initialDurationKey = u"initialDuration"_s;
const QString clockTimeKey = u"clockTime"_s;
// These only tell observers of the value itself.
const QString positionKey = u"position"_s;
const QString durationKey = u"duration"_s;

// Keeps a null text apart from an empty one in the dictionary; text() turns what is no text back
// into a null one.
QVariant textOrNull(const QString &text) {
    return text.isNull() ? nullValue() : text;
}

/// 0 for what is no number, or none to reckon with.
double number(const QVariant &value) {
    // Infinity and NaN would spread through the extrapolation and spoil comparisons of clock
    // times, so they become 0 as well.
    const double result = isNumber(value) ? value.toDouble() : 0;
    return std::isfinite(result) ? result : 0;
}

QString text(const QVariant &value) {
    return isText(value) ? value.toString() : QString();
}
} // namespace

KTMPSharedNowPlayingInfoCenter::Pointer KTMPSharedNowPlayingInfoCenter::defaultCenter() {
    // Made and registered once, at the first call; the initialization of a local static is
    // thread-safe.
    static const Pointer center = [] {
        const auto made =
            make<KTMPSharedNowPlayingInfoCenter>(KTMPSharedNowPlayingInfoCenterSharedIdentifier);
        KTNSSharedObjectManager::sharedManager()->addSharedObject(made);
        return made;
    }();
    return center;
}

void KTMPSharedNowPlayingInfoCenter::setNowPlayingInfo(const NowPlaying &info, double position, qint64 type) {
    // A pause is stored as rate 0, which stops the extrapolation. The former rate is lost, and
    // nowPlayingInfo() reads 0 as not running.
    const double rate = info.isRunning ? info.rate : 0;
    const double clockTime = timeIntervalSinceReferenceDate();
    didChangeObservableValueForKeys(changeState([&](State &state) {
        state = {info.title, info.identifier, position, info.duration, rate, type, clockTime};
    }));
}

NowPlaying KTMPSharedNowPlayingInfoCenter::nowPlayingInfo() const {
    const State now = state();
    return {.title = now.title,
        .identifier = now.contentIdentifier,
        .duration = now.durationAt(Date::now()),
        .rate = now.rate,
        .isRunning = now.rate != 0};
}

// Values

KTMPSharedNowPlayingInfoCenter::State KTMPSharedNowPlayingInfoCenter::state() const {
    // Copies the whole state, so that position, rate and clock time belong together even if
    // another thread changes them right after.
    std::lock_guard lock(monitor());
    return m_state;
}

// Applies the change under the monitor and returns the keys whose values differ, for the caller to
// announce. The function passed in runs while the monitor is held.
QStringList KTMPSharedNowPlayingInfoCenter::changeState(const std::function<void(State &)> &change) {
    // Both scopes are made before the lock and so end after it, in reverse order of construction.
    // Position and duration are computed from several fields, so every change is taken to concern
    // them.
    const ChangeScope positionChange(this, positionKey);
    const ChangeScope durationChange(this, durationKey);
    std::lock_guard lock(monitor());
    const State former = m_state;
    change(m_state);
    QStringList keys;
    const auto compare = [&](auto State::*value, const QString &key) {
        // The clock time is not compared, so a change of that alone yields no key.
        if (former.*value != m_state.*value)
            keys.append(key);
    };
    compare(&State::title, titleKey);
    compare(&State::contentIdentifier, contentIdentifierKey);
    compare(&State::position, initialPositionKey);
    compare(&State::duration, initialDurationKey);
    compare(&State::rate, rateKey);
    compare(&State::type, typeKey);
    return keys;
}

void KTMPSharedNowPlayingInfoCenter::setTitle(const QString &title) {
    // An unchanged title announces nothing. The clock time stays as it was, since the position
    // still refers to it.
    if (const QStringList keys = changeState([&](State &state) { state.title = title; }); !keys.isEmpty())
        didChangeObservableValueForKeys(keys);
}

void KTMPSharedNowPlayingInfoCenter::setContentIdentifier(const QString &identifier) {
    if (const QStringList keys = changeState([&](State &state) { state.contentIdentifier = identifier; });
        !keys.isEmpty())
        didChangeObservableValueForKeys(keys);
}

void KTMPSharedNowPlayingInfoCenter::setPosition(double position, double duration, double rate, qint64 type) {
    setPosition(position, duration, rate, type, timeIntervalSinceReferenceDate());
}

void KTMPSharedNowPlayingInfoCenter::setPosition(
    double position, double duration, double rate, qint64 type, double clockTime) {
    // Also without a key: the others get the new clock time.
    didChangeObservableValueForKeys(changeState([&](State &state) {
        // Replaces all fields at once, as a position without its matching clock time would be
        // extrapolated wrongly.
        state = {state.title, state.contentIdentifier, position, duration, rate, type, clockTime};
    }));
}

// Only a recording grows. With duration 60, rate 1 and clock time 1000, it lasts 70 at 1010, while
// anything else still lasts 60. The result is never negative.
double KTMPSharedNowPlayingInfoCenter::State::durationAt(Date date) const {
    if (type != KTMPSharedNowPlayingTypeRecording)
        return std::max(duration, 0.0);
    return std::max(duration + rate * (date.secondsSince(referenceDate()) - clockTime), 0.0);
}

// Keeps the result between 0 and the duration at that same date. With position 55, duration 60 and
// rate 1, ten seconds later gives 65, cut to 60; in a recording the end has moved to 70, so 65
// stands.
double KTMPSharedNowPlayingInfoCenter::State::positionAt(Date date) const {
    const double extrapolated = position + rate * (date.secondsSince(referenceDate()) - clockTime);
    return std::min(std::max(extrapolated, 0.0), durationAt(date));
}

// These two are computed at the time of the call; other keys are left to the base class.
QVariant KTMPSharedNowPlayingInfoCenter::valueForKey(const QString &key) const {
    if (key == positionKey)
        return position();
    if (key == durationKey)
        return duration();
    return KTNSSharedObject::valueForKey(key);
}

// The JSON form

void KTMPSharedNowPlayingInfoCenter::setValuesForExistingKeysWithDictionary(const QVariantMap &dictionary) {
    // Missing or unusable entries become null texts and zeros, and any type other than a recording
    // counts as playing. A missing clock time reads as 0 and so loses to a state with a later one.
    const State received = {text(dictionary.value(titleKey)), text(dictionary.value(contentIdentifierKey)),
        number(dictionary.value(initialPositionKey)), number(dictionary.value(initialDurationKey)),
        number(dictionary.value(rateKey)),
        number(dictionary.value(typeKey)) == KTMPSharedNowPlayingTypeRecording
            ? KTMPSharedNowPlayingTypeRecording
            : KTMPSharedNowPlayingTypePlaying,
        number(dictionary.value(clockTimeKey))};
    changeState([&](State &state) {
        // States may arrive out of order, and an older one must not undo a newer one. An equal
        // clock time has to pass, because setTitle() and setContentIdentifier() change the state
        // without touching it.
        if (received.clockTime >= state.clockTime)
            state = received;
    });
    KTNSSharedObject::setValuesForExistingKeysWithDictionary(dictionary);
}

QVariantMap KTMPSharedNowPlayingInfoCenter::KT_dictionaryRepresentationUsingManager(
    const KTNSJSONClassManager &manager) const {
    QVariantMap dictionary = KTNSSharedObject::KT_dictionaryRepresentationUsingManager(manager);
    // One copy for all entries, so the dictionary can't mix two states. It holds the values as
    // measured, with their clock time, not the extrapolated position, so the receiver can reckon
    // on from them.
    const State state = this->state();
    dictionary.insert(titleKey, textOrNull(state.title));
    dictionary.insert(contentIdentifierKey, textOrNull(state.contentIdentifier));
    dictionary.insert(typeKey, state.type);
    dictionary.insert(rateKey, state.rate);
    dictionary.insert(initialPositionKey, state.position);
    dictionary.insert(initialDurationKey, state.duration);
    dictionary.insert(clockTimeKey, state.clockTime);
    return dictionary;
}
