/*
 * Checks a finger against those enrolled with the system's fingerprint service. An attempt runs
 * through a chain of calls that don't wait: find the reader, claim it, start, then judge each
 * status signal until a match, a failure or the last try. A running number marks the attempt, and
 * replies that carry an older one are recognised as outdated. Every outcome passes through one
 * place, which gives the reader back before it answers.
 */
#include "Platform/Linux/FingerprintReader.h"

#include "Platform/Linux/DBusSignal.h"
#include "Platform/Linux/FingerprintStatus.h"

#include <QDBusMessage>
#include <QDBusObjectPath>

namespace {
const QString service = u"net.reactivated.Fprint"_s;
const QString managerPath = u"/net/reactivated/Fprint/Manager"_s;
const QString managerInterface = u"net.reactivated.Fprint.Manager"_s;
const QString deviceInterface = u"net.reactivated.Fprint.Device"_s;
/// As often as a login lets one try.
constexpr int mostTries = 3;

/// An empty path without a reader.
void askForDevice(const std::function<void(const QString &)> &answer) {
    // A failed call leaves an invalid value, which turns into an empty path.
    callDBus(QDBusConnection::systemBus(), service, managerPath, managerInterface, u"GetDefaultDevice"_s, {},
        [answer](const QVariant &device) { answer(device.value<QDBusObjectPath>().path()); });
}

bool isError(const QDBusMessage &reply) {
    return reply.type() != QDBusMessage::ReplyMessage;
}
} // namespace

const std::shared_ptr<FingerprintReader> &FingerprintReader::shared() {
    // The pointer is never deleted, so the reader isn't destroyed while the program exits.
    static const auto &reader = *new std::shared_ptr<FingerprintReader>(make<FingerprintReader>());
    return reader;
}

FingerprintReader::~FingerprintReader() = default;

void FingerprintReader::call(const QString &method, const QVariantList &arguments,
    const std::function<void(const QDBusMessage &)> &block) {
    sendDBus(QDBusConnection::systemBus(), service, m_device, deviceInterface, method, arguments, block);
}

void FingerprintReader::askWhetherAvailable(const std::function<void(bool)> &answer) {
    askForDevice([answer](const QString &device) {
        if (device.isEmpty())
            return answer(false);
        // An error arrives as an invalid value and so as an empty list: not available.
        callDBus(QDBusConnection::systemBus(), service, device, deviceInterface, u"ListEnrolledFingers"_s,
            {QString()}, [answer](const QVariant &fingers) { answer(!fingers.toStringList().isEmpty()); });
    });
}

void FingerprintReader::verify(std::function<void(Result)> answer) {
    // Ends an earlier attempt, whose caller gets no answer, and raises the number before it is
    // captured below.
    cancel();
    m_answer = std::move(answer);
    m_triesLeft = mostTries;
    askForDevice(whileAlive(this, [number = m_number](FingerprintReader &self, const QString &device) {
        if (self.m_number != number)
            return;
        self.m_device = device;
        if (device.isEmpty())
            return self.finish(Result::Failed);
        self.claim();
    }));
}

void FingerprintReader::claim() {
    call(u"Claim"_s, {QString()},
        whileAlive(this, [number = m_number](FingerprintReader &self, const QDBusMessage &reply) {
            // A cancel() during the call saw no claim and so released nothing; that is made up for
            // here. If a newer attempt already holds the reader, a release would take it away, so
            // there is none.
            if (self.m_number != number) {
                // Nobody waits for it any more.
                if (!isError(reply) && !self.m_isClaimed)
                    self.call(u"Release"_s, {});
                return;
            }
            if (isError(reply))
                return self.finish(
                    reply.errorName().endsWith(u".AlreadyInUse") ? Result::Busy : Result::Failed);
            // From here on cancel() has something to stop and release.
            self.m_isClaimed = true;
            self.start();
        }));
}

void FingerprintReader::start() {
    // Made once and then kept, as start() runs again for each further try and a second connection
    // isn't wanted.
    if (!m_status) {
        m_status = std::make_unique<FingerprintStatus>();
        m_status->changed = [this](const QString &result, bool isDone) { statusDidChange(result, isDone); };
        // The only reader, or the one that took its place.
        QDBusConnection::systemBus().connect(service, QString(), deviceInterface, u"VerifyStatus"_s,
            m_status.get(), SLOT(verifyStatus(QString, bool)));
    }
    call(u"VerifyStart"_s, {u"any"_s},
        whileAlive(this, [number = m_number](FingerprintReader &self, const QDBusMessage &reply) {
            if (self.m_number == number && isError(reply))
                self.finish(Result::Failed);
        }));
}

void FingerprintReader::statusDidChange(const QString &result, bool isDone) {
    // What isn't done is a finger that was too short on the reader, and such.
    if (!m_isClaimed || !isDone)
        return;
    if (result == u"verify-match")
        return finish(Result::Match);
    if (result != u"verify-no-match")
        return finish(Result::Failed);
    // With three tries, the first two wrong fingers start again and the third ends the attempt.
    if (--m_triesLeft == 0)
        return finish(Result::NoMatch);
    // A finished verification has to be stopped before the next can start. The claim stays, so no
    // other program gets in between tries.
    call(u"VerifyStop"_s, {});
    start();
}

void FingerprintReader::finish(Result result) {
    // The answer is taken out first, because cancel() clears it. It is called last, when the
    // reader is free, so it may call verify() again at once.
    const auto answer = std::exchange(m_answer, nullptr);
    cancel();
    if (answer)
        answer(result);
}

void FingerprintReader::cancel() {
    // Makes replies still on their way outdated, even if no claim was made yet.
    ++m_number;
    m_answer = nullptr;
    // Clearing the flag while reading it keeps a second cancel() from releasing twice.
    if (!std::exchange(m_isClaimed, false))
        return;
    call(u"VerifyStop"_s, {});
    call(u"Release"_s, {});
}
