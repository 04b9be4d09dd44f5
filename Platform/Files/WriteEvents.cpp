#include "Platform/Files/WriteEvents.h"

#include "Platform/Files/FileTree.h"
#include "Platform/Kernel/Thread.h"

#include <map>
#include <set>
#include <thread>

#include <sys/inotify.h>
#include <unistd.h>

namespace {
using Block = std::shared_ptr<const std::function<void()>>;

/// One thread for all watched files.
class WriteEvents {
public:
    static WriteEvents &shared() {
        static WriteEvents &events = *new WriteEvents; // Its thread lasts as long as the program.
        return events;
    }

    /// -1 when the file can't be watched.
    int add(const QString &path, const Block &block) {
        const std::lock_guard lock(m_mutex);
        const int watch = ::inotify_add_watch(m_events, systemPath(path).constData(), IN_MODIFY);
        if (watch >= 0)
            m_blocks.emplace(watch, block);
        return watch;
    }

    void remove(int watch, const Block &block) {
        const std::lock_guard lock(m_mutex);
        const auto [first, last] = m_blocks.equal_range(watch);
        for (auto entry = first; entry != last; ++entry) {
            if (entry->second != block)
                continue;
            m_blocks.erase(entry);
            if (!m_blocks.contains(watch))
                ::inotify_rm_watch(m_events, watch);
            return;
        }
    }

private:
    WriteEvents() {
        if (m_events >= 0)
            newThread([this] { run(); }).detach();
    }

    void run() {
        alignas(inotify_event) char buffer[4096];
        for (;;) {
            const ssize_t size = ::read(m_events, buffer, sizeof buffer);
            if (size < 0 && errno != EINTR)
                return;
            std::set<int> written;
            for (ssize_t at = 0; at < size;) {
                const auto event = reinterpret_cast<const inotify_event *>(buffer + at);
                written.insert(event->wd);
                at += static_cast<ssize_t>(sizeof(inotify_event)) + event->len;
            }
            std::vector<Block> blocks;
            {
                const std::lock_guard lock(m_mutex);
                for (const int watch : written) {
                    const auto [first, last] = m_blocks.equal_range(watch);
                    for (auto entry = first; entry != last; ++entry)
                        blocks.push_back(entry->second);
                }
            }
            for (const Block &block : blocks)
                (*block)();
        }
    }

    const int m_events = ::inotify_init1(IN_CLOEXEC);
    std::mutex m_mutex;
    std::multimap<int, Block> m_blocks;
};
} // namespace

std::optional<Observation> observeWrites(const QString &path, std::function<void()> block) {
    const auto shared = std::make_shared<const std::function<void()>>(std::move(block));
    const int watch = WriteEvents::shared().add(path, shared);
    if (watch < 0)
        return std::nullopt;
    return Observation([watch, shared] { WriteEvents::shared().remove(watch, shared); });
}
