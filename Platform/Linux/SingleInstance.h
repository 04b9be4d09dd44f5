#pragma once

#include <QStringList>

#include <functional>
#include <memory>

/// Keeps one process for each user: a second start hands its arguments to the first.
class SingleInstance {
public:
    SingleInstance();
    ~SingleInstance();

    enum class Start {
        First, ///< Perhaps after another one has ended.
        /// The running process has been given the arguments; this one should end.
        HandedOver,
        /// Another process runs but doesn't answer; this one should end with an error.
        Unanswered,
    };
    Start begin(const QStringList &arguments);
    /// `handler` hears, on the main thread, what later starts were given: the folder they ran in, and their
    /// arguments.
    void setHandler(std::function<void(const QString &folder, const QStringList &arguments)> handler);
    /// This process is about to end: later starts wait for that, and take its place.
    void end();

private:
    struct Private;
    std::unique_ptr<Private> d;
};
