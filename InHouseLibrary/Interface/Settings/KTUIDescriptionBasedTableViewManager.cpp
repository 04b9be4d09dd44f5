#include "InHouseLibrary/Interface/Settings/KTUIDescriptionBasedTableViewManager.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Controllers/KTUIControllerPresenter.h"
#include "InHouseLibrary/Interface/Controls/Sliders/KTUISliderWithMarks.h"
#include "InHouseLibrary/Interface/Settings/KTUISettingsViewController.h"
#include "InHouseLibrary/Interface/Settings/SettingsDescription.h"
#include "Platform/Formats/NumberText.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Values.h"
#include "Platform/Settings/Defaults.h"

#include <QGuiApplication>
#include <QSysInfo>
#include <QVersionNumber>

#include <cmath>

using Manager = KTUIDescriptionBasedTableViewManager;

namespace {

// As wide as a short name, so that a slider has room on a phone.
constexpr double nameWidth = 112;

QString typeOf(const QVariantMap &entry) {
    return entry.value(Manager::KeyType).toString();
}

bool isIncluded(const QVariantMap &entry, const ObjectPointer &helper) {
    // A row that opens nothing would only puzzle the user.
    if (typeOf(entry) == Manager::CellTypeViewControllerSpecifier &&
        !ClassRegistry::shared().contains(
            entry.value(Manager::KeyChildPaneClass).toString(), KTUIControllerPurpose))
        return false;
    if (const QString condition = entry.value(Manager::KeyCondition).toString(); !condition.isEmpty()) {
        const auto methods = std::dynamic_pointer_cast<KTUISettingsHelper>(helper);
        if (!methods || !methods->callMethod(condition).toBool())
            return false;
    }
    const auto minimum = QVersionNumber::fromString(entry.value(Manager::KeyMinimumOSVersion).toString());
    const auto version = QVersionNumber::fromString(QSysInfo::productVersion());
    return minimum.normalized() <= version.normalized();
}

/// What was typed, as a number where the entry's value is one. Invalid for a text that is no number.
QVariant typedValue(const QString &text, const QVariant &defaultValue, const QVariant &before) {
    // What was stored before may be of another kind.
    const bool isKnown =
        defaultValue.isValid() && !defaultValue.toString().startsWith(Manager::TextSelectorPrefix);
    const QVariant &model = isKnown ? defaultValue : before;
    if (!isNumber(model))
        return text;
    bool isValid = false;
    const double number = text.trimmed().toDouble(&isValid);
    // "nan" and "inf" pass for numbers.
    if (!isValid || !std::isfinite(number))
        return {};
    if (!isInteger(model))
        return number;
    constexpr double furthest = 1e15;
    return qint64(std::llround(std::clamp(number, -furthest, furthest)));
}

QVariant valueOf(const KTUIDetailTableViewCell *cell) {
    using Type = KTUIDetailTableViewCell::Type;
    switch (cell->type()) {
    case Type::Slider:
        return cell->sliderValue();
    case Type::Switch:
        return cell->toggle();
    case Type::Plain:
    case Type::Text:
    case Type::Date:
    case Type::Time:
    case Type::Activity:
        break;
    }
    return cell->string();
}

bool hasControl(const QVariantMap &entry) {
    return QStringList{Manager::CellTypeSliderSpecifier, Manager::CellTypeToggleSwitchSpecifier,
        Manager::CellTypeTextFieldSpecifier}
        .contains(typeOf(entry));
}

Qt::InputMethodHints inputHints(const QVariantMap &entry) {
    static const QHash<QString, Qt::InputMethodHint> keyboards{
        {Manager::KeyTextFieldUIKeyboardTypeASCIICapable, Qt::ImhPreferLatin},
        {Manager::KeyTextFieldUIKeyboardTypeNumbersAndPunctuation, Qt::ImhPreferNumbers},
        {Manager::KeyTextFieldUIKeyboardTypeURL, Qt::ImhUrlCharactersOnly},
        {Manager::KeyTextFieldUIKeyboardTypeNumberPad, Qt::ImhDigitsOnly},
        {Manager::KeyTextFieldUIKeyboardTypePhonePad, Qt::ImhDialableCharactersOnly},
        {Manager::KeyTextFieldUIKeyboardTypeNamePhonePad, Qt::ImhNone},
        {Manager::KeyTextFieldUIKeyboardTypeEmailAddress, Qt::ImhEmailCharactersOnly},
    };
    Qt::InputMethodHints hints =
        keyboards.value(entry.value(Manager::KeyTextFieldUIKeyboardType).toString(), Qt::ImhNone);
    hints.setFlag(Qt::ImhNoPredictiveText, !entry.value(Manager::KeyTextFieldAutocorrection, true).toBool());
    hints.setFlag(Qt::ImhNoAutoUppercase, !entry.value(Manager::KeyTextFieldAutocapitalize, true).toBool());
    hints.setFlag(Qt::ImhSensitiveData, entry.value(Manager::KeyTextFieldUITextContentType) ==
                                            Manager::KeyTextFieldUITextContentTypePassword);
    return hints;
}

} // namespace

