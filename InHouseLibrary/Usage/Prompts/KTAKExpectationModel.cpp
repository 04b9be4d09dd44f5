/*
 * Keeps a prediction model for one factor up to date on disk and runs predictions with it. A
 * prediction first goes through downloadModelIfNeededWithCompletion(), which asks the service for
 * the newest model, compares its date with the local file's and installs it if it is newer. Every
 * way through an update ends in didFinishModelUpdate(), which answers all who wait. Files are
 * installed and predictions computed off the main thread; members are changed only on it, so
 * results are posted back.
 */
#include "InHouseLibrary/Usage/Prompts/KTAKExpectationModel.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Storage/Archives/KTNSFileManagerZip.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Usage/MakerServices.h"
#include "InHouseLibrary/Usage/Prompts/KTNSURLSessionService.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Values.h"
#include "Platform/Optional/PredictionModel.h"

#include <QJsonDocument>
#include <QJsonObject>

namespace {
constexpr double Day = 24 * 60 * 60;
/// Of the Cocoa domain.
constexpr qint64 FormattingError = 2048;
const QString compiledExtension = u"mlmodelc"_s, sourceExtension = u"mlmodel"_s;

// A request can go through and still bring a useless status. There is no error then, so one is
// made up, because the update must not pass for a success.
Error badAnswer(const Error &error) {
    return error ? error : Error::url(UrlError::FileDoesNotExist);
}

bool isModel(const Url &url) {
    const QString extension = url.pathExtension().toLower();
    return extension == compiledExtension || extension == sourceExtension;
}

std::optional<Date> modificationDateOf(const Url &url) {
    return dateOf(
        FileManager::defaultManager().attributesOfItem(url.path()).value(FileAttribute::modificationDate));
}
} // namespace

void KTAKExpectationModel::init(const QString &factor, const QString &appIdentifier,
    const std::shared_ptr<KTNSURLSessionService> &sessionService) {
    m_factor = factor;
    m_appIdentifier = appIdentifier;
    m_sessionService = sessionService;
}

// The service picks a model by these numbers as well as by the factor. Texts are percent-encoded
// here because format() puts them into the query as they are.
Url KTAKExpectationModel::remoteModelURL() const {
    const auto encoded = [](const QString &text) { return percentEncoded(text, UrlCharacters::unreserved); };
    const auto device = KTAKExpectationObservation::deviceNumbers();
    return KT_servicesURLWithPath(u"/expectation/0/models"_s,
        format("app_id=%@&factor=%@&device_type=%ld&format=0&app_version=%ld&os_version=%ld",
            encoded(m_appIdentifier), encoded(m_factor), device.type, device.appVersion, device.osVersion));
}

// The extension is the compiled one whatever was delivered, since install() compiles a source
// model first. The factor is cleaned because it becomes part of a file name.
Url KTAKExpectationModel::localModelURL() const {
    return Url::fromFilePath(Containers::caches() + "/come.vexmora.expectation", true)
        .appendingPathComponent(KT_stringBySanitizingFileName(m_factor) + u'.' + compiledExtension);
}

// The list of completions doubles as the sign that an update is running. The first caller finds it
// empty, gets true and must start the work; a second one makes the size 2, gets false and just
// waits. Whoever got true must see to it that didFinishModelUpdate() is reached, or all later
// callers would wait forever.
bool KTAKExpectationModel::shouldStartModelUpdate(Completion completion) {
    m_completions.push_back(std::move(completion));
    return m_completions.size() == 1;
}

void KTAKExpectationModel::downloadModelIfNeededWithCompletion(Completion completion) {
    // Answered before the completion is queued, so no update counts as begun.
    if (m_appIdentifier.isEmpty())
        return completion(Error::cocoa(CocoaError::FileReadInvalidFileName));
    if (!shouldStartModelUpdate(std::move(completion)))
        return;
    // secondsSinceNow() is negative for the past, hence the minus. After a check five hours ago
    // this is 18000, less than the 86400 of a day, so the service isn't asked. That is no promise
    // of a model: didFinishModelUpdate() still looks whether there is one.
    if (m_modelCheckDate && -m_modelCheckDate->secondsSinceNow() < Day)
        return didFinishModelUpdate({}, false);
    HttpRequest request{remoteModelURL()};
    if (!request.url)
        return didFinishModelUpdate(Error::url(UrlError::CannotFindHost), false);
    // Somebody may be waiting for a good moment.
    request.timeoutSeconds = 10;
    request.isSafeOnly = true;
    m_sessionService->requestData(request, postedWhileAlive(this, &KTAKExpectationModel::didReceiveList));
}

