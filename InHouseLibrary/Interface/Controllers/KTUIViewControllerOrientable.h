#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerStateManager.h"
#include "InHouseLibrary/Interface/Controllers/ViewControllerExtensions.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "Platform/Interface/TableViewController.h"

/// The base of most screens: a view controller whose title and bar buttons depend on its state. Entering and
/// leaving the editing mode changes the state. Observable: "state", "bottomKeyboardGuideLength".
template <typename Base>
class KTUIOrientable : public Base {
public:
    using Base::Base;
    using State = KTUIViewControllerStateManager::State;

    unsigned state() const { return m_stateManager.state(); }
    void setState(unsigned state) { m_stateManager.setState(state); }
    /// That of state 0.
    void setTitle(const QString &title) override { m_stateManager.setTitle(title, 0); }
    void setTitle(const QString &title, unsigned state) { m_stateManager.setTitle(title, state); }
    /// For no value, the best of the other states shows.
    void setLeftBarButtonItems(const std::optional<BarButtonItems> &items, unsigned state) {
        m_stateManager.setLeftBarButtonItems(items, state);
    }
    void setRightBarButtonItems(const std::optional<BarButtonItems> &items, unsigned state) {
        m_stateManager.setRightBarButtonItems(items, state);
    }
    KTUIViewControllerStateManager &stateManager() { return m_stateManager; }

    /// Goes back, or ends the presentation.
    void disappear(bool animated = true) { KT_disappear(this, animated); }

    /// The name under which usage reports tell that the screen is looked at. Null for no report.
    virtual QString pageViewName() const { return {}; }

    void setEditing(bool isEditing, bool animated = false) override {
        Base::setEditing(isEditing, animated);
        setState(isEditing ? state() | State::Editing : state() & ~State::Editing);
    }
    void viewWillAppear(bool animated) override {
        Base::viewWillAppear(animated);
        m_stateManager.viewWillAppear();
    }
    void viewDidAppear(bool animated) override {
        Base::viewDidAppear(animated);
        if (const QString name = pageViewName(); !name.isNull())
            KTAKAnalyticsHelper::logPageViewStart({name});
    }
    void viewDidDisappear(Departure departure, bool animated) override {
        Base::viewDidDisappear(departure, animated);
        if (const QString name = pageViewName(); !name.isNull())
            KTAKAnalyticsHelper::logPageViewEnd({name});
    }
    void viewWillDisappear(Departure departure, bool animated) override {
        Base::viewWillDisappear(departure, animated);
        m_stateManager.viewWillDisappear();
    }
    QVariant valueForKey(const QString &key) const override {
        if (key == KTUIViewControllerStateManager::stateKey)
            return state();
        if (key == KTUIViewControllerStateManager::bottomKeyboardGuideLengthKey)
            return m_stateManager.bottomKeyboardGuideLength();
        return Base::valueForKey(key);
    }

private:
    KTUIViewControllerStateManager m_stateManager{*this};
};

using KTUIViewControllerOrientable = KTUIOrientable<ViewController>;

/// Rows are changed on the table itself, which reloads where a change disagrees with its source.
class KTUITableViewOrientable : public KTUIOrientable<TableViewController> {
public:
    using KTUIOrientable::KTUIOrientable;
    /// The last row of the last section where there are fewer; nowhere in an empty section.
    void tableViewSafelyScrollToRow(const IndexPath &path, TableView::Scroll scroll, bool animated = true) {
        const int section = std::min(path.section, tableView()->numberOfSections() - 1);
        const int row = section < 0 ? -1 : std::min(path.row, tableView()->numberOfRows(section) - 1);
        tableView()->scrollToRow({section, row}, scroll, animated);
    }
};