QList<Manager::Section> Manager::filterDescription(const QVariantList &entries, const ObjectPointer &helper) {
    QList<Section> sections;
    for (const QVariant &element : entries) {
        const QVariantMap entry = element.toMap();
        if (!isIncluded(entry, helper))
            continue;
        const bool isGroup = typeOf(entry) == CellTypeGroupSpecifier;
        if (isGroup || sections.isEmpty())
            sections.append(Section{isGroup ? entry : QVariantMap(), {}});
        if (!isGroup)
            sections.last().rows.append(entry);
    }
    return sections;
}

QStringList Manager::titlesForMultiValueDescription(const QVariantMap &entry) {
    QStringList titles = entry.value(KeyMultiValueTitles).toStringList();
    if (entry.value(KeyMultiValueTitlesFormatter) != MultiValueTitlesFormatterDateComponent)
        return titles;
    const QVariantList values = entry.value(KeyMultiValueValues).toList();
    for (qsizetype i = 0; i < titles.size() && i < values.size(); ++i)
        if (titles[i].isEmpty())
            titles[i] = NumberText::duration(values[i].toDouble(), 1);
    return titles;
}

QVariant Manager::valueOrSelectorReturnValueForValue(
    const QVariant &value, const ObjectPointer &helper, const KTUISettingsHelper::Call &call) {
    if (!isText(value) || !value.toString().startsWith(TextSelectorPrefix))
        return value;
    const auto methods = std::dynamic_pointer_cast<KTUISettingsHelper>(helper);
    return methods ? methods->callMethod(value.toString().mid(TextSelectorPrefix.size()), call) : QVariant();
}

void Manager::setCellsDescriptionAndHelperFromFile(const QString &name) {
    setCellsDescriptionAndHelperFiltering(settingsDescriptionFromFile(name));
}

void Manager::setCellsDescriptionAndHelperFiltering(const QVariantMap &description) {
    if (const auto helper = ClassRegistry::shared().make(description.value(BaseKeyHelperClass).toString()))
        m_helper = helper;
    const QString file = description.value(KeyChildPaneFile).toString();
    if (!description.contains(BaseKeyPreferenceSpecifiers) && !file.isEmpty()) {
        QVariantMap other = settingsDescriptionFromFile(file);
        // A file that only names another one might lead back to itself.
        other.remove(KeyChildPaneFile);
        setCellsDescriptionAndHelperFiltering(other);
        return;
    }
    setCellsDescriptionFiltering(description.value(BaseKeyPreferenceSpecifiers).toList());
}

void Manager::setCellsDescriptionFiltering(const QVariantList &entries) {
    m_sections = filterDescription(entries, m_helper);
}

