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

protected:
    void layoutContent(const QRect &) override { segments->setGeometry(rect()); }
};
