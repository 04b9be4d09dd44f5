// Labels: threads
#include "Sonvera/ServiceClients/Box/BoxSDK.h"

#include "Platform/Kernel/DispatchQueue.h"
#include "Tests/Support/ScriptedServer.h"

#include <gtest/gtest.h>

#include "Tests/Support/QtPrinters.h"

namespace {
/// Counts how a call ends.
struct Outcome {
    // Atomic because the blocks may run on other threads. The error is a plain member: it is
    // written before the signal and may be read only after waiting for it.
    std::atomic<int> successes = 0, failures = 0;
    Error error;
    Semaphore ended;

    // The block keeps a bare pointer to this outcome, which must therefore outlive the call.
    auto success() {
        return [this](const BoxItem &) {
            ++successes;
            ended.signal();
        };
    }
    BoxFailureBlock failure() {
        return [this](const HttpResponse &, const Error &reason) {
            error = reason;
            ++failures;
            ended.signal();
        };
    }
};

const QByteArray answer = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\n{}";

/// Answers each call only when it is told to.
class BoxOperationsTest : public testing::Test {
protected:
    // Replaces the operation of the call before, so a test that wants to cancel an earlier one has
    // to keep its own copy.
    void askFor(Outcome &outcome) {
        operation = sdk.foldersManager->infoWithID("0", {}, outcome.success(), outcome.failure());
    }

    // Declared before the server, whose handler uses both, so that they are destroyed after it.
    Semaphore hasCome, mayAnswer;
    ScriptedServer server{[this](ServerConnection &client) {
        while (!client.readHead().isEmpty()) {
            hasCome.signal();
            mayAnswer.wait();
            client.write(answer);
        }
    }};
    BoxSDK sdk{{.login = {"t", "r", std::nullopt}}, {server.address, server.address}};
    BoxAPIResourceManager::Operation operation;
};

TEST_F(BoxOperationsTest, EndsACancelledCallOnceWhereverItIs) {
    Outcome first, waiting, next;
    askFor(first);
    const auto sent = operation;
    // Makes sure that the first request is at the server, and so is cancelled while it waits for
    // an answer.
    hasCome.wait();
    askFor(waiting);
    operation->cancel();
    // The one before hasn't ended.
    waiting.ended.wait();
    EXPECT_TRUE(waiting.error.isCancelled());
    sent->cancel();
    first.ended.wait();
    EXPECT_TRUE(first.error.isCancelled());

    // Answered: nothing can be cancelled any more, also by who is told of it.
    mayAnswer.signal();
    Outcome answered;
    // The success block may run before infoWithID has returned, so it waits until this has been
    // set.
    std::shared_ptr<BoxAPIOperation> late;
    const auto isTold = std::make_shared<Semaphore>();
    // The handler that holds the cancelled first request uses up one signal, so this request needs
    // another.
    mayAnswer.signal();
    operation = sdk.foldersManager->infoWithID(
        "0", {},
        [&](const BoxItem &) {
            isTold->wait();
            // No lock is held: others go on.
            std::thread([&] {
                // Were a lock held around the block, this thread would wait for it and the join
                // would never return.
                late->cancel();
                askFor(next);
            }).join();
            answered.success()({});
        },
        answered.failure());
    late = operation;
    isTold->signal();
    answered.ended.wait();
    mayAnswer.signal();
    next.ended.wait();
    // Ten stands for one failure and no success, one for the reverse, so a call that ended twice
    // shows up as well.
    for (const Outcome *outcome : {&first, &waiting})
        EXPECT_EQ(outcome->successes + 10 * outcome->failures, 10);
    for (const Outcome *outcome : {&answered, &next})
        EXPECT_EQ(outcome->successes + 10 * outcome->failures, 1);
}

TEST_F(BoxOperationsTest, EndsCallsOnceThatAreCancelledWhileTheyBegin) {
    constexpr int calls = 200;
    // Sized once, since atomics can't be moved and the blocks point into the elements.
    std::vector<Outcome> outcomes(calls);
    for (int index = 0; index < calls; ++index)
        mayAnswer.signal();
    for (int index = 0; index < calls; ++index) {
        askFor(outcomes[index]);
        // Two calls in three are cancelled from another thread. The operation is copied, because
        // the next askFor() replaces the member.
        if (index % 3 > 0)
            DispatchQueue::global()->async([cancelled = operation] { cancelled->cancel(); });
    }
    for (Outcome &outcome : outcomes) {
        outcome.ended.wait();
        // Either end is right, depending on who was faster, but not both.
        EXPECT_EQ(outcome.successes + outcome.failures, 1);
    }
}
} // namespace