QVariantMap Manager::descriptionForRowAtIndexPath(const IndexPath &path) const {
    return m_sections.value(path.section).rows.value(path.row);
}

QString Manager::textFor(const QVariantMap &entry, const QString &key) const {
    const QString text = entry.value(key).toString();
    return text.isEmpty() ? QString()
                          : valueOrSelectorReturnValueForValue(localizedText(text), m_helper).toString();
}

QVariant Manager::currentValueForKey(const QString &key) const {
    if (const auto changed = m_defaults->constFind(key); changed != m_defaults->constEnd())
        return *changed;
    return m_loadsUnknownValues ? Defaults::standard().value(key) : QVariant();
}

QVariant Manager::valueForEntry(const QVariantMap &entry) {
    const QString key = entry.value(KeyKey).toString();
    QVariant value = currentValueForKey(key);
    if (!value.isValid() && !key.isEmpty() && !m_defaults->contains(key)) {
        value = valueOrSelectorReturnValueForValue(entry.value(KeyDefaultValue), m_helper);
        if (value.isValid())
            m_defaults->insert(key, value);
    }
    return value;
}

qsizetype Manager::Choices::indexOf(const QVariant &value) const {
    auto found = std::find_if(values.begin(), values.end(),
        [&](const QVariant &candidate) { return valuesEqual(candidate, value); });
    // Settings read a number's text as that number.
    if (found == values.end() && value.isValid())
        found = std::find_if(values.begin(), values.end(),
            [&](const QVariant &candidate) { return candidate.toString() == value.toString(); });
    return found == values.end() ? -1 : found - values.begin();
}

Manager::Choices Manager::choicesForEntry(const QVariantMap &entry) const {
    QVariantMap resolved = entry;
    for (const QString &key : {KeyMultiValueValues, KeyMultiValueTitles})
        resolved[key] = valueOrSelectorReturnValueForValue(entry.value(key), m_helper);
    return {resolved.value(KeyMultiValueValues).toList(), titlesForMultiValueDescription(resolved)};
}

// The table

int Manager::numberOfRows(TableView *, int section) {
    return int(m_sections.value(section).rows.size());
}

QVariant Manager::elementForRow(TableView *, const IndexPath &path) {
    const QVariantMap entry = descriptionForRowAtIndexPath(path);
    return QStringList{typeOf(entry), entry.value(KeyKey).toString(), entry.value(KeyTitle).toString()};
}

QString Manager::titleForHeader(TableView *, int section) {
    return textFor(m_sections.value(section).group, KeyTitle);
}

QString Manager::titleForFooter(TableView *, int section) {
    const QVariantMap group = m_sections.value(section).group;
    return textFor(group, m_isExampleEdited && group.contains(KeyGroupEditingFooterText)
                              ? KeyGroupEditingFooterText
                              : KeyGroupFooterText);
}

bool Manager::canEditRow(TableView *, const IndexPath &path) {
    const QString type = typeOf(descriptionForRowAtIndexPath(path));
    return type != CellTypeChildPaneSpecifier && type != CellTypeViewControllerSpecifier &&
           type != CellTypeMultiValueSpecifier;
}

bool Manager::shouldHighlightRow(TableView *, const IndexPath &path) {
    const QVariantMap entry = descriptionForRowAtIndexPath(path);
    return !hasControl(entry) && typeOf(entry) != CellTypeLabelSpecifier && isOn(entry);
}

bool Manager::isOn(const QVariantMap &entry) const {
    const QVariant enabled = entry.value(KeyEnabled, true);
    if (!isText(enabled))
        return enabled.toBool();
    const auto methods = std::dynamic_pointer_cast<KTUISettingsHelper>(m_helper);
    return methods && methods->callMethod(enabled.toString()).toBool();
}

