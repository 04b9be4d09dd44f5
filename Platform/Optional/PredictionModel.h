#pragma once

#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Url.h"

#include <optional>

/// Answers from what it was taught. The class registry knows the one of this program as "MLModel"; without it
/// nothing can be predicted. None of this is for the main thread.
class PredictionModel {
public:
    virtual ~PredictionModel() = default;
    /// Null when nothing can be predicted.
    static std::shared_ptr<PredictionModel> create() {
        return ClassRegistry::shared().make<PredictionModel>(u"MLModel"_s);
    }

    /// Makes a model that can be loaded: a file or a folder.
    virtual bool compileModelAtURL(const Url &url, const Url &toURL, Error *error) = 0;
    /// Comes before the first prediction.
    virtual bool loadModelAtURL(const Url &url, Error *error) = 0;
    /// Texts and numbers by name, for numbers by name. Nothing on failure.
    virtual std::optional<QVariantMap> predictionFromFeatures(const QVariantMap &features, Error *error) = 0;
};
