#pragma once

#include "Platform/Interface/Button.h"

/// A button that is normal, selected or selected twice, with a title and an icon for each.
class KTUIThreeStateButton : public Button {
public:
    static constexpr unsigned SelectedTwice = Application;

    using Button::Button;
    bool isSelectedTwice() const { return m_isSelectedTwice; }
    void setSelectedTwice(bool isSelectedTwice) {
        if (isSelectedTwice)
            setSelected(false);
        m_isSelectedTwice = isSelectedTwice;
        stateChanged();
    }
    unsigned state() const override { return Button::state() | (m_isSelectedTwice ? SelectedTwice : 0); }

protected:
    void stateChanged() override {
        if (isSelected())
            m_isSelectedTwice = false;
        updateGeometry();
        Button::stateChanged();
    }

private:
    bool m_isSelectedTwice = false;
};
