/*
 * Offers the available audio inputs as a list of values, headed by an entry that leaves the choice
 * to the system. updateSources builds the rows when the setting is opened and again whenever the
 * audio route changes. A source is kept in archived form, which storedSource turns back into an
 * object.
 */
#include "Sonvera/Settings/AudioSourceSelector.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Settings/Defaults.h"
#include "SonveraShared/Audio/AudioSessionManager.h"

namespace {
using Source = AudioSessionAudioSource;

const QString titleKey = u"title"_s, sourceKey = u"source"_s;

/// Null when it's left to the system.
Source::Pointer storedSource(const QVariantMap &setting, const QVariantMap &defaults) {
    const QString key = setting.value(u"Key"_s).toString();
    // An entry in the given defaults wins even if its value is null; the stored settings are asked
    // only when the key is missing there.
    const QVariant stored = defaults.contains(key) ? defaults.value(key) : Defaults::standard().value(key);
    return objectOf<Source>(KeyedArchive::unarchive(stored.toByteArray(), {u"AudioSessionAudioSource"_s}));
}

QString systemsChoice() {
    return localizedText(u"AudioSource-System"_s);
}
} // namespace

void AudioSourceSelector::editSetting(const QVariantMap &setting, const ObjectPointer &helper) {
    KTUIValueSelectorController::editSetting(setting, helper);
    updateSources();
}

void AudioSourceSelector::viewWillAppear(bool animated) {
    KTUIValueSelectorController::viewWillAppear(animated);
    // The handler holds a bare this, so the observation is kept in a member of the same object.
    m_routeObservation = NotificationCenter::defaultCenter().addObserver(
        kAudioSessionManagerAudioRouteChanged, [this](const Notification &) { updateSources(); });
}

void AudioSourceSelector::updateSources() {
    const auto chosen = storedSource(relatedSetting(), *defaults());
    auto sources = AudioSessionManager::sharedAudioSessionManager()->allAvailableInputs();
    const auto isChosen = [&](const Source::Pointer &source) { return chosen && source->isEqual(*chosen); };
    if (chosen && std::ranges::none_of(sources, isChosen))
        sources << chosen;
    QVariantList values{QVariantMap{{titleKey, systemsChoice()}}};
    // Row 0 is the system's choice and stays selected when no source is chosen.
    qsizetype index = 0;
    for (const auto &source : sources) {
        // The size before appending is the row that this source is about to get: 1 for the first
        // source, as the system's entry is already there.
        if (isChosen(source))
            index = values.size();
        values << QVariantMap{
            {titleKey, source->title()}, {sourceKey, KeyedArchive::archive(variantOf(source))}};
    }
    setValues(values);
    setIndexForSelectedValue(index);
}

QString AudioSourceSelector::descriptionForSetting(
    const QVariantMap &setting, const QVariantMap &defaults) const {
    const auto source =
        AudioSessionManager::sharedAudioSessionManager()->inputForSetting(storedSource(setting, defaults));
    return source ? source->title() : systemsChoice();
}

// Rows are maps of title and source, but only the archived source is to be stored, so it is taken
// out before the base class gets it.
void AudioSourceSelector::valueSelectorControllerDidSelectValue(
    KTUIValueSelectorController *selector, const QVariant &value) {
    // Leaving it to the system removes the setting.
    KTUIValueSelectorController::valueSelectorControllerDidSelectValue(
        selector, value.toMap().value(sourceKey));
}
