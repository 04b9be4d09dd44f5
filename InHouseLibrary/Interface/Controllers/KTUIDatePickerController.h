#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"
#include "InHouseLibrary/Interface/Controls/Pickers/KTUIDismissableDatePicker.h"

class KTUIDatePickerController;

/// Hears what the user decided; also of a screen that goes without a choice, which is a cancel.
class KTUIDatePickerControllerDelegate {
public:
    virtual ~KTUIDatePickerControllerDelegate() = default;
    virtual void datePickerControllerDidCancel(KTUIDatePickerController *) = 0;
    virtual void datePickerControllerDidPickDate(KTUIDatePickerController *, Date date) = 0;
    virtual void datePickerControllerDidPickTimer(KTUIDatePickerController *, double seconds) = 0;
};

/// A small screen that is a date picker. It points at its anchor where there is room. Its owner ends it.
class KTUIDatePickerController : public KTUIViewControllerOrientable,
                                 public KTUIDismissableDatePickerDelegate {
public:
    KTUIDismissableDatePicker *datePicker() { return static_cast<KTUIDismissableDatePicker *>(view()); }
    void setDelegate(std::weak_ptr<KTUIDatePickerControllerDelegate> delegate) {
        m_delegate = std::move(delegate);
    }

    void viewWillAppear(bool animated) override;
    void viewDidDisappear(Departure departure, bool animated) override;
    void datePickerDidCancel(KTUIDismissableDatePicker *) override;
    void datePickerDidPickDate(KTUIDismissableDatePicker *, Date date) override;
    void datePickerDidPickTimer(KTUIDismissableDatePicker *, double seconds) override;

protected:
    QWidget *loadView() override;
    void preparePresentation(Presentation &presentation) override;

private:
    std::weak_ptr<KTUIDatePickerControllerDelegate> m_delegate;
    bool m_hasTold = false;
};
