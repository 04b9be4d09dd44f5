#pragma once

#include "InHouseLibrary/Interface/Settings/KTUISettingsViewController.h"
#include "InHouseLibrary/Services/KTUILockViewController.h"

/// The settings of a code: on, off, another one, how long it holds, and whether a finger may stand for it.
/// Who doesn't know the code sees nothing of them. Changes hold at once, not only when the settings are left.
class KTUILockSettingsViewController : public KTUISettingsViewController,
                                       public KTUILockViewControllerDelegate {
public:
    using KTUISettingsViewController::KTUISettingsViewController;

    void editSetting(const QVariantMap &setting, const ObjectPointer &helper) override;
    QString descriptionForSetting(const QVariantMap &setting, const QVariantMap &defaults) const override;

    void viewWillAppear(bool animated) override;
    void viewWillDisappear(Departure departure, bool animated) override;
    void lockViewControlerDidSucceed(KTUILockViewController *, InputType, const QString &code) override;

protected:
    QWidget *loadView() override;

private:
    enum class Reason { None, Removal, Change, Entry };
    class Pane;

    void setSettingDescription();
    void showLockViewControllerIfNeeded();
    void hideLockViewController();
    void removeLockAction();
    void changePasswordAction();
    std::shared_ptr<KTUILockViewController> newLock(Reason reason);
    void push(const std::shared_ptr<KTUILockViewController> &lock);
    void storeRecords();
    /// In the working values, else as stored.
    QVariant currentValue(const QString &key) const;
    QString currentCode() const { return currentValue(m_baseKey).toString(); }
    QString simpleKey() const { return m_baseKey + KTUILockSimplePartialKey; }
    /// The switch, which counts with the next code.
    QString nextSimpleKey() const { return simpleKey() + u"-t"_s; }

    QString m_baseKey;
    QVariantMap m_setting;
    Reason m_reason = Reason::None;
    std::shared_ptr<KTUILockViewController> m_lock;
    QPointer<Pane> m_pane;
    bool m_usesSimpleCode = true, m_isValidated = false, m_isValidityHidden = false;
};

/// Makes the screen known to settings descriptions.
void registerLockSettings();
