/*
 * Leads a selector screen from outside: it holds the values, the selection and the options, hands
 * them to the screen once there is one, and gives the result to a completion. The screen reports
 * each edit as a delegate call; the coordinator applies it to its own list and sends the whole
 * list back. The completion is used up by its first call, whether through a choice, a cancel, the
 * finish or the destructor. The editable variant adds a value being edited and keeps the latest
 * choice at the front of the list.
 */
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorCoordinator.h"

#include "InHouseLibrary/Interface/Lists/KTUITextSelectorViewController.h"
#include "Platform/Kernel/ClassRegistry.h"

using Coordinator = KTUIValueSelectorCoordinator;
using EditableCoordinator = KTUIEditableValueSelectorCoordinator;

void Coordinator::init(const Controller &presenter, const QVariantList &values,
    const QVariantList &selectedValues, Completion completion) {
    KTUIControllerCoordinator::init(presenter, QString());
    m_values = values;
    m_selectedValues = selectedValues;
    m_completion = std::move(completion);
}

Coordinator::~KTUIValueSelectorCoordinator() {
    // Whoever waits for an answer gets one even if the coordinator is dropped early. An empty
    // optional means that nothing was chosen, unlike an empty list.
    informCompletionWithValues({});
}

Coordinator::Controller Coordinator::makeController() {
    return KT_controllerWithIdentifier(controllerIdentifier());
}

// Null while there is no controller or when it is of another type. The setters below then only
// store their option, and setupController passes it on later.
std::shared_ptr<Coordinator::Screen> Coordinator::valueSelectorController() const {
    return std::dynamic_pointer_cast<Screen>(controller());
}

void Coordinator::setupController(const Controller &) {
    const auto screen = valueSelectorController();
    if (!screen)
        return;
    screen->setValues(m_values);
    screen->setSelectedValues(m_selectedValues);
    screen->setDelegate(sharedFrom(this));
    screen->setAllowsMultipleSelection(m_allowsMultiple);
    screen->setConfirmsSingleSelection(m_confirmsSingle);
    screen->setCanEditValues(m_canEdit);
    screen->setCanMoveValues(m_canMove);
}

void Coordinator::finishCoordinator() {
    KTUIControllerCoordinator::finishCoordinator();
    informCompletionWithValues({});
}

void Coordinator::informCompletionWithValues(const std::optional<QVariantList> &values) {
    // The member is emptied before the call, so a completion that finishes or releases the
    // coordinator doesn't run a second time.
    if (const auto completion = std::exchange(m_completion, {}))
        completion(values);
}

void Coordinator::setAllowsMultipleSelection(bool allows) {
    m_allowsMultiple = allows;
    if (const auto screen = valueSelectorController())
        screen->setAllowsMultipleSelection(allows);
}

void Coordinator::setConfirmsSingleSelection(bool confirms) {
    m_confirmsSingle = confirms;
    if (const auto screen = valueSelectorController())
        screen->setConfirmsSingleSelection(confirms);
}

void Coordinator::setCanEditValues(bool can) {
    m_canEdit = can;
    if (const auto screen = valueSelectorController())
        screen->setCanEditValues(can);
}

void Coordinator::setCanMoveValues(bool can) {
    m_canMove = can;
    if (const auto screen = valueSelectorController())
        screen->setCanMoveValues(can);
}

void Coordinator::setValues(const QVariantList &values) {
    // Doesn't reach the screen by itself: updateControllerWithValues does that, or the next edit
    // through showNewestValues.
    m_values = values;
    m_isModified = false;
}

void Coordinator::updateControllerWithValues() {
    if (const auto screen = valueSelectorController())
        screen->setValues(m_values);
}

void Coordinator::updateControllerWithSelection() {
    if (const auto screen = valueSelectorController())
        screen->setSelectedValues(m_selectedValues);
}

// What the user does

void Coordinator::valueSelectorControllerDidSelectValues(Screen *, const QVariantList &values) {
    informCompletionWithValues(values);
}

void Coordinator::valueSelectorControllerDidCancel(Screen *) {
    informCompletionWithValues({});
}

bool Coordinator::showNewestValues(const Screen *screen) {
    // An index from a screen with an older list may point at another value, so the edit is dropped
    // and the list refreshed. If the screen shows A, C and the list is A, B, C, removing index 1
    // would take B instead of C. The screen must therefore report an edit before changing its own
    // list.
    if (screen->values() == m_values)
        return false;
    updateControllerWithValues();
    return true;
}

