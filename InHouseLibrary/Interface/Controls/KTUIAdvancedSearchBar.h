#pragma once

#include "Platform/Interface/SearchBar.h"

class Button;

/// A search bar with room for a button in its field. While scopes are shown, the button isn't.
class KTUIAdvancedSearchBar : public SearchBar {
public:
    explicit KTUIAdvancedSearchBar(QWidget *parent = nullptr);

    Button *rightButton() const { return m_rightButton; }
    /// The bar owns it and deletes the previous one.
    void setRightButton(Button *button);
    bool showsRightButton() const { return m_showsRightButton; }
    void setShowsRightButton(bool shows);
    void setShowsScopes(bool shows) override;
    /// Between the text and the button.
    int spacerWidth() const;
    void setSpacerWidth(int width);

private:
    void layOutButton();

    // What the field shows at its end: the spacer and the button.
    QWidget *m_trailing;
    Button *m_rightButton = nullptr;
    bool m_showsRightButton = false;
};
