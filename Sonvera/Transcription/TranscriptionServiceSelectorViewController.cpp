/*
 * Lists the services of one language and keeps one of them selected. Opening the screen and
 * picking another language both lead to showLanguage(), whose answer comes later and is dropped
 * when a different language was asked for meanwhile. Among the settings, where m_defaults is set,
 * a choice is written there at once and a lacking model is offered for download; elsewhere a start
 * button confirms the selection. While models are being fetched, a timer redraws the table so that
 * the rows show how far they are.
 */
#include "Sonvera/Transcription/TranscriptionServiceSelectorViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "Platform/Formats/LanguageName.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Settings/Defaults.h"
#include "Sonvera/Transcription/ServiceDownload.h"

using Screen = TranscriptionServiceSelectorViewController;
using Service = SVSpeechRecognizerService;

namespace {
constexpr int LanguageSection = 0, ServicesSection = 1;

/// `changes` are those that the settings' screens haven't saved yet.
QString storedIdentifier(const QString &key, const QVariantMap &changes) {
    // A key found in `changes` wins even with an empty value, so a choice just cleared isn't
    // covered up by the stored one.
    return (changes.contains(key) ? changes.value(key) : Defaults::standard().value(key)).toString();
}

QString stateOf(Service &service) {
    // Asked before isPrepared(), so a running download shows its percentage. int() cuts the
    // fraction: 0.426 becomes 42.
    if (const auto fetching = service.preparation())
        return format(
            localizedText(u"Transcription-Fetching"_s), int(100 * fetching->currentProgressPercentage()));
    return service.isPrepared() ? localizedText(u"Transcription-Here"_s) : ServiceDownload::sizeText(service);
}

/// A name, and at the other end, in a column of its own, what is to be known of it.
class ServiceCell : public TableViewCell {
public:
    int heightForWidth(int) const override { return Theme::rowHeight(); }

protected:
    void paintContent(QPainter &painter, const QRect &content) override {
        constexpr int CheckmarkColumn = 26, Gap = 12;
        const bool isMirrored = layoutDirection() == Qt::RightToLeft;
        QRect rest = content;
        // A row without a checkmark gives up that column itself, so that its detail ends in line
        // with that of the checked row.
        if (accessory() == Accessory::None)
            rest.adjust(isMirrored ? CheckmarkColumn : 0, 0, isMirrored ? 0 : -CheckmarkColumn, 0);
        const QFont font = Theme::font(15);
        const int width = QFontMetrics(font).horizontalAdvance(detailText()) + 1;
        // QRect::right() is the last column inside, hence the + 1. With `rest` 300 wide from 0 and
        // a detail of 60, the state starts at 299 + 1 - 60 = 240 and fills 240 to 299. Mirrored,
        // it starts at the left edge.
        const QRect state(
            isMirrored ? rest.left() : rest.right() + 1 - width, rest.top(), width, rest.height());
        drawText(painter, state, detailText(), font, Theme::color(Theme::Color::SecondaryLabel),
            Qt::AlignVCenter | Qt::AlignLeft);
        // The name gets what remains beyond the gap, in that example 300 - 60 - 12 = 228, so a
        // long name can't run into the detail.
        rest.adjust(isMirrored ? width + Gap : 0, 0, isMirrored ? 0 : -width - Gap, 0);
        drawText(painter, rest, text(), Theme::font(Theme::TextStyle::Value), textColor(),
            Qt::AlignVCenter | (isMirrored ? Qt::AlignRight : Qt::AlignLeft));
    }
};

/// The user's own languages first, then all others by name.
class LanguageCoordinator : public KTUIValueSelectorCoordinator {
public:
    void setPreferredCount(qsizetype count) { m_preferredCount = count; }

protected:
    void setupController(const Controller &controller) override {
        KTUIValueSelectorCoordinator::setupController(controller);
        controller->setTitle(localizedText(u"Language"_s));
        // The number of preferred languages is also the index of the first other one: with two
        // preferred, the others begin at 2.
        valueSelectorController()->setSplitValuesIndex(m_preferredCount);
    }

private:
    qsizetype m_preferredCount = 0;
};
} // namespace

void Screen::init() {
    setTitle(localizedText(u"Button-Transcribe"_s));
    // Section 0 stays free for the language row, which this class supplies itself; the base class
    // handles the services in section 1.
    setValuesSection(ServicesSection);
}

