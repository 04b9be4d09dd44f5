#pragma once

#include "Platform/Interface/TableViewCell.h"

class KTUIEditableTableViewCell;

/// Hears what the user does to the value of a row.
class KTUIEditableTableViewCellDelegate {
public:
    virtual ~KTUIEditableTableViewCellDelegate() = default;
    /// Refusing leaves the tap to the row, which is then selected.
    virtual bool cellShouldBeginEditing(KTUIEditableTableViewCell *) { return true; }
    virtual void cellDidBeginEditing(KTUIEditableTableViewCell *) {}
    virtual void cellDidEndEditing(KTUIEditableTableViewCell *) {}
    /// Switches and sliders tell every change. While the user types, it comes twice a second at most.
    virtual void cellDidChange(KTUIEditableTableViewCell *) {}
};

/// A row whose value is edited in its place.
class KTUIEditableTableViewCell : public TableViewCell {
public:
    using TableViewCell::TableViewCell;

    std::shared_ptr<KTUIEditableTableViewCellDelegate> delegate() const { return m_delegate.lock(); }
    void setDelegate(std::weak_ptr<KTUIEditableTableViewCellDelegate> delegate) {
        m_delegate = std::move(delegate);
    }

    /// Text is being typed, or a picker is open for the row. The table keeps the cell as long.
    bool isInlineEditing() const { return m_isInlineEditing; }
    virtual void setIsInlineEditing(bool isEditing) {
        m_isInlineEditing = isEditing;
        setKept(isEditing);
    }
    /// Takes over what was entered.
    virtual void stopEditing() {}
    void setEditing(bool isEditing, bool animated) override {
        const bool wasEditing = this->isEditing();
        TableViewCell::setEditing(isEditing, animated);
        if (wasEditing && !isEditing)
            stopEditing();
    }

private:
    std::weak_ptr<KTUIEditableTableViewCellDelegate> m_delegate;
    bool m_isInlineEditing = false;
};
