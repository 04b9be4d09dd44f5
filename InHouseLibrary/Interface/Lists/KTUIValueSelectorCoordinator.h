#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIControllerCoordinator.h"
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorViewController.h"

/// Lets the user choose among values, and keeps the values. The screen stays until whoever gets the answer
/// stops the coordinator.
class KTUIValueSelectorCoordinator : public KTUIControllerCoordinator,
                                     public KTUIValueSelectorCoordinatedControllerDelegate {
public:
    /// Gets the chosen values, or nothing when the user left without a choice. Called once.
    using Completion = std::function<void(const std::optional<QVariantList> &values)>;

    void init(const Controller &presenter, const QVariantList &values, const QVariantList &selectedValues,
        Completion completion);
    ~KTUIValueSelectorCoordinator() override;

    // The controller shows these at once.
    void setAllowsMultipleSelection(bool allows);
    void setConfirmsSingleSelection(bool confirms);
    void setCanEditValues(bool can);
    void setCanMoveValues(bool can);

    const QVariantList &values() const { return m_values; }
    const QVariantList &selectedValues() const { return m_selectedValues; }
    // The controller shows these when they are passed on.
    void setValues(const QVariantList &values);
    void setSelectedValues(const QVariantList &values) { m_selectedValues = values; }
    void updateControllerWithValues();
    void updateControllerWithSelection();
    /// Whether the user has changed the list.
    bool isValuesModified() const { return m_isModified; }

    void valueSelectorControllerDidSelectValues(Screen *, const QVariantList &values) override;
    void valueSelectorControllerDidCancel(Screen *) override;
    void valueSelectorControllerDidChangeSelectedValues(Screen *, const QVariantList &values) override {
        m_selectedValues = values;
    }
    void valueSelectorControllerUpdateValue(Screen *, const QVariant &value, qsizetype index) override;
    void valueSelectorControllerInsertValue(Screen *, const QVariant &value, qsizetype index) override;
    void valueSelectorControllerRemoveValue(Screen *, qsizetype index) override;
    void valueSelectorControllerMoveValue(Screen *, qsizetype from, qsizetype to) override;

protected:
    std::shared_ptr<Screen> valueSelectorController() const;
    /// Under which the class registry knows the screen.
    virtual QString controllerIdentifier() const { return u"KTUIValueSelectorViewController"_s; }
    Controller makeController() override;
    void setupController(const Controller &controller) override;
    void finishCoordinator() override;
    void informCompletionWithValues(const std::optional<QVariantList> &values);
    /// True when the screen didn't have them yet. What the user did to its rows then means others.
    bool showNewestValues(const Screen *screen);

private:
    QVariantList m_values, m_selectedValues;
    Completion m_completion;
    bool m_allowsMultiple = false, m_confirmsSingle = false, m_canEdit = false, m_canMove = false;
    bool m_isModified = false;
};

/// Lets the user edit a value, with suggestions. The chosen one moves to their top.
class KTUIEditableValueSelectorCoordinator : public KTUIValueSelectorCoordinator {
public:
    /// Gets the value, invalid without a choice; and the suggestions if they have changed.
    using ValueCompletion =
        std::function<void(const QVariant &value, const std::optional<QVariantList> &suggestions)>;

    void init(const Controller &presenter, const QVariantList &suggestions, const QVariant &initialValue,
        ValueCompletion completion);
    QVariant editedValue() const;
    void setEditedValue(const QVariant &value);

    void valueSelectorControllerDidChangeSelectedValues(Screen *, const QVariantList &values) override;

protected:
    QString controllerIdentifier() const override { return u"KTUIEditableValueSelectorViewController"_s; }
    void setupController(const Controller &controller) override;

private:
    QVariant m_editedValue;
};

/// The same with a text field.
class KTUITextSelectorCoordinator : public KTUIEditableValueSelectorCoordinator {
protected:
    QString controllerIdentifier() const override { return u"KTUITextSelectorViewController"_s; }
};

/// Makes the screens of these coordinators known.
void registerValueSelectors();
