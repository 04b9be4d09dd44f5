#pragma once

#include "Platform/Files/FileCoordinator.h"
#include "SonveraShared/Model/Files/MemoFileLock.h"

/// The right to a memo's file, as Recording's coordinate…URLError() give it: to read it beside others, or to
/// write it alone. It lasts exactly as long as this object, which can be moved and not copied. An address
/// that url() has answered is only that, and holds nothing.
///
/// Any thread may hold it, use it and let it go; `access = {}` ends it early. While it's held for reading,
/// saves of the memo go on, and only others who would write the file wait. While it's held for writing,
/// everybody waits, saves included: who holds it and saves the memo synchronously waits for itself. One that
/// is left over when the program ends holds up the last saves for ten seconds, and no longer.
///
/// Jobs for queues need copies of what they capture: give them a std::shared_ptr of it.
class MemoFileAccess {
public:
    /// To nothing.
    MemoFileAccess() = default;
    MemoFileAccess(MemoFileAccess &&) = default;
    MemoFileAccess &operator=(MemoFileAccess &&other) noexcept {
        // The file is free only once its coordination has ended.
        m_access = std::move(other.m_access);
        m_hold = std::move(other.m_hold);
        m_uncoordinated = std::move(other.m_uncoordinated);
        return *this;
    }

    explicit operator bool() const { return m_access || m_uncoordinated; }
    /// Where the file is now, also after a rename. Null without access.
    Url url() const { return m_access ? m_access->url() : m_uncoordinated; }

private:
    friend class Recording;

    MemoFileLock::Hold m_hold;
    std::shared_ptr<const FileAccess> m_access;
    Url m_uncoordinated;
};
