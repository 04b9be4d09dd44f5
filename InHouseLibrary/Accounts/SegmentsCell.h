#pragma once

#include "InHouseLibrary/Interface/Lists/KTUIEmptyBGTableViewCell.h"
#include "Platform/Interface/SegmentedControl.h"

/// A row that is a segmented control, as high as that is.
class SegmentsCell : public KTUIEmptyBGTableViewCell {
public:
    SegmentsCell(const QString &name, QWidget *parent)
        : KTUIEmptyBGTableViewCell(parent)
        , segments(new SegmentedControl({}, this)) {
        segments->setAccessibleName(name);
        hide();
    }
    SegmentedControl *const segments;

protected:
    void layoutContent(const QRect &) override { segments->setGeometry(rect()); }
};
