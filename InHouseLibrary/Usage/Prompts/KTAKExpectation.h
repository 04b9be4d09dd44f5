#pragma once

#include "InHouseLibrary/Usage/Prompts/KTAKExpectationModel.h"

#include <QHash>

/// Finds good moments to ask the user for something, and tells the prediction service what came of them. Main
/// thread only.
class KTAKExpectation : public Object {
public:
    static const std::shared_ptr<KTAKExpectation> &sharedExpectation();
    void init();

    /// Fetches the models for these kinds of questions.
    void setupWithAppIdentifier(const QString &appIdentifier, const QStringList &factors);
    /// The handler is called later, and only when this is a good moment; it asks the user at once, and
    /// reports on the observation what came of it. Where nothing can be predicted, every moment is good.
    void optimizeFactor(
        const QString &factor, std::function<void(const KTAKExpectationObservation::Pointer &)> handler);
    std::shared_ptr<KTAKExpectationModel> modelForFactor(const QString &factor);
    void sendObservation(const KTAKExpectationObservation::Pointer &observation);

    /// How often the application has come to the foreground, ever.
    qint64 foregroundCount() const { return m_foregroundCount; }
    Date foregroundDate() const { return m_foregroundDate; }
    Date launchDate() const { return m_launchDate; }
    /// When the program came to the foreground before, maybe in an earlier run.
    std::optional<Date> previousForegroundDate() const { return m_previousForegroundDate; }

private:
    void willEnterForeground();

    QString m_appIdentifier;
    QHash<QString, std::shared_ptr<KTAKExpectationModel>> m_models;
    qint64 m_foregroundCount = 0;
    Date m_foregroundDate, m_launchDate;
    std::optional<Date> m_previousForegroundDate;
    Observation m_foreground;
};