TableViewCell *Manager::cellForRow(TableView *table, const IndexPath &path) {
    const QVariantMap entry = descriptionForRowAtIndexPath(path);
    const QString type = typeOf(entry);
    // A slider keeps its cell, since it may be of a class of its own.
    const bool isSlider = type == CellTypeSliderSpecifier;
    auto *cell = table->dequeue<KTUIDetailTableViewCell>(
        u"DetailTableViewCell"_s + (isSlider ? entry.value(KeyKey).toString() : QString()));
    cell->setDelegate(sharedFrom(this));
    cell->setInfo(entry);
    cell->setName(textFor(entry, KeyTitle));
    cell->setNameSize(nameWidth);
    cell->setTextColor(Theme::Color::SecondaryLabel);
    cell->setValueColor(Theme::Color::Label);
    cell->setValueAlignment(Qt::AlignRight);
    cell->setValueEnabled(true);
    cell->setAccessory(TableViewCell::Accessory::None);
    cell->setEditingAccessory(TableViewCell::Accessory::None);
    cell->setAccessibleRole(shouldHighlightRow(table, path) ? QAccessible::Button : QAccessible::ListItem);

    if (isSlider) {
        setUpSlider(cell, entry);
    } else if (type == CellTypeToggleSwitchSpecifier) {
        cell->setToggle(valueForEntry(entry).toBool());
    } else if (type == CellTypeTextFieldSpecifier) {
        setUpTextField(table, cell, entry);
    } else if (type == CellTypeChildPaneSpecifier || type == CellTypeViewControllerSpecifier) {
        setUpOpeningRow(cell, textForOpeningEntry(entry));
    } else if (type == CellTypeMultiValueSpecifier) {
        const Choices choices = choicesForEntry(entry);
        const QString title = choices.titles.value(choices.indexOf(valueForEntry(entry)));
        setUpOpeningRow(cell, title.isEmpty() ? u""_s : localizedText(title));
    } else {
        cell->setType(KTUIDetailTableViewCell::Type::Plain);
        if (type == CellTypeButtonSpecifier)
            cell->setTextColor(isOn(entry) ? Theme::Color::Accent : Theme::Color::TertiaryLabel);
        const auto methods = std::dynamic_pointer_cast<KTUISettingsHelper>(m_helper);
        if (type == CellTypeLabelSpecifier && methods && entry.contains(KeyLabelSelector)) {
            const QVariant value =
                methods->callMethod(entry.value(KeyLabelSelector).toString(), {cell, m_defaults});
            QString name = cell->name();
            if (const qsizetype place = name.indexOf(u"%@"_s); place >= 0)
                name.replace(place, 2, value.toString());
            cell->setName(name);
        }
    }
    if (hasControl(entry))
        m_shownValues[entry.value(KeyKey).toString()] = valueOf(cell);
    return cell;
}

void Manager::setUpSlider(KTUIDetailTableViewCell *cell, const QVariantMap &entry) {
    if (cell->type() != KTUIDetailTableViewCell::Type::Slider) {
        const auto named =
            ClassRegistry::shared().make<KTUISliderClass>(entry.value(KeySliderClass).toString());
        if (named) {
            cell->setSlider(named->newSlider());
        } else if (entry.contains(KeySliderMarkers)) {
            auto *slider = new KTUISliderWithMarks;
            slider->setMarkStyle(KTUISliderWithMarks::MarkStyle::Tick);
            cell->setSlider(slider);
        }
    }
    const QVariant value = valueForEntry(entry);
    cell->setSliderMaxValue(entry.value(KeySliderMaximumValue, 1).toDouble());
    cell->setSliderMinValue(entry.value(KeySliderMinimumValue, 0).toDouble());
    cell->setSliderContinuous(entry.value(KeySliderContinuous, true).toBool());
    cell->setSliderValue(value.toDouble());
    if (auto *slider = dynamic_cast<KTUISliderWithMarks *>(cell->slider())) {
        auto marks = make<KTNSSortedArray>();
        const QVariantList positions = entry.value(KeySliderMarkers).toList();
        for (const QVariant &position : positions)
            marks->addObject(position.toDouble());
        slider->setMarks(marks);
    }
}

