/*
 * Shows a settings description as a table and holds back what the user changes until the settings
 * are left. The cell manager feeds the table and keeps the changes in a map; commitDefaults()
 * empties that map into the stored defaults and posts one notification with the keys that changed.
 * A screen filled through editSetting() is a pane: it has no Done button and doesn't commit when
 * it's popped. Apart from the screens, static methods write the default values of a description
 * and its panes into the store.
 */
#include "InHouseLibrary/Interface/Settings/KTUISettingsViewController.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/InterfaceText.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/Values.h"
#include "Platform/Settings/Defaults.h"

namespace {

// Both are kept between visits, so the settings screen is built and its description loaded only
// once.
struct Shared {
    std::shared_ptr<KTUISettingsViewController> screen;
    std::shared_ptr<NavigationController> navigation;
};

Shared &shared() {
    // Kept: at the process's end, widgets can't be deleted any more.
    static Shared &shared = *new Shared;
    return shared;
}

// The resolver for defaultSettingsFromDescription(). No screen is needed for it: the helper comes
// from the class registry, by the name in the description that holds the value.
QVariant defaultValueFromHelper(const QVariant &value, const QString &helperClass) {
    return KTUIDescriptionBasedTableViewManager::valueOrSelectorReturnValueForValue(
        value, ClassRegistry::shared().make(helperClass));
}

} // namespace

KTUISettingsViewController::KTUISettingsViewController(TableView::Style style)
    : KTUITableViewOrientable(style)
    , m_cellManager(make<KTUIDescriptionBasedTableViewManager>()) {
    m_cellManager->setLoadUnknownValuesFromUserDefaults(true);
}

// Not part of the constructor, because no shared pointer to this object can be had while it's
// being constructed.
void KTUISettingsViewController::init() {
    m_cellManager->setDelegate(sharedFrom(this));
}

std::shared_ptr<KTUISettingsViewController> KTUISettingsViewController::sharedController() {
    auto &screen = shared().screen;
    if (!screen) {
        screen = make<KTUISettingsViewController>();
        screen->setTitle(localizedText(u"Settings"_s));
        screen->setPathForFileWithSettingsDescription(defaultSettingsFileName());
    }
    // One screen can't stand in two places, so callers must be ready for null and then show
    // nothing new.
    return screen->isViewInWindow() ? nullptr : screen;
}

std::shared_ptr<NavigationController> KTUISettingsViewController::sharedControllerInNavigationController() {
    const auto screen = sharedController();
    if (!screen)
        return nullptr;
    auto &navigation = shared().navigation;
    // The screen may have been shown by itself or in another container since. The kept navigation
    // controller is used again only while it's still the screen's parent.
    if (!navigation || screen->parentViewController() != navigation)
        navigation = make<NavigationController>(screen);
    // The last visit may have ended in a pane.
    navigation->popToRoot(false);
    return navigation;
}

QString KTUISettingsViewController::defaultSettingsFileName() {
    const QString name = KTLibrarySettings::sharedSettings().objectForKey(kKTSettingsFileName).toString();
    return name.isEmpty() ? u"Root"_s : name;
}

void KTUISettingsViewController::setDefaultSettingsForUnsetSettings() {
    setSettingsUsingFileName(defaultSettingsFileName(), false);
}

void KTUISettingsViewController::setDefaultSettingsForAllSettings() {
    setSettingsUsingFileName(defaultSettingsFileName(), true);
}

QStringList KTUISettingsViewController::setSettingsUsingFileName(
    const QString &name, bool replaceExistingSettings, const QStringList &exceptKeys) {
    Defaults &store = Defaults::standard();
    const QVariantMap values =
        defaultSettingsFromDescription(settingsDescriptionFromFile(name), defaultValueFromHelper);
    QStringList changedKeys;
    for (auto pair = values.cbegin(); pair != values.cend(); ++pair) {
        if (exceptKeys.contains(pair.key()))
            continue;
        // Must be read before the removal below, or there would be nothing to compare with.
        const QVariant before = store.value(pair.key());
        // What an organisation has set shows again.
        if (replaceExistingSettings)
            store.remove(pair.key());
        // A key can still be there after the removal, and then the default isn't written over it.
        // With 3 stored and a default of 5, replacing stores 5 and reports the key; without
        // replacing, 3 stays and the key isn't reported. A key that had no value before is
        // reported in both cases.
        if (!store.contains(pair.key()))
            store.set(pair.key(), pair.value());
        if (!before.isValid() || !valuesEqual(before, store.value(pair.key())))
            changedKeys.append(pair.key());
    }
    return changedKeys;
}

void KTUISettingsViewController::setPathForFileWithSettingsDescription(const QString &path) {
    m_descriptionPath = path;
    updateSettingsDescription();
}

void KTUISettingsViewController::updateSettingsDescription() {
    // A screen that was filled by editSetting() alone has no path and keeps the entries it was
    // given.
    if (m_descriptionPath.isEmpty())
        return;
    m_cellManager->setCellsDescriptionAndHelperFromFile(m_descriptionPath);
    if (isViewLoaded())
        tableView()->reloadData();
}

