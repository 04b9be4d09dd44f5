#pragma once

#include "InHouseLibrary/Usage/Prompts/KTAKExpectationObservation.h"
#include "Platform/Network/HttpMessage.h"

#include <optional>

class KTNSURLSessionService;
class PredictionModel;

/// Says for one kind of question whether a moment is good. What it was taught comes from the prediction
/// service, which is asked once a day at most, and is kept in a file. Main thread only; so are the
/// completions.
class KTAKExpectationModel : public Object {
public:
    void init(const QString &factor, const QString &appIdentifier,
        const std::shared_ptr<KTNSURLSessionService> &sessionService);

    /// Null without a service.
    Url remoteModelURL() const;
    Url localModelURL() const;

    using Completion = std::function<void(const Error &)>;
    /// Without an error, there is a model then. Who asks while it's being fetched gets the same answer.
    void downloadModelIfNeededWithCompletion(Completion completion);
    /// Takes a model from a file, which stays.
    void useModelFromURLIfNeeded(const Url &url, Completion completion);
    /// Without an error, the observation has the result that is to be expected.
    void requestPredictionForObservation(
        const KTAKExpectationObservation::Pointer &observation, Completion completion);

private:
    struct Listing;
    /// False when others wait already.
    bool shouldStartModelUpdate(Completion completion);
    void didReceiveList(const QByteArray &data, const HttpResponse &response, const Error &error);
    void download(const Url &url, Date modificationDate);
    /// Not for the main thread. What is there stays until the new one is complete.
    Error install(const Url &file, std::optional<Date> modificationDate) const;
    void didFinishModelUpdate(const Error &error, bool isNew);

    QString m_factor, m_appIdentifier;
    std::shared_ptr<KTNSURLSessionService> m_sessionService;
    std::optional<Date> m_modelCheckDate;
    std::vector<Completion> m_completions;
    /// Null until a prediction needs it.
    std::shared_ptr<PredictionModel> m_model;
};