void Screen::setServiceIdentifier(const QString &identifier) {
    const std::weak_ptr<Screen> weak = sharedFrom(this);
    SVSpeechRecognizerCatalogue &catalogue = SVSpeechRecognizer::catalogue();
    // With no languages there is no answer to wait for, so the fetching state isn't entered.
    // titleForFooter() tells the user instead.
    if (catalogue.languages().isEmpty())
        return;
    setFetchingValues(true);
    // Holds the screen weakly, since it may be closed before the catalogue answers. Language and
    // title are taken from the service because showLanguage() lists by language and finds the
    // service again by its title.
    const auto show = [weak](const Service::Pointer &service) {
        const auto self = weak.lock();
        if (self && service)
            self->showLanguage(service->language(), service->title());
    };
    catalogue.fetchServiceWithIdentifier(identifier, [show](const Service::Pointer &service) {
        if (service)
            return show(service);
        // Its model may have gone.
        SVSpeechRecognizerCatalogue &catalogue = SVSpeechRecognizer::catalogue();
        catalogue.fetchServiceWithIdentifier(catalogue.defaultServiceIdentifier(), show);
    });
}

void Screen::showLanguage(const QString &language, const QString &title) {
    // Set before the request, as it marks the latest one. If the user picks German and then French
    // before the German list has come, the German answer finds another language here and is
    // dropped.
    m_language = language;
    const std::weak_ptr<Screen> weak = sharedFrom(this);
    SVSpeechRecognizer::catalogue().fetchServicesForLanguage(
        language, [weak, language, title](const QList<Service::Pointer> &services) {
            const auto self = weak.lock();
            if (!self || self->m_language != language)
                return;
            QVariantList values;
            QVariant chosen, present;
            // `chosen` becomes the service with the wanted title, `present` the first one whose
            // model is here. Either stays invalid when there is none.
            for (const Service::Pointer &service : services) {
                values.append(variantOf(service));
                if (service->title() == title)
                    chosen = values.last();
                if (!present.isValid() && service->isPrepared())
                    present = values.last();
            }
            // Nobody has to fetch a model who has another one.
            const auto proposed = objectOf<Service>(chosen);
            // This applies to the first list of a screen with a start button. If the wanted A has
            // no model but B has, B is proposed; once something has been selected, a change of
            // language keeps to the title even if that model must be fetched.
            if (self->confirmsSelection() && self->selectedValues().isEmpty() && present.isValid() &&
                (!proposed || !proposed->isPrepared()))
                chosen = present;
            self->setFetchingValues(false);
            self->setValues(values);
            // Must be read before the selection is replaced. On the first list nothing is selected
            // yet, so merely opening the screen doesn't count as a choice, whereas a later change
            // of language does.
            const bool isNew = !self->selectedValues().isEmpty();
            // Without a match the first service is taken. For an empty list, value(0) is an
            // invalid variant, so selectedService() is null and the start button is disabled.
            self->setSelectedValues({chosen.isValid() ? chosen : values.value(0)});
            // The button is made in viewWillAppear(), which may come before or after this answer,
            // so both places set its state.
            if (self->m_startItem)
                self->m_startItem->setEnabled(bool(self->selectedService()));
            // Downloads may already be running when the list arrives, begun elsewhere or on an
            // earlier visit.
            self->followFetching();
            if (isNew)
                self->serviceWasChosen();
        });
}

Service::Pointer Screen::selectedService() const {
    return objectOf<Service>(selectedValues().value(0));
}

QString Screen::emptyDescription() const {
    return localizedText(u"Transcription-MissingShort"_s);
}

void Screen::viewWillAppear(bool animated) {
    KTUIValueSelectorViewController::viewWillAppear(animated);
    // Without confirmation a tap alone decides, and no start button is made.
    if (!confirmsSelection())
        return;
    m_startItem = make<BarButtonItem>(
        localizedText(u"Transcription-Start"_s), [this] { doneAction(); }, BarButtonItem::Style::Done);
    m_startItem->setEnabled(bool(selectedService()));
    navigationItem()->setRightItems({m_startItem});
}

// The table

int Screen::numberOfRows(TableView *table, int section) {
    // The bool becomes the row count: 0 until a language is known, then 1.
    return section == LanguageSection ? !m_language.isEmpty()
                                      : KTUIValueSelectorViewController::numberOfRows(table, section);
}