void Manager::setUpTextField(TableView *table, KTUIDetailTableViewCell *cell, const QVariantMap &entry) {
    const QString key = entry.value(KeyKey).toString();
    const bool isKnown =
        !m_loadsUnknownValues || m_defaults->contains(key) || Defaults::standard().isKnown(key);
    if (!isKnown)
        loadSecret(table, key);
    cell->setValueEnabled(isKnown);
    cell->setString(isKnown ? restingText(cell, entry) : QString());
    auto *field = cell->rightTF();
    field->setInputMethodHints(inputHints(entry));
    field->setEchoMode(entry.value(KeyTextFieldSecure).toBool() ? QLineEdit::Password : QLineEdit::Normal);
    field->setPlaceholderText(textFor(entry, KeyTextFieldPlaceholder));
}

QString Manager::restingText(KTUIDetailTableViewCell *cell, const QVariantMap &entry) {
    const QString value = valueForEntry(entry).toString();
    const auto methods = std::dynamic_pointer_cast<KTUISettingsHelper>(m_helper);
    const QString example = entry.value(KeyTextFieldExample).toString();
    return methods && !example.isEmpty() ? methods->callMethod(example, {cell, m_defaults}).toString()
                                         : value;
}

void Manager::setExampleEdited(KTUIDetailTableViewCell *cell, bool isEdited) {
    m_isExampleEdited = isEdited;
    showNotes(cell->tableView());
}

/// They come and go below the rows. What is pressed stays below the mouse until it was let go.
void Manager::showNotes(const QPointer<TableView> &table) {
    constexpr double PressInterval = 0.05;
    m_notes = MainLoop::shared().after(
        QGuiApplication::mouseButtons() == Qt::NoButton ? 0 : PressInterval, [this, table] {
            if (table && QGuiApplication::mouseButtons() != Qt::NoButton)
                showNotes(table);
            else if (table)
                table->reloadData();
        });
}

/// Once: while the user doesn't unlock it, the row stays empty and can't be changed.
void Manager::loadSecret(TableView *table, const QString &key) {
    if (m_askedSecrets.contains(key))
        return;
    m_askedSecrets.insert(key);
    DispatchQueue::global()->async([key, shown = QPointer(table)] {
        Defaults::standard().value(key);
        MainLoop::shared().post([shown] {
            if (shown)
                shown->reloadData();
        });
    });
}

void Manager::setUpOpeningRow(KTUIDetailTableViewCell *cell, const QString &value) {
    if (value.isNull())
        cell->setType(KTUIDetailTableViewCell::Type::Plain);
    else
        cell->setString(value);
    cell->setValueEnabled(false);
    cell->setAccessory(TableViewCell::Accessory::Disclosure);
    cell->setEditingAccessory(TableViewCell::Accessory::Disclosure);
}

QString Manager::textForOpeningEntry(const QVariantMap &entry) const {
    QVariant value;
    const QString className = entry.value(KeyChildPaneClass).toString();
    if (const auto screen = std::dynamic_pointer_cast<KTUISettingsCustomViewController>(
            KT_controllerWithIdentifier(className))) {
        return screen->descriptionForSetting(entry, *m_defaults);
    } else if (const QVariant key = entry.value(KeyChildPaneDescriptionKey); !key.toString().isEmpty()) {
        value = key.toString().startsWith(TextSelectorPrefix)
                    ? valueOrSelectorReturnValueForValue(key, m_helper, {nullptr, m_defaults})
                    : currentValueForKey(key.toString());
    } else {
        return {};
    }
    if (entry.value(KeyChildPaneDescriptionIsBoolean).toBool() && isNumber(value))
        return localizedText(value.toBool() ? u"Yes"_s : u"No"_s);
    return isText(value) || isNumber(value) ? value.toString() : u""_s;
}

