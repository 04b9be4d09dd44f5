#pragma once

#include "Platform/Interface/TableViewCell.h"
#include "Platform/Interface/TextField.h"

/// A row that is a text field.
class TextFieldCell : public TableViewCell {
public:
    explicit TextFieldCell(TextField *field)
        : m_field(field) {
        field->setParent(this);
    }
    TextField *field() const { return m_field; }

protected:
    void layoutContent(const QRect &content) override { m_field->setGeometry(content); }

private:
    TextField *const m_field;
};
