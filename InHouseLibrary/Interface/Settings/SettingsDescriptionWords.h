#pragma once

#include <QString>

/// The words of settings descriptions, which are property lists. For descriptions that code makes.
struct SettingsDescriptionWords {
    // What a description holds.
    static inline const QString BaseKeyHelperClass = u"HelperClass"_s;
    static inline const QString BaseKeyPreferenceSpecifiers = u"PreferenceSpecifiers"_s;

    // The types of entries.
    static inline const QString CellTypeGroupSpecifier = u"PSGroupSpecifier"_s;
    static inline const QString CellTypeToggleSwitchSpecifier = u"PSToggleSwitchSpecifier"_s;
    static inline const QString CellTypeSliderSpecifier = u"PSSliderSpecifier"_s;
    static inline const QString CellTypeTextFieldSpecifier = u"PSTextFieldSpecifier"_s;
    static inline const QString CellTypeMultiValueSpecifier = u"PSMultiValueSpecifier"_s;
    static inline const QString CellTypeButtonSpecifier = u"PSButtonSpecifier"_s;
    static inline const QString CellTypeLabelSpecifier = u"PSLabelSpecifier"_s;
    static inline const QString CellTypeChildPaneSpecifier = u"PSChildPaneSpecifier"_s;
    static inline const QString CellTypeViewControllerSpecifier = u"PSViewControllerSpecifier"_s;

    // What an entry of any type may hold.
    static inline const QString KeyType = u"Type"_s;
    static inline const QString KeyTitle = u"Title"_s;
    static inline const QString KeyKey = u"Key"_s;
    static inline const QString KeyDefaultValue = u"DefaultValue"_s;
    static inline const QString KeyCondition = u"Condition"_s;
    /// Without it, the row is there but can't be pressed: a boolean, or the name of the helper's method.
    static inline const QString KeyEnabled = u"Enabled"_s;
    static inline const QString KeyMinimumOSVersion = u"MinimumOSVersion"_s;
    static inline const QString KeyGroupFooterText = u"FooterText"_s;
    /// The same, but only while a text with an example is being edited.
    static inline const QString KeyGroupEditingFooterText = u"EditingFooterText"_s;
    static inline const QString KeyOnValueChangedSelector = u"OnValueChanged"_s;

    // Buttons and labels.
    static inline const QString KeyButtonSelector = u"Selector"_s;
    static inline const QString KeyLabelSelector = u"Selector"_s;
    static inline const QString KeyButtonConfirm = u"Confirm"_s;
    static inline const QString KeyButtonConfirmTitle = u"ConfirmTitle"_s;
    static inline const QString KeyButtonConfirmMessage = u"ConfirmMessage"_s;
    static inline const QString KeyButtonConfirmCancel = u"ConfirmCancel"_s;
    static inline const QString KeyButtonConfirmDestructive = u"ConfirmDestructive"_s;
    static inline const QString KeyButtonConfirmAccept = u"ConfirmAccept"_s;

    // Rows that open something.
    static inline const QString KeyChildPaneClass = u"Class"_s;
    static inline const QString KeyChildPaneFile = u"File"_s;
    static inline const QString KeyChildPaneDescriptionKey = u"DescriptionKey"_s;
    static inline const QString KeyChildPaneDescriptionIsBoolean = u"DescriptionIsBoolean"_s;

    // Choices of one value.
    static inline const QString KeyMultiValueValues = u"Values"_s;
    static inline const QString KeyMultiValueTitles = u"Titles"_s;
    static inline const QString KeyMultiValueTitlesFormatter = u"TitlesFormatter"_s;
    static inline const QString MultiValueTitlesFormatterDateComponent = u"DateComponentFormatter"_s;

    // Sliders.
    static inline const QString KeySliderMinimumValue = u"MinimumValue"_s;
    static inline const QString KeySliderMaximumValue = u"MaximumValue"_s;
    static inline const QString KeySliderContinuous = u"Continuous"_s;
    static inline const QString KeySliderMarkers = u"Markers"_s;
    static inline const QString KeySliderClass = u"SliderClass"_s;

    // Text fields.
    static inline const QString KeyTextFieldAutocorrection = u"Autocorrection"_s;
    static inline const QString KeyTextFieldAutocapitalize = u"Autocapitalize"_s;
    static inline const QString KeyTextFieldSecure = u"Secure"_s;
    /// The helper's method whose answer stands there until the text is edited.
    static inline const QString KeyTextFieldExample = u"Example"_s;
    static inline const QString KeyTextFieldPlaceholder = u"Placeholder"_s;
    static inline const QString KeyTextFieldUIKeyboardType = u"UIKeyboardType"_s;
    static inline const QString KeyTextFieldUIKeyboardTypeDefault = u"UIKeyboardTypeDefault"_s;
    static inline const QString KeyTextFieldUIKeyboardTypeASCIICapable = u"UIKeyboardTypeASCIICapable"_s;
    static inline const QString KeyTextFieldUIKeyboardTypeNumbersAndPunctuation =
        u"UIKeyboardTypeNumbersAndPunctuation"_s;
    static inline const QString KeyTextFieldUIKeyboardTypeURL = u"UIKeyboardTypeURL"_s;
    static inline const QString KeyTextFieldUIKeyboardTypeNumberPad = u"UIKeyboardTypeNumberPad"_s;
    static inline const QString KeyTextFieldUIKeyboardTypePhonePad = u"UIKeyboardTypePhonePad"_s;
    static inline const QString KeyTextFieldUIKeyboardTypeNamePhonePad = u"UIKeyboardTypeNamePhonePad"_s;
    static inline const QString KeyTextFieldUIKeyboardTypeEmailAddress = u"UIKeyboardTypeEmailAddress"_s;
    static inline const QString KeyTextFieldUITextContentType = u"UITextContentType"_s;
    static inline const QString KeyTextFieldUITextContentTypeUsername = u"UITextContentTypeUsername"_s;
    static inline const QString KeyTextFieldUITextContentTypePassword = u"UITextContentTypePassword"_s;

    // A text that begins so stands for what the helper's method answers.
    static inline const QString TextSelectorPrefix = u"@selector:"_s;
};