void KTAKExpectationModel::didReceiveList(
    const QByteArray &data, const HttpResponse &response, const Error &error) {
    if (error || response.status != 200)
        return didFinishModelUpdate(badAnswer(error), false);
    // Set as soon as the service has answered, so even an unusable list keeps it from being asked
    // again for a day. After a failed request the date stays as it was, and the next caller tries
    // again.
    m_modelCheckDate = Date::now();
    // Only the first item counts. Broken JSON or an empty list gives an empty map here, which the
    // check of time and address below turns into an error.
    const QVariantMap item = QJsonDocument::fromJson(data)[u"items"][0].toVariant().toMap();
    const QVariant time = item[u"modification_time"_s];
    const Url content = Url::fromString(item[u"content_url"_s].toString());
    if (!isNumber(time) || isBoolean(time) || !content)
        return didFinishModelUpdate(Error::cocoa(FormattingError), false);
    const Date modificationDate = Date::since1970(time.toDouble());
    // File systems round.
    const auto local = modificationDateOf(localModelURL());
    // With a millisecond of tolerance, a file stamped 99.9995 still counts as current for a model
    // of 100.0, since 100.0005 is not less. Without it, rounding could make the same model be
    // fetched once a day.
    if (local && local->addingSeconds(0.001) >= modificationDate)
        return didFinishModelUpdate({}, false);
    download(content, modificationDate);
}

void KTAKExpectationModel::download(const Url &url, Date modificationDate) {
    HttpRequest request{url};
    request.isSafeOnly = true;
    // The file is installed right in this handler and not on the main thread. Only the outcome is
    // posted there, because the check date and the waiting completions belong to it.
    m_sessionService->requestDownload(request, [self = sharedFrom(this), modificationDate](const Url &file,
                                                   const HttpResponse &response, const Error &error) {
        const bool isThere = file && (response.status == 200 || response.status == 304);
        const Error failure = isThere ? self->install(file, modificationDate) : badAnswer(error);
        // The downloaded file is ours to remove, whether it could be installed or not.
        if (file)
            KT_removeTemporaryFileURL(file);
        MainLoop::shared().post([self, failure] {
            self->m_modelCheckDate = Date::now();
            self->didFinishModelUpdate(failure, !failure);
        });
    });
}

// While another update is running, this file isn't looked at; the completion then gets that
// update's answer.
void KTAKExpectationModel::useModelFromURLIfNeeded(const Url &url, Completion completion) {
    if (!shouldStartModelUpdate(std::move(completion)))
        return;
    DispatchQueue::global()->async([self = sharedFrom(this), url] {
        // No date is given, so the installed model keeps the one that copying leaves it with.
        const Error error = self->install(url, {});
        MainLoop::shared().post([self, error] { self->didFinishModelUpdate(error, !error); });
    });
}

