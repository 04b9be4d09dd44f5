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

    /// That no new sound could be made of a memo, and why, where that's known.
    static ModelAlert notConverted(const QString &memoTitle, const QString &reason = {});
    /// Shows it soon, from any thread. Where no window can show it, it goes to the memos' log.
    void present() const;
    /// Takes alerts in place of the screen, on the main thread. For tests.
    static std::function<void(const ModelAlert &)> &presenter();
};