QVariant Screen::elementForRow(TableView *table, const IndexPath &path) {
    return path.section == LanguageSection ? QVariant(u"Language"_s)
                                           : KTUIValueSelectorViewController::elementForRow(table, path);
}

TableViewCell *Screen::cellForRow(TableView *table, const IndexPath &path) {
    if (path.section == LanguageSection) {
        auto *cell = table->dequeue<KTUIDetailTableViewCell>(u"Language"_s);
        cell->setName(localizedText(u"Language"_s));
        cell->setString(languageName(m_language));
        cell->setValueEnabled(false);
        cell->setValueAlignment(Qt::AlignRight);
        cell->setAccessory(TableViewCell::Accessory::Disclosure);
        return cell;
    }
    // Rows that stand for no service are left to the base class.
    const auto service = objectOf<Service>(values().value(valueIndexForIndexPath(path)));
    if (!service)
        return KTUIValueSelectorViewController::cellForRow(table, path);
    auto *cell = table->dequeue<ServiceCell>(u"Service"_s);
    cell->setText(service->title());
    cell->setDetailText(stateOf(*service));
    // Compares the objects themselves, which works because the selected value was taken from the
    // same list that fills the rows.
    cell->setAccessory(
        service == selectedService() ? TableViewCell::Accessory::Checkmark : TableViewCell::Accessory::None);
    return cell;
}

QString Screen::titleForHeader(TableView *, int section) {
    return section == ServicesSection && !values().isEmpty() ? localizedText(u"Model"_s) : QString();
}

QString Screen::titleForFooter(TableView *, int section) {
    const auto service = selectedService();
    if (section != ServicesSection)
        return {};
    // With nothing chosen, the footer explains itself only when the catalogue has no languages at
    // all; while a list is still being fetched it stays empty.
    if (!service)
        return SVSpeechRecognizer::catalogue().languages().isEmpty()
                   ? localizedText(u"Transcription-Missing"_s)
                   : QString();
    const QString text = localizedText(u"Transcription-Models"_s);
    if (service->isPrepared())
        return text + u' ' + localizedText(u"Transcription-Private"_s);
    // What a missing model means depends on where the screen was opened: among the settings,
    // automatic transcription rests until the model is here, while a transcription started by hand
    // fetches it first.
    const QString consequence = m_defaults ? localizedText(u"Transcription-AutomaticIsOff"_s)
                                           : localizedText(u"Transcription-FetchesFirst"_s);
    return text + u' ' + format(consequence, service->title()) + u' ' +
           localizedText(u"Transcription-Private"_s);
}

bool Screen::shouldHighlightRow(TableView *table, const IndexPath &path) {
    return path.section == LanguageSection ||
           KTUIValueSelectorViewController::shouldHighlightRow(table, path);
}

void Screen::didSelectRow(TableView *table, const IndexPath &path) {
    // Read before the base class moves the selection. A tap on the service that was already
    // selected, while its model is being fetched, offers to stop that; another tap on a service
    // counts as choosing it.
    const auto former = selectedService();
    KTUIValueSelectorViewController::didSelectRow(table, path);
    const auto service = selectedService();
    if (path.section == LanguageSection)
        chooseLanguage();
    else if (service && service == former && service->preparation())
        stopFetching(service);
    else if (service)
        serviceWasChosen();
}

void Screen::chooseLanguage() {
    const SVSpeechRecognizerCatalogue &catalogue = SVSpeechRecognizer::catalogue();
    const QStringList codes = catalogue.languages();
    const qsizetype preferred = catalogue.numberOfPreferredLanguages();
    QStringList names;
    for (const QString &code : codes)
        names.append(languageName(code));
    // The preferred languages keep their order and the rest is sorted. With two preferred, German,
    // English, French, Czech becomes German, English, Czech, French. `preferred` must not exceed
    // the number of codes.
    std::sort(names.begin() + preferred, names.end(),
        [](const QString &a, const QString &b) { return QString::localeAwareCompare(a, b) < 0; });
    const std::weak_ptr<Screen> weak = sharedFrom(this);
    const auto coordinator = make<LanguageCoordinator>(navigationController(), QVariant(names).toList(),
        QVariantList{languageName(m_language)}, [weak, codes](const std::optional<QVariantList> &chosen) {
            const auto self = weak.lock();
            if (!self)
                return;
            // Taken out of the member but held here, so that the coordinator outlives this call,
            // which comes from its own completion, and can be stopped at the end.
            const auto coordinator = std::exchange(self->m_languageCoordinator, nullptr);
            // The user chose among names, which were sorted apart from `codes`, so the code is
            // found by comparing names and not by index.
            if (chosen)
                for (const QString &code : codes)
                    if (languageName(code) == chosen->value(0).toString()) {
                        // The title goes along so that the same model stays chosen in the new
                        // language, if it exists there.
                        const auto service = self->selectedService();
                        self->showLanguage(code, service ? service->title() : QString());
                    }
            if (coordinator)
                coordinator->stopCoordinator();
        });
    // setupController() reads this count, so it has to be set before the start.
    coordinator->setPreferredCount(preferred);
    m_languageCoordinator = coordinator;
    coordinator->startCoordinator();
}

