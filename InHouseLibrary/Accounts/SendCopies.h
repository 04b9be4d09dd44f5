#pragma once

#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"

/// Copies of items for another program, which may read them long after it was started. They are named like
/// the items, and go with the other temporary files.
struct SendCopies {
    using Progresses = KTUISendSelectorViewController::Progresses;

    QStringList paths;
    /// What the copied items say of themselves.
    QString html;

    /// One for each item, as long as it is in this program's hands. The controller tells what failed.
    static Progresses progressesForItems(
        const QList<SendItem::Pointer> &items, const KTUISendSelectorViewController::Controller &controller);
    /// Main thread. An item that can't be copied ends its progress, and the others go on. The completion
    /// comes on the main thread, unless the user cancels or nothing is left: all progresses have ended then.
    static void make(const QList<SendItem::Pointer> &items, const Progresses &progresses,
        const KTUISendSelectorViewController::Controller &controller,
        std::function<void(const SendCopies &)> completion);
    /// The other program has the copies, or won't get them.
    static void end(const Progresses &progresses, const Error &error);
};