// What rows do

void Manager::didSelectRow(TableView *table, const IndexPath &path) {
    const QVariantMap entry = descriptionForRowAtIndexPath(path);
    const QString type = typeOf(entry);
    table->deselectRow(path, true);
    if (type == CellTypeViewControllerSpecifier) {
        openController(entry);
    } else if (type == CellTypeChildPaneSpecifier) {
        openChildPane(entry);
    } else if (type == CellTypeMultiValueSpecifier) {
        openChoices(table, entry);
    } else if (type == CellTypeButtonSpecifier) {
        pressButton(dynamic_cast<KTUIDetailTableViewCell *>(table->cellForRow(path)), entry);
    }
}

void Manager::openScreenForKey(const QString &key) {
    const std::function<QVariantMap(const QVariantMap &)> find = [&](const QVariantMap &entry) {
        if (typeOf(entry) == CellTypeViewControllerSpecifier && entry.value(KeyKey) == key)
            return entry;
        for (const QVariant &inner : entry.value(BaseKeyPreferenceSpecifiers).toList())
            if (const QVariantMap found = find(inner.toMap()); !found.isEmpty())
                return found;
        return QVariantMap();
    };
    for (const Section &section : std::as_const(m_sections))
        for (const QVariantMap &row : section.rows)
            if (const QVariantMap entry = find(row); !entry.isEmpty())
                return openController(entry);
}

void Manager::push(const std::shared_ptr<ViewController> &controller, const QVariantMap &entry) {
    controller->setTitle(textFor(entry, KeyTitle));
    if (const auto delegate = m_delegate.lock())
        delegate->descriptionBasedTableViewManagerAsksPushViewController(this, controller, true);
}

void Manager::openController(const QVariantMap &entry) {
    const auto controller = KT_controllerWithIdentifier(entry.value(KeyChildPaneClass).toString());
    if (!controller)
        return;
    if (auto *screen = dynamic_cast<KTUISettingsCustomViewController *>(controller.get())) {
        screen->setDefaults(m_defaults);
        screen->editSetting(entry, m_helper);
    }
    push(controller, entry);
}

void Manager::openChildPane(const QVariantMap &entry) {
    const auto screen = make<KTUISettingsViewController>();
    screen->setDefaults(m_defaults);
    screen->editSetting(entry, m_helper);
    push(screen, entry);
}

void Manager::openChoices(TableView *table, const QVariantMap &entry) {
    const Choices choices = choicesForEntry(entry);
    const auto selector = make<KTUIValueSelectorController>(table->style());
    selector->setValues(choices.values);
    selector->setTitles(choices.titles);
    selector->setIndexForSelectedValue(choices.indexOf(valueForEntry(entry)));
    selector->setDelegate(sharedFrom(this));
    m_openEntry = entry;
    push(selector, entry);
}

void Manager::valueSelectorControllerDidSelectValue(
    KTUIValueSelectorController *selector, const QVariant &value) {
    setValueForEntry(value, m_openEntry, nullptr);
    selector->disappear();
}

void Manager::valueSelectorControllerDidCancel(KTUIValueSelectorController *selector) {
    selector->disappear();
}

