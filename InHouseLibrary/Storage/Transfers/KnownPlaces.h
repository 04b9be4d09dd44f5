#pragma once

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"

#include <QSet>

#include <mutex>

/// Servers, or folders of theirs, of which something was learnt since the program's start. From any thread.
class KnownPlaces {
public:
    enum class Kind { Servers, Folders };
    explicit KnownPlaces(Kind kind)
        : m_kind(kind) {}

    bool contains(const Url &url) const {
        const std::lock_guard lock(m_mutex);
        return m_places.contains(keyOf(url));
    }
    void add(const Url &url) {
        const std::lock_guard lock(m_mutex);
        m_places.insert(keyOf(url));
    }

private:
    QString keyOf(const Url &url) const {
        return KT_absoluteStringWithoutCredentials(
            m_kind == Kind::Servers ? KT_URLReplacingPath(url, {}) : url);
    }

    const Kind m_kind;
    mutable std::mutex m_mutex;
    QSet<QString> m_places;
};
