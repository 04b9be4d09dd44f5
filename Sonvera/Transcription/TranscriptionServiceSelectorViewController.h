#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUISettingsCustomViewController.h"
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorCoordinator.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Transcription/SVSpeechRecognizer.h"

/// Chooses a language, and one of its services: what each would fetch, and which are here already. Its values
/// are services, which it gets by itself.
///
/// Opened from the settings, it puts the choice among them, and offers to fetch what it lacks. Else its right
/// button starts a transcription.
class TranscriptionServiceSelectorViewController : public KTUIValueSelectorViewController,
                                                   public KTUISettingsCustomViewController {
public:
    void init();

    /// Shows the language of that service, and chooses it.
    void setServiceIdentifier(const QString &identifier);
    /// Null while nothing is chosen.
    SVSpeechRecognizerService::Pointer selectedService() const;

    const KTUISettingsValues &defaults() const override { return m_defaults; }
    void setDefaults(const KTUISettingsValues &defaults) override { m_defaults = defaults; }
    void editSetting(const QVariantMap &setting, const ObjectPointer &helper) override;
    QString descriptionForSetting(const QVariantMap &setting, const QVariantMap &defaults) const override;

    void viewWillAppear(bool animated) override;
    int numberOfRows(TableView *table, int section) override;
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    QVariant elementForRow(TableView *table, const IndexPath &path) override;
    QString titleForHeader(TableView *table, int section) override;
    QString titleForFooter(TableView *table, int section) override;
    bool shouldHighlightRow(TableView *table, const IndexPath &path) override;
    void didSelectRow(TableView *table, const IndexPath &path) override;

protected:
    QString emptyDescription() const override;

private:
    /// Chooses the service of the same title as `title`, else the default one's, else the first.
    void showLanguage(const QString &language, const QString &title);
    void chooseLanguage();
    void serviceWasChosen();
    void stopFetching(const SVSpeechRecognizerService::Pointer &service);
    /// Shows how far they are, until all have ended.
    void followFetching();

    QString m_language;
    KTUISettingsValues m_defaults;
    QString m_settingKey;
    std::shared_ptr<BarButtonItem> m_startItem;
    std::shared_ptr<KTUIControllerCoordinator> m_languageCoordinator;
    Timer m_fetchingTimer;
};
