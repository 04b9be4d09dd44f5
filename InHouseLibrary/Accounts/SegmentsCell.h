#pragma once

#include "InHouseLibrary/Interface/Lists/KTUIEmptyBGTableViewCell.h"
#include "Platform/Interface/SegmentedControl.h"

/// A row that is a segmented control.
class SegmentsCell : public KTUIEmptyBGTableViewCell {
public:
    SegmentsCell(const QString &name, QWidget *parent)
        : KTUIEmptyBGTableViewCell(parent)
        , segments(new SegmentedControl({}, this)) {
        segments->setAccessibleName(name);
        // The control keeps this much around what it shows.
        const int above = (Theme::TouchSize - Height) / 2;
        setOverhang({4, above, 4, above});
        hide();
    }
    static constexpr int Height = Theme::ButtonHeight;
    SegmentedControl *const segments;

    /// The row says the choice, too: it is where the keyboard arrives.
    void setSelectedIndex(int index) {
        segments->setSelectedIndex(index);
        setAccessibleName(segments->accessibleName() + u", "_s + segments->accessibleValue());
    }
    bool activate(const std::optional<QPoint> &place) override {
        if (!place)
            segments->activate();
        return !place;
    }

protected:
    void layoutContent(const QRect &) override { segments->setGeometry(rect()); }
};