void Coordinator::valueSelectorControllerUpdateValue(Screen *screen, const QVariant &value, qsizetype index) {
    if (showNewestValues(screen))
        return;
    // The index isn't checked again, since both lists are equal here. The selection holds values
    // and not indices, so the old value is looked up there and replaced as well.
    const QVariant old = std::exchange(m_values[index], value);
    m_isModified = true;
    updateControllerWithValues();
    if (const qsizetype place = m_selectedValues.indexOf(old); place >= 0) {
        m_selectedValues[place] = value;
        updateControllerWithSelection();
    }
}

void Coordinator::valueSelectorControllerInsertValue(Screen *screen, const QVariant &value, qsizetype index) {
    if (showNewestValues(screen))
        return;
    m_values.insert(index, value);
    m_isModified = true;
    updateControllerWithValues();
}

void Coordinator::valueSelectorControllerRemoveValue(Screen *screen, qsizetype index) {
    if (showNewestValues(screen))
        return;
    const QVariant value = m_values.takeAt(index);
    m_isModified = true;
    updateControllerWithValues();
    // The screen gets a new selection only if the removed value was part of it.
    if (m_selectedValues.removeOne(value))
        updateControllerWithSelection();
}

void Coordinator::valueSelectorControllerMoveValue(Screen *screen, qsizetype from, qsizetype to) {
    if (showNewestValues(screen) || from == to)
        return;
    m_values.move(from, to);
    m_isModified = true;
    updateControllerWithValues();
}

// An edited value

void EditableCoordinator::init(const Controller &presenter, const QVariantList &suggestions,
    const QVariant &initialValue, ValueCompletion completion) {
    // A cancel and an empty choice both reach the caller as an invalid value. The list goes along
    // only if it was modified, so the caller knows when to store it.
    KTUIValueSelectorCoordinator::init(presenter, suggestions, {},
        // Also called while it goes, when only the base is left.
        [base = static_cast<KTUIValueSelectorCoordinator *>(this), completion = std::move(completion)](
            const std::optional<QVariantList> &chosen) {
            if (completion)
                completion(chosen ? chosen->value(0) : QVariant(),
                    base->isValuesModified() ? std::optional(base->values()) : std::nullopt);
        });
    m_editedValue = initialValue;
    setConfirmsSingleSelection(true);
    setCanEditValues(true);
}

void EditableCoordinator::setupController(const Controller &controller) {
    KTUIValueSelectorCoordinator::setupController(controller);
    setEditedValue(m_editedValue);
}

QVariant EditableCoordinator::editedValue() const {
    // What the screen holds is newer than m_editedValue, which changes only through init and
    // setEditedValue.
    const auto screen = std::dynamic_pointer_cast<KTUIEditableValueSelectorViewController>(controller());
    return screen ? screen->editedValue() : m_editedValue;
}

void EditableCoordinator::setEditedValue(const QVariant &value) {
    m_editedValue = value;
    if (const auto screen = std::dynamic_pointer_cast<KTUIEditableValueSelectorViewController>(controller()))
        screen->setEditedValue(value);
}

void EditableCoordinator::valueSelectorControllerDidChangeSelectedValues(
    Screen *screen, const QVariantList &chosen) {
    if (chosen.isEmpty())
        return;
    // The answer is ignored on purpose: once the screen is up to date, the insert or move below
    // isn't dropped as an edit of an old list.
    showNewestValues(screen);
    const qsizetype index = values().indexOf(chosen.front());
    // The latest choice goes to the front. From a, b, c, choosing c gives c, a, b and choosing a
    // new d gives d, a, b, c. Choosing a moves nothing and leaves the list unmodified.
    if (index < 0)
        valueSelectorControllerInsertValue(screen, chosen.front(), 0);
    else
        valueSelectorControllerMoveValue(screen, index, 0);
    KTUIValueSelectorCoordinator::valueSelectorControllerDidChangeSelectedValues(screen, chosen);
}

void registerValueSelectors() {
    // Factories are registered, so no screen is built here.
    const auto add = [](const QString &identifier, ClassRegistry::Factory factory) {
        ClassRegistry::shared().add(identifier, std::move(factory), KTUIControllerPurpose);
    };
    add(u"KTUIValueSelectorViewController"_s, [] { return make<KTUIValueSelectorViewController>(); });
    add(u"KTUIEditableValueSelectorViewController"_s,
        [] { return make<KTUIEditableValueSelectorViewController>(); });
    add(u"KTUITextSelectorViewController"_s, [] { return make<KTUITextSelectorViewController>(); });
}
