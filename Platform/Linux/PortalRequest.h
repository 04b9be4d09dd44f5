#pragma once

#include "Platform/Kernel/Error.h"

#include <QObject>
#include <QVariant>

#include <functional>

class QDBusServiceWatcher;

/// One question that the desktop's portal puts to the user. It lives until the answer, which comes on the
/// main thread in any case.
class PortalRequest : public QObject {
    Q_OBJECT
public:
    /// Cancelled when the user closed the dialog.
    using Answer = std::function<void(const Error &)>;
    /// The interface's name without what all portals have in common. The window and the options, which end
    /// the arguments, are added.
    static void send(const QString &interface, const QString &method, const QVariantList &arguments,
        const QVariantMap &options, Answer answer);
    /// Whether the desktop has this portal. The answer comes on the main thread, never at once.
    static void ask(const QString &interface, std::function<void(bool isThere)> answer);
    /// Takes the dialogs from the screen, as if the user had closed them.
    static void cancelAll();

public Q_SLOTS:
    void respond(uint response, const QVariantMap &results);

private:
    PortalRequest(const QString &path, Answer answer);
    void finish(const Error &error);

    const QString m_path;
    Answer m_answer;
    QDBusServiceWatcher *m_watcher;
};
