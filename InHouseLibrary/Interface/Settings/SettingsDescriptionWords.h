#pragma once

#include <QString>

/// The words of settings descriptions, which are property lists. For descriptions that code makes.
struct SettingsDescriptionWords {
    // What a description holds.
    static inline const QString BaseKeyHelperClass = QStringLiteral("HelperClass");
    static inline const QString BaseKeyPreferenceSpecifiers = QStringLiteral("PreferenceSpecifiers");

    // The types of entries.
    static inline const QString CellTypeGroupSpecifier = QStringLiteral("PSGroupSpecifier");
    static inline const QString CellTypeToggleSwitchSpecifier = QStringLiteral("PSToggleSwitchSpecifier");
    static inline const QString CellTypeSliderSpecifier = QStringLiteral("PSSliderSpecifier");
    static inline const QString CellTypeTextFieldSpecifier = QStringLiteral("PSTextFieldSpecifier");
    static inline const QString CellTypeMultiValueSpecifier = QStringLiteral("PSMultiValueSpecifier");
    static inline const QString CellTypeButtonSpecifier = QStringLiteral("PSButtonSpecifier");
    static inline const QString CellTypeLabelSpecifier = QStringLiteral("PSLabelSpecifier");
    static inline const QString CellTypeChildPaneSpecifier = QStringLiteral("PSChildPaneSpecifier");
    static inline const QString CellTypeViewControllerSpecifier = QStringLiteral("PSViewControllerSpecifier");

    // What an entry of any type may hold.
    static inline const QString KeyType = QStringLiteral("Type");
    static inline const QString KeyTitle = QStringLiteral("Title");
    static inline const QString KeyKey = QStringLiteral("Key");
    static inline const QString KeyDefaultValue = QStringLiteral("DefaultValue");
    static inline const QString KeyCondition = QStringLiteral("Condition");
    static inline const QString KeyMinimumOSVersion = QStringLiteral("MinimumOSVersion");
    static inline const QString KeyGroupFooterText = QStringLiteral("FooterText");
    static inline const QString KeyOnValueChangedSelector = QStringLiteral("OnValueChanged");

    // Buttons and labels.
    static inline const QString KeyButtonSelector = QStringLiteral("Selector");
    static inline const QString KeyLabelSelector = QStringLiteral("Selector");
    static inline const QString KeyButtonConfirm = QStringLiteral("Confirm");
    static inline const QString KeyButtonConfirmTitle = QStringLiteral("ConfirmTitle");
    static inline const QString KeyButtonConfirmCancel = QStringLiteral("ConfirmCancel");
    static inline const QString KeyButtonConfirmDestructive = QStringLiteral("ConfirmDestructive");
    static inline const QString KeyButtonConfirmAccept = QStringLiteral("ConfirmAccept");

    // Rows that open something.
    static inline const QString KeyChildPaneClass = QStringLiteral("Class");
    static inline const QString KeyChildPaneFile = QStringLiteral("File");
    static inline const QString KeyChildPaneDescriptionKey = QStringLiteral("DescriptionKey");
    static inline const QString KeyChildPaneDescriptionIsBoolean = QStringLiteral("DescriptionIsBoolean");

    // Choices of one value.
    static inline const QString KeyMultiValueValues = QStringLiteral("Values");
    static inline const QString KeyMultiValueTitles = QStringLiteral("Titles");
    static inline const QString KeyMultiValueTitlesFormatter = QStringLiteral("TitlesFormatter");
    static inline const QString MultiValueTitlesFormatterDateComponent =
        QStringLiteral("DateComponentFormatter");

    // Sliders.
    static inline const QString KeySliderMinimumValue = QStringLiteral("MinimumValue");
    static inline const QString KeySliderMaximumValue = QStringLiteral("MaximumValue");
    static inline const QString KeySliderContinuous = QStringLiteral("Continuous");
    static inline const QString KeySliderMarkers = QStringLiteral("Markers");
    static inline const QString KeySliderClass = QStringLiteral("SliderClass");

    // Text fields.
    static inline const QString KeyTextFieldAutocorrection = QStringLiteral("Autocorrection");
    static inline const QString KeyTextFieldAutocapitalize = QStringLiteral("Autocapitalize");
    static inline const QString KeyTextFieldSecure = QStringLiteral("Secure");
    static inline const QString KeyTextFieldPlaceholder = QStringLiteral("Placeholder");
    static inline const QString KeyTextFieldUIKeyboardType = QStringLiteral("UIKeyboardType");
    static inline const QString KeyTextFieldUIKeyboardTypeDefault = QStringLiteral("UIKeyboardTypeDefault");
    static inline const QString KeyTextFieldUIKeyboardTypeASCIICapable =
        QStringLiteral("UIKeyboardTypeASCIICapable");
    static inline const QString KeyTextFieldUIKeyboardTypeNumbersAndPunctuation =
        QStringLiteral("UIKeyboardTypeNumbersAndPunctuation");
    static inline const QString KeyTextFieldUIKeyboardTypeURL = QStringLiteral("UIKeyboardTypeURL");
    static inline const QString KeyTextFieldUIKeyboardTypeNumberPad =
        QStringLiteral("UIKeyboardTypeNumberPad");
    static inline const QString KeyTextFieldUIKeyboardTypePhonePad = QStringLiteral("UIKeyboardTypePhonePad");
    static inline const QString KeyTextFieldUIKeyboardTypeNamePhonePad =
        QStringLiteral("UIKeyboardTypeNamePhonePad");
    static inline const QString KeyTextFieldUIKeyboardTypeEmailAddress =
        QStringLiteral("UIKeyboardTypeEmailAddress");
    static inline const QString KeyTextFieldUITextContentType = QStringLiteral("UITextContentType");
    static inline const QString KeyTextFieldUITextContentTypeUsername =
        QStringLiteral("UITextContentTypeUsername");
    static inline const QString KeyTextFieldUITextContentTypePassword =
        QStringLiteral("UITextContentTypePassword");

    // A text that begins so stands for what the helper's method answers.
    static inline const QString TextSelectorPrefix = QStringLiteral("@selector:");
};
