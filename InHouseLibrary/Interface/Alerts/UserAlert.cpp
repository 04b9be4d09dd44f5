/*
 * Finds words for an error and shows them as an alert. The words come from a table of known
 * domains and codes, searched along the chain of underlying errors; where nothing fits, the
 * error's own description serves. present() takes a copy of the alert to the main thread, where
 * the presenter, if set, or else show() gets it. show() lists the texts that stand, and an entry
 * must go when its alert ends, or a plain alert with that text would be held back for good.
 */
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "Platform/Kernel/MainLoop.h"

#include <cerrno>

namespace {
using Sound = UserAlert::Sound;

struct Remedy {
    QString domain;
    QList<qint64> codes;
    QString text;
    /// Where the codes mean this; everywhere, if empty.
    QList<Sound> sound = {};
};

// Where entries overlap, the first that fits wins. ENODEV is listed twice and told apart by the
// sound; without a sound it fits neither entry.
QList<Remedy> remedies() {
    return {
        {CocoaErrorDomain, {CocoaError::FileWriteOutOfSpace}, localizedText("Failure-DiskFull")},
        {PosixErrorDomain, {ENOSPC, EDQUOT}, localizedText("Failure-DiskFull")},
        {CocoaErrorDomain, {CocoaError::FileWriteNoPermission, CocoaError::FileWriteVolumeReadOnly},
            localizedText("Failure-FolderLocked")},
        {CocoaErrorDomain, {CocoaError::FileReadNoPermission}, localizedText("Failure-FileNotReadable")},
        {CocoaErrorDomain, {CocoaError::FileLocking}, localizedText("Failure-FileInUse")},
        {CocoaErrorDomain, {CocoaError::UbiquityServerNotAvailable, CocoaError::ServiceInterrupted},
            localizedText("Failure-CloudAway")},
        {UrlErrorDomain,
            {UrlError::TimedOut, UrlError::CannotFindHost, UrlError::CannotConnectToHost,
                UrlError::NetworkConnectionLost, UrlError::DNSLookupFailed, UrlError::NotConnectedToInternet},
            localizedText("Failure-NetworkAway")},
        {PosixErrorDomain, {EACCES}, localizedText("Error-RecordPermissionRefused"), {Sound::Recording}},
        {PosixErrorDomain, {ENODEV}, localizedText("Failure-NoMicrophone"), {Sound::Recording}},
        {PosixErrorDomain, {EBUSY, EIO}, localizedText("CantRecordAlertViewMSG"), {Sound::Recording}},
        {PosixErrorDomain, {ENODEV}, localizedText("Failure-NoSpeaker"), {Sound::Playing}},
        {PosixErrorDomain, {ECONNREFUSED, ECONNRESET, ETIMEDOUT}, localizedText("Failure-SoundService"),
            {Sound::Recording, Sound::Playing}},
    };
}

// Compares with a bare error of the same domain and code: a different description means that this
// one was given its own.
bool hasOwnText(const Error &error) {
    return error.localizedDescription() != Error(error.domain(), error.code()).localizedDescription();
}

/// On the main thread.
QStringList &standing() {
    static QStringList standing;
    return standing;
}

void show(const UserAlert &alert) {
    using Manager = KTUIAlertControllerManager;
    const QString text = alert.title + u'\n' + alert.message;
    // Alerts that offer something may be about different things.
    if (alert.actions.isEmpty() && standing().contains(text))
        return;
    // Alerts with actions are listed too, so a plain one with the same text is held back while
    // they stand. Each adds an entry of its own, and removeOne() takes away just one.
    standing() << text;
    const auto manager =
        alert.actions.isEmpty()
            ? Manager::infoAlertControllerWithTitle(alert.title, alert.message)
            : Manager::alertControllerWithTitle(alert.title, alert.message, Manager::Style::Alert);
    // The function is called unchecked, so each action needs one.
    for (const auto &action : alert.actions)
        manager->addActionWithTitle(
            action.title, AlertAction::Style::Default, [run = action.run](const auto &) { run(); });
    if (!alert.actions.isEmpty())
        manager->addCancelActionWithTitle();
    // Runs too when no window was found, so the entry is removed either way.
    manager->setCompletionHandler([alert, text](bool hasAppeared) {
        standing().removeOne(text);
        if (!hasAppeared)
            KTNSLogger::loggerForIdentifier(u"UserAlert"_s)->error("%@: %@", alert.title, alert.message);
    });
    manager->tryPresentInKeyWindow();
}
} // namespace

UserAlert UserAlert::ofFailure(const QString &what, const Error &error, Sound sound) {
    return {what, reasonOf(error, sound), {}};
}

QString UserAlert::reasonOf(const Error &error, Sound sound) {
    const QString remedy = remedyFor(error, sound);
    return remedy.isEmpty() ? error.localizedDescription() : remedy;
}

QString UserAlert::remedyFor(const Error &error, Sound sound) {
    const QList<Remedy> known = remedies();
    // Goes from the outer error inwards and stops at the first match, so an outer remedy beats a
    // deeper one. A file path rules out sound for this error and those beneath it: POSIX ENODEV
    // while recording gives the microphone text, but with NSFilePath it matches nothing, and the
    // search goes on to its cause.
    for (Error cause = error; cause; cause = cause.underlying()) {
        // A disk fails with the same numbers as a microphone.
        if (cause.userInfo().contains(u"NSFilePath"_s))
            sound = Sound::None;
        for (const Remedy &remedy : known)
            if (cause.domain() == remedy.domain && remedy.codes.contains(cause.code()) &&
                (remedy.sound.isEmpty() || remedy.sound.contains(sound)))
                // Who gave it a text of its own knew more, such as whose disk is full.
                return hasOwnText(cause) ? cause.localizedDescription() : remedy.text;
    }
    return {};
}

Error UserAlert::withItsCause(const Error &error) {
    const Error cause = error.underlying();
    // Asks without a sound, so codes listed only for recording or playing count as unknown here
    // and gain the text of the cause. Domain, code and user info stay, so callers can still tell
    // the error by them.
    if (!cause || !remedyFor(error).isEmpty())
        return error;
    return Error(error.domain(), error.code(),
        error.localizedDescription() + u'\n' + cause.localizedDescription(), error.userInfo());
}

void UserAlert::present() const {
    // The copy lets the caller's alert go before the posted call runs. The presenter is looked up
    // in that call, so one set in the meantime is used.
    MainLoop::shared().post([alert = *this] {
        const auto &take = presenter();
        take ? take(alert) : show(alert);
    });
}

std::function<void(const UserAlert &)> &UserAlert::presenter() {
    static std::function<void(const UserAlert &)> presenter;
    return presenter;
}
