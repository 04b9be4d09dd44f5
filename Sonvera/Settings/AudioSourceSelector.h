#pragma once

#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorController.h"

/// Chooses the microphone among those that are plugged in, or leaves it to the system. A chosen one that is
/// unplugged stays in the list.
class AudioSourceSelector : public KTUIValueSelectorController {
public:
    using KTUIValueSelectorController::KTUIValueSelectorController;

    void editSetting(const QVariantMap &setting, const ObjectPointer &helper) override;
    QString descriptionForSetting(const QVariantMap &setting, const QVariantMap &defaults) const override;
    void valueSelectorControllerDidSelectValue(
        KTUIValueSelectorController *selector, const QVariant &value) override;
    void viewWillAppear(bool animated) override;

private:
    void updateSources();

    Observation m_routeObservation;
};
