/*
 * Puts a date picker on a small screen of its own and passes the picker's answers on to a delegate
 * that is held weakly, so an owner that has gone is skipped. A flag records whether the present
 * showing has given an answer, so that leaving without one is told as a cancel.
 */
#include "InHouseLibrary/Interface/Controllers/KTUIDatePickerController.h"

#include "Platform/Interface/Presentation.h"

QWidget *KTUIDatePickerController::loadView() {
    auto *picker = new KTUIDismissableDatePicker;
    picker->setDelegate(sharedFrom(this));
    return picker;
}

void KTUIDatePickerController::preparePresentation(Presentation &presentation) {
    presentation.setStyle(Presentation::Style::Choice);
}

void KTUIDatePickerController::viewWillAppear(bool animated) {
    KTUIViewControllerOrientable::viewWillAppear(animated);
    // Without this, a screen shown again after an answer could leave without telling a cancel.
    m_hasTold = false;
    // Dates need more room than durations.
    setPreferredContentSize(view()->sizeHint());
}

void KTUIDatePickerController::viewDidDisappear(Departure departure, bool animated) {
    KTUIViewControllerOrientable::viewDidDisappear(departure, animated);
    // A covered screen is still there beneath the other one, so being covered is no decision.
    if (!m_hasTold && departure != Departure::Covered)
        datePickerDidCancel(datePicker());
}

void KTUIDatePickerController::datePickerDidCancel(KTUIDismissableDatePicker *) {
    m_hasTold = true;
    if (const auto delegate = m_delegate.lock())
        delegate->datePickerControllerDidCancel(this);
}

void KTUIDatePickerController::datePickerDidPickDate(KTUIDismissableDatePicker *, Date date) {
    m_hasTold = true;
    if (const auto delegate = m_delegate.lock())
        delegate->datePickerControllerDidPickDate(this, date);
}

void KTUIDatePickerController::datePickerDidPickTimer(KTUIDismissableDatePicker *, double seconds) {
    m_hasTold = true;
    if (const auto delegate = m_delegate.lock())
        delegate->datePickerControllerDidPickTimer(this, seconds);
}
