#pragma once

#include "Platform/Kernel/Error.h"

#include <functional>

/// What a screen implements that edits one value of a KTUIValueSelectorController. Each is made for one
/// value, and ends when it has called its completion.
class KTUIValueEditorController {
public:
    using Completion = std::function<void(const QVariant &value, const QString &title, const Error &error)>;

    virtual ~KTUIValueEditorController() = default;
    /// What the selector hands to all its editors.
    virtual void setContext(const QVariant &context) = 0;
    /// Not called for a new value.
    virtual void setValue(const QVariant &value, const QString &title) = 0;
    /// To be called once; an invalid value or an error changes nothing.
    virtual void setValueEditorCompletion(Completion completion) = 0;
};