void KTUISettingsViewController::setDefaults(const KTUISettingsValues &defaults) {
    // Null becomes an empty map, since reset() and commitDefaults() use the map without checking.
    m_cellManager->setDefaults(defaults ? defaults : std::make_shared<QVariantMap>());
}

void KTUISettingsViewController::editSetting(const QVariantMap &setting, const ObjectPointer &helper) {
    // Never goes back to false: from here on this screen is a pane.
    m_isPresentedFromOtherSettings = true;
    m_cellManager->setHelper(helper);
    m_cellManager->setCellsDescriptionAndHelperFiltering(setting);
    // Before the view is loaded nothing needs refreshing, as viewDidLoad() sets up the buttons and
    // the table.
    if (isViewLoaded()) {
        updateNavigationItems();
        tableView()->reloadData();
    }
}

void KTUISettingsViewController::reset() {
    // Clears the map itself instead of putting a new one in its place, so whoever shares it sees
    // the changes gone too.
    defaults()->clear();
    if (isViewLoaded())
        tableView()->reloadData();
}

void KTUISettingsViewController::commitDefaults() {
    Defaults &store = Defaults::standard();
    // The changes are taken out before any is stored. Leaving can call this more than once, from
    // saveAction(), viewWillDisappear() and the leave handler; later calls find an empty map and
    // post nothing.
    const QVariantMap values = std::exchange(*defaults(), {});
    QStringList changedKeys;
    for (auto pair = values.cbegin(); pair != values.cend(); ++pair) {
        const bool isRemoved = !pair->isValid() || isNullValue(*pair);
        // A secret that nobody has read yet is replaced unseen: reading it may take long.
        const bool isKnown = store.isKnown(pair.key());
        const QVariant stored = isKnown ? store.value(pair.key()) : QVariant();
        // Skips what makes no difference: 3 changed to 3, or the removal of a value that isn't
        // stored. A change from 3 to 1 is stored and reported, and so is any change to a key whose
        // value isn't known yet.
        if (isKnown && (isRemoved ? !stored.isValid() : stored.isValid() && valuesEqual(*pair, stored)))
            continue;
        store.set(pair.key(), isRemoved ? QVariant() : *pair);
        changedKeys.append(pair.key());
    }
    if (!changedKeys.isEmpty())
        NotificationCenter::defaultCenter().post(kKTSettingsChangedNotification, sharedFrom(this),
            {{KTSettingsChangedNotificationKeyKeySet, changedKeys}});
}

void KTUISettingsViewController::saveAction() {
    // Editing ends before the commit, so that a text still being typed can count among the
    // changes.
    m_cellManager->endEditing(tableView());
    commitDefaults();
    disappear();
}

void KTUISettingsViewController::updateNavigationItems() {
    BarButtonItems items;
    if (!m_isPresentedFromOtherSettings)
        items << make<BarButtonItem>(
            interfaceText("DoneButtonTitle"), [this] { saveAction(); }, BarButtonItem::Style::Done);
    setRightBarButtonItems(items, 0);
}

void KTUISettingsViewController::viewDidLoad() {
    KTUITableViewOrientable::viewDidLoad();
    tableView()->setDataSource(m_cellManager);
    tableView()->setDelegate(m_cellManager);
    tableView()->setAllowsSelectionDuringEditing(true);
    updateNavigationItems();
    // Switches and sliders work while the table is edited.
    tableView()->setEditing(true, false);
}

void KTUISettingsViewController::viewWillAppear(bool animated) {
    tableView()->reloadData();
    KTUITableViewOrientable::viewWillAppear(animated);
    // This runs again on each return from a pane, but one visit needs only one leave handler. The
    // exchange sets the flag and tells whether it was set already; the handler clears it, so the
    // next visit adds its own.
    if (m_isPresentedFromOtherSettings || std::exchange(m_commitsOnLeaving, true))
        return;
    // However the settings are left, and whichever of their screens is on top then.
    addLeaveHandler([this] {
        m_commitsOnLeaving = false;
        commitDefaults();
    });
}

void KTUISettingsViewController::viewWillDisappear(Departure departure, bool animated) {
    KTUITableViewOrientable::viewWillDisappear(departure, animated);
    m_cellManager->endEditing(tableView());
    // The program may end with its window, before anything else runs.
    const bool leavesAllSettings = departure == Departure::Dismissed || departure == Departure::Removed;
    // A popped pane leads back to its parent, which commits later. When all settings go at once,
    // the pane on top commits too, as its parent may get no chance to.
    if (leavesAllSettings || (departure == Departure::Popped && !m_isPresentedFromOtherSettings))
        commitDefaults();
}

void KTUISettingsViewController::descriptionBasedTableViewManagerAsksPushViewController(
    KTUIDescriptionBasedTableViewManager *, const std::shared_ptr<ViewController> &controller,
    bool animated) {
    // A width of 0 means that no size was chosen here, and the new screen keeps its own.
    if (preferredContentSize().width() > 0)
        controller->setPreferredContentSize(preferredContentSize());
    // A key that is held down opens one screen, not several.
    const auto navigation = navigationController();
    if (navigation && navigation->topViewController().get() == this)
        navigation->push(controller, animated);
}
