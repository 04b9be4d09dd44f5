#pragma once

#include "Sonvera/ServiceClients/Box/BoxSDK.h"
#include "Sonvera/ServiceClients/ServicePauses.h"

/// Makes an account's calls and waits for them: again with a new login, after the pauses that the service
/// asks for, and until a file is ready. May be used from any thread.
class BoxCalls {
public:
    using Progress = CloudClient::Progress;
    using Operation = BoxAPIResourceManager::Operation;
    template <typename Result>
    using Success = BoxAPIResourceManager::Success<Result>;

    BoxCalls(const CloudAccess &access, const BoxAddresses &addresses)
        : m_sdk(access, addresses) {}

    const BoxFilesResourceManager &files() const { return *m_sdk.filesManager; }
    const BoxFoldersResourceManager &folders() const { return *m_sdk.foldersManager; }

    /// Nothing, with an error of CloudClientErrorDomain where the service refuses it, when the call fails.
    template <typename Result>
    std::optional<Result> ask(
        const std::function<Operation(const Success<Result> &success, const BoxFailureBlock &failure)> &call,
        Error *error, const Progress &progress) {
        std::optional<Result> result;
        const auto start = [&](const Blocks &blocks) { return call(keep(&result, blocks), blocks.failure); };
        return run(start, error, progress) ? result : std::nullopt;
    }
    /// The same with a transfer that isn't enqueued yet. The progress shows its bytes after those given.
    template <typename Result>
    std::optional<Result> transfer(
        const std::function<Operation(const Success<Result> &success)> &makeOperation, qint64 bytesBefore,
        Error *error, const Progress &progress) {
        std::optional<Result> result;
        const auto start = [&](const Blocks &blocks) {
            const Operation operation = makeOperation(keep(&result, blocks));
            startTransfer(operation, blocks, bytesBefore, progress);
            return operation;
        };
        return run(start, error, progress) ? result : std::nullopt;
    }

private:
    /// What ends a call, and what it is made again with.
    struct Blocks {
        std::function<void()> success;
        BoxFailureBlock failure;
        /// Null the first time.
        QString rejectedToken;
    };
    template <typename Result>
    static Success<Result> keep(std::optional<Result> *result, const Blocks &blocks) {
        return [result, success = blocks.success](const Result &answer) {
            *result = answer;
            success();
        };
    }
    bool run(
        const std::function<Operation(const Blocks &blocks)> &start, Error *error, const Progress &progress);
    void startTransfer(
        const Operation &operation, const Blocks &blocks, qint64 bytesBefore, const Progress &progress) const;
    /// What the caller is told of a failure.
    Error errorOf(const HttpResponse &response, const Error &error) const;

    const BoxSDK m_sdk;
    ServicePauses m_pauses;
};