void Manager::pressButton(KTUIDetailTableViewCell *cell, const QVariantMap &entry) {
    const auto methods = std::dynamic_pointer_cast<KTUISettingsHelper>(m_helper);
    const auto run = [methods, cell = QPointer(cell), values = m_defaults, entry] {
        if (methods)
            methods->callMethod(entry.value(KeyButtonSelector).toString(), {cell, values});
    };
    if (!entry.value(KeyButtonConfirm).toBool()) {
        run();
        return;
    }
    QString question = textFor(entry, KeyButtonConfirmTitle);
    if (question.isEmpty())
        question = textFor(entry, KeyTitle) + u'?';
    using Alert = KTUIAlertControllerManager;
    const auto alert = Alert::alertControllerWithTitle(
        question, textFor(entry, KeyButtonConfirmMessage), Alert::Style::ActionSheet);
    const auto handler = [run](const Alert::Action &) { run(); };
    const QString destructive = textFor(entry, KeyButtonConfirmDestructive);
    QString accept = textFor(entry, KeyButtonConfirmAccept);
    if (accept.isEmpty() && destructive.isEmpty())
        accept = localizedText(u"OkButtonTitle"_s);
    if (!accept.isEmpty())
        alert->addActionWithTitle(accept, AlertAction::Style::Default, handler);
    if (!destructive.isEmpty())
        alert->addActionWithTitle(destructive, AlertAction::Style::Destructive, handler);
    alert->addCancelActionWithTitle(textFor(entry, KeyButtonConfirmCancel));
    alert->presentFromViewController(nullptr, cell);
}

// What the user enters

void Manager::endEditing(TableView *table) {
    for (QWidget *widget = table->focusWidget(); widget && widget != table; widget = widget->parentWidget()) {
        auto *cell = dynamic_cast<KTUIEditableTableViewCell *>(widget);
        if (cell && cell->isInlineEditing()) {
            cell->stopEditing();
            return;
        }
    }
}

void Manager::cellDidChange(KTUIEditableTableViewCell *cell) {
    if (auto *detail = dynamic_cast<KTUIDetailTableViewCell *>(cell))
        takeValueOfCell(detail);
}

void Manager::cellDidBeginEditing(KTUIEditableTableViewCell *cell) {
    auto *detail = dynamic_cast<KTUIDetailTableViewCell *>(cell);
    const QVariantMap entry = detail ? detail->info().toMap() : QVariantMap();
    if (!entry.contains(KeyTextFieldExample))
        return;
    detail->setString(valueForEntry(entry).toString());
    m_shownValues[entry.value(KeyKey).toString()] = detail->string();
    setExampleEdited(detail, true);
}

void Manager::cellDidEndEditing(KTUIEditableTableViewCell *cell) {
    auto *detail = dynamic_cast<KTUIDetailTableViewCell *>(cell);
    if (!detail)
        return;
    takeValueOfCell(detail);
    const QVariantMap entry = detail->info().toMap();
    if (typeOf(entry) != CellTypeTextFieldSpecifier)
        return;
    // What was typed may have been corrected, or be no value at all.
    detail->setString(restingText(detail, entry));
    m_shownValues[entry.value(KeyKey).toString()] = detail->string();
    if (entry.contains(KeyTextFieldExample))
        setExampleEdited(detail, false);
}

void Manager::takeValueOfCell(KTUIDetailTableViewCell *cell) {
    const QVariantMap entry = cell->info().toMap();
    if (!hasControl(entry))
        return;
    const QVariant value = valueOf(cell);
    QVariant &shown = m_shownValues[entry.value(KeyKey).toString()];
    if (value == shown)
        return;
    shown = value;
    setValueForEntry(value, entry, cell);
}

void Manager::setValueForEntry(
    const QVariant &value, const QVariantMap &entry, KTUIDetailTableViewCell *cell) {
    const QVariant before = valueForEntry(entry);
    const QVariant next = typeOf(entry) == CellTypeTextFieldSpecifier
                              ? typedValue(value.toString(), entry.value(KeyDefaultValue), before)
                              : value;
    if (!next.isValid() || valuesEqual(next, before))
        return;
    m_defaults->insert(entry.value(KeyKey).toString(), next);
    const auto methods = std::dynamic_pointer_cast<KTUISettingsHelper>(m_helper);
    const QString method = entry.value(KeyOnValueChangedSelector).toString();
    if (methods && !method.isEmpty())
        methods->callMethod(method, {cell, m_defaults});
}
