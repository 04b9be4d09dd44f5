#pragma once

#include "Platform/Files/FileCoordinator.h"
#include "Platform/Kernel/Object.h"

#include <vector>

/// What keeps a file coordination open for as long as its URL is in use.
///
/// The functions below answer an ordinary Url that carries one of these: the coordination ends when it is
/// relinquished, or when the last copy of the Url goes, on whatever thread.
class KTNSURL : public Object {
public:
    enum CoordinationType { None, Reading, Writing, ReadingWriting };
    using Block = std::function<void()>;
    /// Gets the error of a coordination that failed, or an empty one once it has ended.
    using ErrorBlock = std::function<void(const Error &)>;
    using EndedBlock = std::function<void(const Url &)>;

    /// Waits for its turn; better not on the main thread. Null when it was refused. A URL that is coordinated
    /// already answers itself, but one that only reads is relinquished when writing is asked for.
    static Url coordinateURLForURL(const Url &url, CoordinationType type,
        const std::shared_ptr<FilePresenter> &filePresenter = nullptr, const Block &preCoordinationBlock = {},
        const ErrorBlock &postCoordinationBlock = {});
    static Url coordinateReadingURLForURL(const Url &url,
        const std::shared_ptr<FilePresenter> &forFilePresenter = nullptr,
        const Block &preCoordinationBlock = {}, const ErrorBlock &postCoordinationBlock = {}) {
        return coordinateURLForURL(
            url, Reading, forFilePresenter, preCoordinationBlock, postCoordinationBlock);
    }
    static Url coordinateWritingURLForURL(const Url &url,
        const std::shared_ptr<FilePresenter> &forFilePresenter = nullptr,
        const Block &preCoordinationBlock = {}, const ErrorBlock &postCoordinationBlock = {}) {
        return coordinateURLForURL(
            url, Writing, forFilePresenter, preCoordinationBlock, postCoordinationBlock);
    }
    static Url coordinateReadingWritingURLForURL(const Url &url,
        const std::shared_ptr<FilePresenter> &forFilePresenter = nullptr,
        const Block &preCoordinationBlock = {}, const ErrorBlock &postCoordinationBlock = {}) {
        return coordinateURLForURL(
            url, ReadingWriting, forFilePresenter, preCoordinationBlock, postCoordinationBlock);
    }
    /// The coordinated URLs in use.
    static QList<Url> allURLs();
    static void relinquishAllCoordinatedURLs();
    /// What `url` carries; null for a plain one.
    static std::shared_ptr<KTNSURL> of(const Url &url);

    /// None once relinquished.
    CoordinationType coordinationType() const;
    /// The block is called once, when the coordination has ended; at once if it has. Answers what removes it.
    quint64 addCoordinationEndedBlock(const EndedBlock &block);
    void removeCoordinationEndedBlock(quint64 block);
    void relinquish();

    ~KTNSURL() override;

private:
    /// The plain URL with this attached.
    Url coordinatedURL();

    Url m_url;
    CoordinationType m_type = None;
    std::shared_ptr<const FileAccess> m_access;
    ErrorBlock m_postCoordinationBlock;
    std::vector<std::pair<quint64, EndedBlock>> m_endedBlocks;
    quint64 m_lastBlock = 0;
};

/// Ends the coordination of a coordinated URL; does nothing to a plain one.
void KT_relinquishCoordinatedURL(const Url &url);
