#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Transcription/WhisperModels.h"
#include "SonveraShared/Transcription/WhisperRecognizer.h"

#include <QFileInfo>
#include <QLocale>

namespace {
const QString engine = u"whisper"_s;

/// The first start still builds it while it's already used.
bool isThere() {
    return QFileInfo::exists(whisperProgram());
}

/// The languages that whisper knows, by how well it understands them.
const QStringList &knownLanguages() {
    static const QStringList languages =
        u"en zh de es ru ko fr ja pt tr pl ca nl ar sv it id hi fi vi he uk el ms cs ro da hu ta no th ur hr "
        u"bg "
        "lt la mi ml cy sk te fa lv bn sr az sl kn et mk br eu is hy ne mn bs kk sq sw gl mr pa si km sn yo "
        "so af "
        "oc ka be tg sd gu am yi lo uz fo ht ps tk nn mt sa lb my bo tl mg as tt haw ln ha ba jw su yue"_s
            .split(u' ');
    return languages;
}

/// The user's own, best first.
QStringList preferredLanguages() {
    QStringList languages;
    for (const QString &locale : QLocale().uiLanguages()) {
        QString language = locale.section(u'-', 0, 0);
        // Whisper's names for these differ.
        if (language == u"nb")
            language = u"no"_s;
        else if (language == u"jv")
            language = u"jw"_s;
        else if (language == u"fil")
            language = u"tl"_s;
        if (knownLanguages().contains(language) && !languages.contains(language))
            languages.append(language);
    }
    return languages.isEmpty() ? QStringList{knownLanguages().first()} : languages;
}

class Service : public SVSpeechRecognizerService {
public:
    Service(const QString &language, const QString &model)
        : m_language(language)
        , m_model(model) {
        for (const WhisperModel &candidate : WhisperModels::downloadable())
            if (candidate.name == model)
                m_downloadable = candidate;
    }

    /// Null where the identifier names none.
    static Pointer withIdentifier(const QString &identifier) {
        const QString language = identifier.section(u'_', 1, 1), model = identifier.section(u'_', 2);
        if (!isThere() || identifier.section(u'_', 0, 0) != engine || !knownLanguages().contains(language))
            return nullptr;
        const auto service = make<Service>(language, model);
        return service->isPrepared() || service->m_downloadable ? service : nullptr;
    }

    QString identifier() const override { return QStringList{engine, m_language, m_model}.join(u'_'); }
    std::shared_ptr<SVSpeechRecognizer> recognizer() override {
        return isPrepared() ? whisperRecognizer(WhisperModels::path(m_model), m_language) : nullptr;
    }
    QString language() const override { return m_language; }
    QString title() const override {
        return m_downloadable ? localizedText(u"WhisperModel-"_s + m_model) : m_model;
    }
    bool isPrepared() override { return !WhisperModels::path(m_model).isNull(); }
    qint64 preparationSize() const override { return m_downloadable ? m_downloadable->size : 0; }
    KTNSProgress::Pointer prepare() override {
        return isPrepared() ? KTNSProgress::finishedProgressWithError({})
               : m_downloadable
                   ? WhisperModels::download(*m_downloadable)
                   : KTNSProgress::finishedProgressWithError(Error::cocoa(CocoaError::FileReadNoSuchFile));
    }
    KTNSProgress::Pointer preparation() override { return WhisperModels::runningDownload(m_model); }

private:
    const QString m_language, m_model;
    std::optional<WhisperModel> m_downloadable;
};

/// Answers on the main thread, once the folder of models was looked at.
void afterUpdate(const std::function<void()> &answer) {
    DispatchQueue::global()->async([answer] {
        WhisperModels::update();
        MainLoop::shared().post(answer);
    });
}
} // namespace

WhisperCatalogue::WhisperCatalogue() {
    afterUpdate([] {});
}

void WhisperCatalogue::fetchServiceWithIdentifier(const QString &identifier, const ServiceHandler &handler) {
    afterUpdate([identifier, handler] { handler(Service::withIdentifier(identifier)); });
}

SVSpeechRecognizerService::Pointer WhisperCatalogue::serviceWithIdentifier(const QString &identifier) {
    return Service::withIdentifier(identifier);
}

void WhisperCatalogue::fetchServicesForLanguage(const QString &language, const ServicesHandler &handler) {
    afterUpdate([language, handler] {
        QStringList models;
        for (const WhisperModel &model : WhisperModels::downloadable())
            models.append(model.name);
        for (const QString &model : WhisperModels::names())
            if (!models.contains(model) && (language == u"en" || !model.contains(u".en")))
                models.append(model);
        QList<SVSpeechRecognizerService::Pointer> services;
        for (const QString &model : models)
            services.append(make<Service>(language, model));
        handler(services);
    });
}

QStringList WhisperCatalogue::languages() const {
    if (!isThere())
        return {};
    QStringList languages = preferredLanguages();
    for (const QString &language : knownLanguages())
        if (!languages.contains(language))
            languages.append(language);
    return languages;
}

qsizetype WhisperCatalogue::numberOfPreferredLanguages() const {
    return preferredLanguages().size();
}

QString WhisperCatalogue::defaultServiceIdentifier() const {
    return isThere() ? QStringList{engine, preferredLanguages().first(), u"small"_s}.join(u'_') : QString();
}
