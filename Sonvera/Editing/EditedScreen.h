#pragma once

/// A screen whose user is asked what becomes of the changes, when Escape or a press beside it leaves it.
class EditedScreen {
public:
    virtual ~EditedScreen() = default;
    virtual bool hasChanges() const = 0;
    // Either ends the editing.
    virtual void keepChanges() = 0;
    virtual void discardChanges() = 0;
};
