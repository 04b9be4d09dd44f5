/*
 * Keeps a spacer and an optional button in one trailing widget, which the search field takes as
 * its right view. Each setter that changes what may be seen ends in layOutButton, which decides
 * anew from the current state.
 */
#include "InHouseLibrary/Interface/Controls/KTUIAdvancedSearchBar.h"

#include "Platform/Interface/Button.h"

#include <QHBoxLayout>

KTUIAdvancedSearchBar::KTUIAdvancedSearchBar(QWidget *parent)
    : SearchBar(parent)
    , m_trailing(new QWidget) {
    m_trailing->setCursor(Qt::ArrowCursor);
    (new QHBoxLayout(m_trailing))->setContentsMargins(5, 0, 0, 0);
    layOutButton();
}

void KTUIAdvancedSearchBar::setRightButton(Button *button) {
    if (button == m_rightButton)
        return;
    // Deleting the old button also takes it out of the layout, so the new one doesn't end up
    // beside it.
    delete m_rightButton;
    m_rightButton = button;
    if (button)
        m_trailing->layout()->addWidget(button);
    layOutButton();
}

void KTUIAdvancedSearchBar::setShowsRightButton(bool shows) {
    m_showsRightButton = shows;
    layOutButton();
}

void KTUIAdvancedSearchBar::setShowsScopes(bool shows) {
    SearchBar::setShowsScopes(shows);
    // This comes after the base has taken the value, since layOutButton asks showsScopes().
    layOutButton();
}

int KTUIAdvancedSearchBar::spacerWidth() const {
    return m_trailing->layout()->contentsMargins().left();
}

void KTUIAdvancedSearchBar::setSpacerWidth(int width) {
    m_trailing->layout()->setContentsMargins(width, 0, 0, 0);
    layOutButton();
}

void KTUIAdvancedSearchBar::layOutButton() {
    // All three must hold, so a button that is set stays hidden until setShowsRightButton(true).
    const bool isShown = m_rightButton && m_showsRightButton && !showsScopes();
    searchTextField()->setRightView(
        m_trailing, isShown ? TextField::ViewMode::Always : TextField::ViewMode::Never);
}
