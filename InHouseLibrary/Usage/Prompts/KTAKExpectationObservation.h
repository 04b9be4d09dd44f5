#pragma once

#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Object.h"

#include <QVariantMap>

inline const QString KTAKExpectationErrorDomain = u"KTAKExpectationErrorDomain"_s;

/// The moment at which the user is to be asked for something: how the device and the program are being used
/// then, and what the user has made of the question. Main thread only.
class KTAKExpectationObservation : public Object {
public:
    using Pointer = std::shared_ptr<KTAKExpectationObservation>;
    enum class State { New, Gathering, WaitingForResult, HasResult };
    enum Option : unsigned {
        Context = 0x1,
        Result = 0x2,
        Identification = 0x4,
        /// Numbers from -1 to 1, under names of their own: what models are made of.
        Normalized = 0x100000,
        /// Names as the prediction service spells them.
        Underscores = 0x200000,
    };

    /// The factor is the kind of question.
    void init(const QString &factor);

    /// Once; a second time it fails at once. What doesn't answer within a few seconds keeps its default.
    void populateWithCompletion(std::function<void(const Error &)> completion);
    /// For trying out models.
    void populateSemiRandomly();

    /// The question stands before the user from now on.
    void beginWaitingForResult();
    /// Counts once, after the context was gathered.
    void reportResult(bool result, double desirability);
    void setResultHandler(std::function<void(const Pointer &)> handler) {
        m_resultHandler = std::move(handler);
    }

    State state() const { return m_state; }
    bool result() const;

    /// The parts that the options name.
    QVariantMap dictionaryRepresentationWithOptions(unsigned options) const;
    /// Takes values in either form. A missing one stays.
    void setDictionaryRepresentation(const QVariantMap &representation, unsigned options);
    /// JSON for the prediction service.
    QByteArray dataRepresentation() const;

    /// What the prediction service hears of every device.
    struct DeviceNumbers {
        /// 1 is a phone, 0 something else.
        qint64 type;
        /// "5.2.1" is 50201.
        qint64 appVersion, osVersion;
    };
    static DeviceNumbers deviceNumbers();
    static qint64 versionNumber(const QString &version);

private:
    class Gathering;

    State m_state = State::New;
    /// All values by their plain names, each of its own kind.
    QVariantMap m_values;
    std::function<void(const Pointer &)> m_resultHandler;
    Date m_resultWaitingDate;
};
