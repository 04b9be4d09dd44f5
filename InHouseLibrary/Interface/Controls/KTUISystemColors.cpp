/*
 * Looks up each interface colour in the theme at the moment it is asked for, one theme entry per
 * function. Nothing is kept here: a QColor handed out earlier is a plain value and stays as it was
 * when the appearance changes, so painting code should fetch it anew.
 */
#include "InHouseLibrary/Interface/Controls/KTUISystemColors.h"

#include "Platform/Interface/Theme.h"

using Theme::Color;

QColor KTUISystemColors::labelColor() {
    return Theme::color(Color::Label);
}
QColor KTUISystemColors::secondaryLabelColor() {
    return Theme::color(Color::SecondaryLabel);
}
QColor KTUISystemColors::tertiaryLabelColor() {
    return Theme::color(Color::TertiaryLabel);
}
QColor KTUISystemColors::quaternaryLabelColor() {
    return Theme::color(Color::QuaternaryLabel);
}
QColor KTUISystemColors::separatorColor() {
    return Theme::color(Color::Separator);
}
QColor KTUISystemColors::systemFill() {
    return Theme::color(Color::Fill);
}
QColor KTUISystemColors::systemBackgroundColor() {
    return Theme::color(Color::Background);
}
QColor KTUISystemColors::secondarySystemBackgroundColor() {
    return Theme::color(Color::SecondaryBackground);
}
QColor KTUISystemColors::systemDisablingOverlayBackgroundColor() {
    return Theme::color(Color::DisablingOverlay);
}
