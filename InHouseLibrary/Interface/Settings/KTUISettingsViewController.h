#pragma once

#include "InHouseLibrary/Interface/Settings/KTUIDescriptionBasedTableViewManager.h"
#include "InHouseLibrary/Interface/Settings/SettingsDescription.h"

class NavigationController;

/// In the library's settings, the name of the root description; "Root" without it.
inline const QString kKTSettingsFileName = u"SettingsFileName"_s;

/// The application's settings, or one pane of them. Nothing is stored before the user leaves them or presses
/// Done; then it is what he changed, and one notification tells which keys that were.
class KTUISettingsViewController : public KTUITableViewOrientable,
                                   public KTUISettingsCustomViewController,
                                   public KTUIDescriptionBasedTableViewManagerDelegate {
public:
    explicit KTUISettingsViewController(TableView::Style style = TableView::Style::Grouped);
    void init();

    /// The application's one settings screen. Null while it's on screen.
    static std::shared_ptr<KTUISettingsViewController> sharedController();
    static std::shared_ptr<NavigationController> sharedControllerInNavigationController();
    static QString defaultSettingsFileName();

    // Store the default values of a description and all its panes.
    static void setDefaultSettingsForUnsetSettings();
    static void setDefaultSettingsForAllSettings();
    /// Leaves out the keys that are named. Answers the keys whose values are others now.
    static QStringList setSettingsUsingFileName(
        const QString &name, bool replaceExistingSettings, const QStringList &exceptKeys = {});

    /// The description's name or path. Setting it loads the description.
    const QString &pathForFileWithSettingsDescription() const { return m_descriptionPath; }
    void setPathForFileWithSettingsDescription(const QString &path);
    /// Asks all conditions again.
    void updateSettingsDescription();
    const std::shared_ptr<KTUIDescriptionBasedTableViewManager> &cellManager() const { return m_cellManager; }

    /// Forgets what was changed and isn't stored.
    void reset();
    void commitDefaults();
    /// What Done does.
    void saveAction();

    const KTUISettingsValues &defaults() const override { return m_cellManager->defaults(); }
    void setDefaults(const KTUISettingsValues &defaults) override;
    /// Shows the entry's pane; its parent stores what is changed here.
    void editSetting(const QVariantMap &setting, const ObjectPointer &helper) override;

    QString pageViewName() const override { return u"Settings"_s; }
    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void viewWillDisappear(Departure departure, bool animated) override;
    void descriptionBasedTableViewManagerAsksPushViewController(KTUIDescriptionBasedTableViewManager *,
        const std::shared_ptr<ViewController> &controller, bool animated) override;

private:
    void updateNavigationItems();

    std::shared_ptr<KTUIDescriptionBasedTableViewManager> m_cellManager;
    QString m_descriptionPath;
    bool m_isPresentedFromOtherSettings = false, m_commitsOnLeaving = false;
};