// Does everything in a temporary folder and touches the final place only with a finished model.
// The date of the service is set on it at the end, because didReceiveList() compares against it
// next time; an older one would cause another download.
Error KTAKExpectationModel::install(const Url &file, std::optional<Date> modificationDate) const {
    auto &files = FileManager::defaultManager();
    const QString place = localModelURL().path();
    Error error;
    if (!files.createFolder(localModelURL().deletingLastPathComponent().path(), true, {}, &error))
        return error;
    const QString folder = files.createTemporaryFolder(place, &error);
    if (folder.isNull())
        return error;
    // A function of its own, so that each early return still passes the removal of the temporary
    // folder.
    const auto installFrom = [&]() -> Error {
        const QString password =
            KTLibrarySettings::sharedSettings().objectForKey(u"PredictionModelsPassword"_s).toString();
        Error failure;
        Url model =
            KTNSFileManagerZip::unzipFileAtURL(file, Url::fromFilePath(folder, true), password, &failure);
        // Also when only a part of it was left out.
        if (failure)
            return failure;
        // What was unpacked may be no model, when the file isn't an archive but the model itself.
        // Then the file is taken directly, if its extension fits.
        if (!isModel(model))
            model = file;
        if (!isModel(model))
            return Error::cocoa(CocoaError::FileReadCorruptFile, file.path());
        // A source model can't be used as it is. Compiling needs the optional prediction library;
        // a model that comes compiled can be installed without it.
        if (model.pathExtension().toLower() == sourceExtension) {
            const auto compiler = PredictionModel::create();
            const Url compiled = Url::fromFilePath(folder + "/compiled." + compiledExtension, false);
            if (!compiler)
                return Error::cocoa(CocoaError::FeatureUnsupported);
            if (!compiler->compileModelAtURL(model, compiled, &failure))
                return failure;
            model = compiled;
        }
        if (!files.copyItemReplacing(model.path(), place, &failure))
            return failure;
        // Dates in archives may be older than what the service says.
        if (modificationDate)
            files.setAttributes(
                {{FileAttribute::modificationDate, QVariant::fromValue(*modificationDate)}}, place, &failure);
        return failure;
    };
    error = installFrom();
    files.removeItem(folder);
    return error;
}

void KTAKExpectationModel::didFinishModelUpdate(const Error &error, bool isNew) {
    // Makes the next prediction load the new file instead of going on with the old model in
    // memory.
    if (isNew)
        m_model = nullptr;
    // An update may end without an error and without a model, for example when the last check was
    // today but the file has gone. The promise to the callers is that there is a model, so this
    // becomes an error.
    const bool isThere = KT_sizeOfItemAtURL(localModelURL()) > 0;
    const Error result = error || isThere ? error : Error::url(UrlError::Unknown);
    // The list is emptied before the first call. A completion may ask for an update again, and
    // with the old entries still there it would only queue up and never be answered.
    for (const auto &completion : std::exchange(m_completions, {}))
        completion(result);
}

void KTAKExpectationModel::requestPredictionForObservation(
    const KTAKExpectationObservation::Pointer &observation, Completion completion) {
    downloadModelIfNeededWithCompletion(
        [self = sharedFrom(this), observation, completion](const Error &error) {
            if (error)
                return completion(error);
            using Option = KTAKExpectationObservation::Option;
            // Read here on the main thread, so that the background work has its own copy and
            // doesn't touch the observation.
            const QVariantMap features =
                observation->dictionaryRepresentationWithOptions(Option::Context | Option::Normalized);
            // Loading a model and predicting may take long, so both happen in the background. The
            // loaded model is passed along as a copy of the pointer and stored only back on the
            // main thread.
            DispatchQueue::global()->async([=, model = self->m_model]() mutable {
                Error failure;
                if (!model) {
                    model = PredictionModel::create();
                    if (!model)
                        failure = Error::cocoa(CocoaError::FeatureUnsupported);
                    else if (!model->loadModelAtURL(self->localModelURL(), &failure))
                        model = nullptr;
                }
                auto prediction = model ? model->predictionFromFeatures(features, &failure) : std::nullopt;
                MainLoop::shared().post([=] {
                    if (!prediction)
                        return completion(failure ? failure : Error::url(UrlError::Unknown));
                    self->m_model = model;
                    QVariantMap result = *prediction;
                    // This one key tells which kind of model answered, and so under which names
                    // the other two values are looked for. The names must fit, because the
                    // observation reads normalized values by their own keys.
                    const bool isNormalized = result.contains(u"result_NB"_s);
                    const QString desirability =
                        isNormalized ? u"resultDesirability_N01"_s : u"resultDesirability"_s;
                    const QString seconds = isNormalized ? u"resultSeconds_N"_s : u"resultSeconds"_s;
                    // A model may predict nothing but yes or no. The missing values then become
                    // full desirability and no delay.
                    if (!result.contains(desirability))
                        result.insert(desirability, 1.0);
                    if (!result.contains(seconds))
                        result.insert(seconds, 0.0);
                    // Without an answer it's a "no".
                    if (!isNormalized && !result.contains(u"result"_s))
                        result.insert(u"result"_s, false);
                    observation->setDictionaryRepresentation(result, Option::Result);
                    completion({});
                });
            });
        });
}
