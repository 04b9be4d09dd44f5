#pragma once

#include "Platform/Kernel/Object.h"

class FingerprintStatus;
class QDBusMessage;

/// The fingerprint reader of this machine, by way of the service that knows the user's fingers. Main thread
/// only; answers come there, later.
class FingerprintReader : public Object {
public:
    enum class Result {
        Match,
        NoMatch, ///< Several times.
        Busy,    ///< Another program uses the reader.
        Failed,
    };

    static const std::shared_ptr<FingerprintReader> &shared();
    ~FingerprintReader() override;

    /// Whether there is a service, a reader, and an enrolled finger.
    void askWhetherAvailable(const std::function<void(bool)> &answer);
    /// Waits for the user's finger. Others can't use the reader meanwhile. One at a time: a new call ends the
    /// former without an answer.
    void verify(std::function<void(Result)> answer);
    void cancel();

private:
    void call(const QString &method, const QVariantList &arguments,
        const std::function<void(const QDBusMessage &)> &block = {});
    void claim();
    void start();
    void statusDidChange(const QString &result, bool isDone);
    void finish(Result result);

    QString m_device;
    std::function<void(Result)> m_answer;
    std::unique_ptr<FingerprintStatus> m_status;
    quint64 m_number = 0;
    int m_triesLeft = 0;
    bool m_isClaimed = false;
};
