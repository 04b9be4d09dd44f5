#pragma once

#include <QtGlobal>

#include <algorithm>

/// Tells what was changed from what was saved, so that a change during a save stays marked.
class UnsavedChanges {
public:
    void mark() { ++m_changed; }
    bool areThere() const { return m_changed != m_saved; }
    /// To be noted when the values to be saved are taken, and given to wereSaved() when they are.
    quint64 current() const { return m_changed; }
    quint64 saved() const { return m_saved; }
    void wereSaved(quint64 changes) { m_saved = std::max(m_saved, changes); }

private:
    quint64 m_changed = 0, m_saved = 0;
};
