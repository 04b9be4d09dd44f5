#pragma once

#include "Platform/Kernel/Date.h"

#include <optional>

/// What a cell that shows a date implements, so that a picker below it can change it.
class KTUIDateCell {
public:
    virtual ~KTUIDateCell() = default;
    /// None while the cell shows something else.
    virtual std::optional<Date> date() const = 0;
    virtual void setDate(Date date) = 0;
    /// The picker stands open below it, or goes.
    virtual void setIsInlineEditing(bool isEditing) = 0;
};
