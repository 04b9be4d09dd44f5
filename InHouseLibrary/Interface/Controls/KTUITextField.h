#pragma once

#include "Platform/Interface/TextField.h"

/// The text field of forms.
class KTUITextField : public TextField {
public:
    using TextField::TextField;
};
