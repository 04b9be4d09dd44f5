#pragma once

#include "Platform/Interface/Accessibility.h"

#include <QStringList>

#include <utility>

/// Hears what a screen reader would be told to say, as long as it lives.
class Announcements {
public:
    Announcements() {
        Accessibility::setListener([this](const QString &text) { m_texts << text; });
    }
    ~Announcements() { Accessibility::setListener({}); }
    Announcements(const Announcements &) = delete;
    Announcements &operator=(const Announcements &) = delete;

    /// All since the last call.
    QStringList take() { return std::exchange(m_texts, {}); }

private:
    QStringList m_texts;
};
