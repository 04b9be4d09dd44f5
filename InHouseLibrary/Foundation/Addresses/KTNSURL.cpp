/*
 * Keeps a file access open for as long as a Url refers to it, by attaching a shared holder to the
 * Url as an attribute. Coordinating strips an old holder, asks the coordinator for access, fills
 * in a new holder and lists it in a process-wide registry of weak references, through which the
 * holders still in use are found. Relinquishing, by a call or by the destructor, is how an access
 * ends. The holder's type and its list of ended blocks change under its lock, while callbacks run
 * outside it.
 */
#include "InHouseLibrary/Foundation/Addresses/KTNSURL.h"

#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/SystemLog.h"

#include <algorithm>

namespace {
const QString attributeKey = u"KTNSURL"_s;

struct Registry {
    std::mutex mutex;
    std::vector<std::weak_ptr<KTNSURL>> urls;
};

Registry &registry() {
    static Registry &registry = *new Registry; // URLs may outlast static objects.
    return registry;
}

// Strong references are gathered under the lock and used after it. A block that runs during a
// relinquish may therefore coordinate another URL, which takes this mutex again.
std::vector<std::shared_ptr<KTNSURL>> living() {
    std::vector<std::shared_ptr<KTNSURL>> result;
    const std::lock_guard lock(registry().mutex);
    for (const auto &weak : registry().urls) {
        if (auto url = weak.lock())
            result.push_back(std::move(url));
    }
    return result;
}
} // namespace

Url KTNSURL::coordinateURLForURL(const Url &url, CoordinationType type,
    const std::shared_ptr<FilePresenter> &filePresenter, const Block &preCoordinationBlock,
    const ErrorBlock &postCoordinationBlock) {
    if (MainLoop::shared().isMainThread())
        systemLog("Coordinating from main thread is not recommended");
    if (!url)
        return {};
    // A relinquished holder has type None and leads on to a new access. A held Writing satisfies a
    // request for Reading; a held Reading gives way to Writing or ReadingWriting.
    if (const auto current = of(url)) {
        const CoordinationType held = current->coordinationType();
        // Who writes is alone with the file and may read it, too.
        if (held == type || held == Writing || held == ReadingWriting)
            return url;
        if (held == Reading) {
            systemLog("KTLibrary: KTNSURL stopped read coordination on url %@ because a write coordination "
                      "was asked",
                url.toString());
            current->relinquish();
        }
    }

    Url plain = url;
    QVariantMap attributes = url.attributes();
    attributes.remove(attributeKey);
    plain.setAttributes(attributes);
    if (preCoordinationBlock)
        preCoordinationBlock();
    FileCoordinator coordinator(filePresenter);
    Error error;
    const auto access = type == Reading ? coordinator.beginReading(plain, 0, &error)
                                        : coordinator.beginWriting(plain, 0, &error);
    if (!access) {
        systemLog("KTLibrary: Error coordinating URL: %@", error.localizedDescription());
        if (postCoordinationBlock)
            postCoordinationBlock(error);
        return {};
    }
    const auto result = make<KTNSURL>();
    result->m_url = access->url();
    result->m_type = type;
    result->m_access = access;
    result->m_postCoordinationBlock = postCoordinationBlock;
    {
        const std::lock_guard lock(registry().mutex);
        std::erase_if(registry().urls, [](const std::weak_ptr<KTNSURL> &weak) { return weak.expired(); });
        registry().urls.push_back(result);
    }
    return result->coordinatedURL();
}

QList<Url> KTNSURL::allURLs() {
    QList<Url> result;
    for (const auto &url : living()) {
        if (url->coordinationType() != None)
            result.append(url->coordinatedURL());
    }
    return result;
}

void KTNSURL::relinquishAllCoordinatedURLs() {
    for (const auto &url : living())
        url->relinquish();
}

std::shared_ptr<KTNSURL> KTNSURL::of(const Url &url) {
    return objectOf<KTNSURL>(url.attribute(attributeKey));
}

Url KTNSURL::coordinatedURL() {
    // The attribute goes on a copy. On m_url itself it would make the holder own itself, and the
    // destructor would never run.
    Url result = m_url;
    result.setAttribute(attributeKey, variantOf(shared_from_this()));
    return result;
}

KTNSURL::CoordinationType KTNSURL::coordinationType() const {
    const std::lock_guard lock(monitor());
    return m_type;
}

quint64 KTNSURL::addCoordinationEndedBlock(const EndedBlock &block) {
    {
        const std::lock_guard lock(monitor());
        if (m_type != None) {
            m_endedBlocks.emplace_back(++m_lastBlock, block);
            return m_lastBlock;
        }
    }
    // Numbers start at 1, so 0 tells that the block has run already and there is nothing to
    // remove.
    block(m_url);
    return 0;
}

void KTNSURL::removeCoordinationEndedBlock(quint64 block) {
    const std::lock_guard lock(monitor());
    std::erase_if(m_endedBlocks, [&](const auto &entry) { return entry.first == block; });
}

// Setting None under the lock lets one caller past, so the blocks run once even when threads
// compete. Blocks taken here can no longer be removed.
void KTNSURL::relinquish() {
    std::shared_ptr<const FileAccess> access;
    std::vector<std::pair<quint64, EndedBlock>> blocks;
    {
        const std::lock_guard lock(monitor());
        if (m_type == None)
            return;
        m_type = None;
        access.swap(m_access);
        blocks.swap(m_endedBlocks);
    }
    access = nullptr;
    if (m_postCoordinationBlock)
        m_postCoordinationBlock({});
    for (const auto &[number, block] : blocks)
        block(m_url);
}

KTNSURL::~KTNSURL() {
    // No shared pointer can be made from an object in destruction, so relinquish has to pass the
    // plain m_url and not coordinatedURL().
    relinquish();
}

void KT_relinquishCoordinatedURL(const Url &url) {
    if (const auto coordinated = KTNSURL::of(url))
        coordinated->relinquish();
}