void Screen::followFetching() {
    m_fetchingTimer = MainLoop::shared().repeat(0.5, whileAlive(this, [](Screen &self) {
        const QVariantList values = self.values();
        // With nothing being fetched, the timer ends at its first tick.
        if (std::ranges::none_of(
                values, [](const QVariant &value) { return bool(objectOf<Service>(value)->preparation()); }))
            self.m_fetchingTimer.invalidate();
        // Comes after the check on purpose: the tick that ends the timer still redraws, or a
        // finished download would keep showing its last percentage.
        if (self.isViewLoaded())
            self.tableView()->reloadData();
    }));
}

// Among the settings

void Screen::editSetting(const QVariantMap &setting, const ObjectPointer &) {
    // Set before the services are asked for, because serviceWasChosen() writes under this key.
    m_settingKey = setting.value(u"Key"_s).toString();
    const QString title = setting.value(u"Title"_s).toString();
    setTitle(localizedText(title));
    setServiceIdentifier(storedIdentifier(m_settingKey, m_defaults ? *m_defaults : QVariantMap()));
}

QString Screen::descriptionForSetting(const QVariantMap &setting, const QVariantMap &defaults) const {
    SVSpeechRecognizerCatalogue &catalogue = SVSpeechRecognizer::catalogue();
    const QString identifier = storedIdentifier(setting.value(u"Key"_s).toString(), defaults);
    // The text is needed at once, so the services are looked up directly rather than fetched. The
    // fallback to the default service is the same as in setServiceIdentifier().
    auto service = catalogue.serviceWithIdentifier(identifier);
    if (!service)
        service = catalogue.serviceWithIdentifier(catalogue.defaultServiceIdentifier());
    if (!service)
        return localizedText(u"Transcription-MissingShort"_s);
    // Without its model, nothing is transcribed automatically.
    const QString text = service->isPrepared()    ? u"Transcription-Service"_s
                         : service->preparation() ? u"Transcription-ServiceIsComing"_s
                                                  : u"Transcription-ServiceWithoutModel"_s;
    return format(localizedText(text), languageName(service->language()), service->title());
}

void Screen::serviceWasChosen() {
    const auto service = selectedService();
    // Outside the settings a choice isn't stored here; it goes to the caller through the start
    // button.
    if (!m_defaults || !service)
        return;
    m_defaults->insert(m_settingKey, service->identifier());
    // The identifier is stored even if its model is missing. A download is offered unless one is
    // running already, and the callback starts the redrawing again, since the timer may have
    // ended.
    if (!service->isPrepared() && !service->preparation())
        ServiceDownload::offer(service, sharedFrom(this), whileAlive(this, &Screen::followFetching));
}

void Screen::stopFetching(const Service::Pointer &service) {
    const auto question = KTUIAlertControllerManager::alertControllerWithTitle(
        format(localizedText(u"Transcription-StopFetchingTitle"_s), service->title()),
        localizedText(u"Transcription-StopFetchingMessage"_s), AlertController::Style::Alert);
    question->addActionWithTitle(
        localizedText(u"Transcription-Stop"_s), AlertAction::Style::Default, [service](const auto &) {
            // Asked anew when the user answers, as the download may have ended while the question
            // was open. The action holds the service and not the screen, so it doesn't depend on
            // the screen still being there.
            if (const auto fetching = service->preparation())
                fetching->cancel();
        });
    question->addCancelActionWithTitle();
    question->presentFromViewController(sharedFrom(this));
}
