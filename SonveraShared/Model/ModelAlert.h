#pragma once

#include <QList>
#include <QString>

#include <functional>

/// Something that the memo model has to tell the user.
struct ModelAlert {
    struct Action {
        QString title;
        std::function<void()> run;
    };
    QString title;
    QString message;
    /// Offered beside "Cancel"; without any, there is only "OK".
    QList<Action> actions;

    /// How the interface shows one, set when it starts. Called on the main thread.
    static std::function<void(const ModelAlert &)> &presenter();
    /// Shows it soon, from any thread. Without an interface it goes to the memos' log.
    void present() const;
};
