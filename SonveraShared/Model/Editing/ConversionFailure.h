#pragma once

#include "InHouseLibrary/Interface/Alerts/FailureGroups.h"

#include <mutex>

/// That no new sound could be made of a memo, and why, where that's known.
UserAlert conversionFailure(const QString &memoTitle, const QString &reason = {});

/// What fails of conversions that were begun together: one alert tells it once all of them have let go of
/// this. Any thread.
class ConversionFailures {
public:
    using Pointer = std::shared_ptr<ConversionFailures>;
    /// Converts what can be read. What fails then is told together, too.
    using Retry = std::function<void(const Pointer &failures)>;

    ConversionFailures() = default;
    ConversionFailures(const ConversionFailures &) = delete;
    ~ConversionFailures();
    /// Without a reason where that isn't known, and without a retry where none helps.
    void add(const QString &memoTitle, const QString &reason, const Retry &retry = {});

private:
    std::mutex m_mutex;
    QList<NamedFailure> m_failures;
    QList<Retry> m_retries;
};
