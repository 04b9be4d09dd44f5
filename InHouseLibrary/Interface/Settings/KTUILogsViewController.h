#pragma once

#include "InHouseLibrary/Interface/Settings/KTUISettingsViewController.h"

inline const QString KTUILogsViewControllerKeyLogIdentifiers = u"Identifiers"_s;
inline const QString KTUILogsViewControllerKeyLogTitles = u"Titles"_s;
/// Followed by a logger's identifier, the key of whether it writes its file.
inline const QString KTUILogsViewControllerUserDefaultsKeyLogBaseKey = u"KTLog"_s;
/// 1 for none, 3 for errors, the largest number for all.
inline const QString KTUILogsViewControllerUserDefaultsKeyLoggingLevel = u"KTLoggingLevel"_s;

/// Lets the user choose which loggers write, and read, delete and mail their files. Which loggers there are
/// stands in the root description's entry for this screen.
class KTUILogsViewController : public KTUISettingsViewController {
public:
    using KTUISettingsViewController::KTUISettingsViewController;

    /// Puts the stored choices into effect, on a queue: at launch, and whenever the settings have changed.
    static void updateLoggingForDefaultSettingsIdentifiers();
    /// The keys of the stored choices.
    static QStringList settingsKeys();
    static void updateLoggingForIdentifiers(const QStringList &identifiers);
    static QStringList identifiersFromSettingsDescription(const QVariantList &entries);
    /// Without titles, the identifiers are shown.
    static QVariantList settingsDescriptionForTitles(
        const QStringList &titles, const QStringList &identifiers);

    const QStringList &titles() const { return m_titles; }
    const QStringList &identifiers() const { return m_identifiers; }
    void editSetting(const QVariantMap &setting, const ObjectPointer &helper) override;

private:
    QStringList m_titles, m_identifiers;
};

/// Makes the screens of logs known to settings descriptions.
void registerLogScreens();
