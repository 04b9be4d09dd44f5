#pragma once

#include "Platform/Interface/TableViewCell.h"

/// A row without a ground of its own, for buttons and segmented controls between the cards of a form. It
/// can't be selected: its table's delegate refuses.
class KTUIEmptyBGTableViewCell : public TableViewCell {
public:
    enum class LayoutType {
        None,    ///< The owner places what is inside.
        Columns, ///< In equal columns; each widget keeps its height and how far down it stands.
    };

    explicit KTUIEmptyBGTableViewCell(QWidget *parent = nullptr)
        : TableViewCell(parent) {
        setGroundHidden(true);
    }
    LayoutType layoutType() const { return m_layoutType; }
    void setLayoutType(LayoutType type);

protected:
    void layoutContent(const QRect &content) override;

private:
    LayoutType m_layoutType = LayoutType::None;
};
