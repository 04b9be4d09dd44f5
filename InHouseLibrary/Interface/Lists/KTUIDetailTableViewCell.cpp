/*
 * Shows a form row's name beside one value that can be typed, picked, switched or slid. The row's
 * type decides which child control is visible; updateControls() and updateField() bring controls,
 * text and accessible name in line with the stored state, and layoutContent() places them. Link
 * carries events of the text field and the picker back to the cell. Both kinds of editing finish
 * in endEditing(), which takes over the picker's value, closes it, sends a change still waiting
 * and then tells the delegate. Slider and switch report a change at once instead.
 */
#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Controllers/KTUIDatePickerController.h"
#include "InHouseLibrary/Interface/Controls/KTUITextField.h"
#include "InHouseLibrary/Interface/Images/KTUIImageUtilities.h"
#include "Platform/Formats/DatePattern.h"
#include "Platform/Interface/ActivityIndicator.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Icon.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Interface/Slider.h"
#include "Platform/Interface/Switch.h"
#include "Platform/Interface/TableView.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Interface/Window.h"

#include <QFontMetricsF>
#include <QStyle>

#include <cmath>
#include <numeric>

namespace {
constexpr int ColumnGap = 12, LeastSliderWidth = 120;
// Controls need room for their focus ring, text fields leave some beside the text.
constexpr int RingMargin = 4, TextMargin = 2;
constexpr double ChangeDelay = 0.5;

QString textOf(Date date) {
    static const DatePattern pattern =
        DatePattern::styled(DatePattern::Style::Medium, DatePattern::Style::Short);
    return pattern.text(date);
}

/// For narrow windows.
QString shortTextOf(Date date) {
    static const DatePattern pattern =
        DatePattern::styled(DatePattern::Style::Medium, DatePattern::Style::None);
    return pattern.text(date);
}

// Drops fractions and doesn't wrap the hours: 3661.9 becomes 01:01:01, and 90000 becomes 25:00:00.
QString textOfDuration(double duration) {
    const auto seconds = qint64(duration);
    const auto digits = [](qint64 number) { return u"%1"_s.arg(number, 2, 10, QChar(u'0')); };
    return digits(seconds / 3600) + u':' + digits(seconds / 60 % 60) + u':' + digits(seconds % 60);
}

/// In place of the row's chevron, while what it opens stands below it.
class ChevronDown : public QWidget {
public:
    ChevronDown() { setAttribute(Qt::WA_TransparentForMouseEvents); }
    QSize sizeHint() const override { return {14, 14}; }

protected:
    void paintEvent(QPaintEvent *) override {
        QPainter painter(this);
        Icon::draw(painter, u"chevron-down"_s, rect(), Theme::color(Theme::Color::TertiaryLabel));
    }
};
} // namespace

/// Hears the text field and the picker.
class KTUIDetailTableViewCell::Link : public TextFieldDelegate, public KTUIDatePickerControllerDelegate {
public:
    explicit Link(KTUIDetailTableViewCell *cell)
        : m_cell(cell) {}

    bool textFieldShouldBeginEditing(TextField *) override {
        const auto delegate = m_cell->delegate();
        // The same field also shows dates, durations and "Yes" or "No", so types other than Text
        // are turned down here. The delegate is asked last, once nothing else stands against
        // typing.
        return m_cell->m_type == Type::Text && m_cell->m_isValueEnabled &&
               (!delegate || delegate->cellShouldBeginEditing(m_cell));
    }
    void textFieldDidBeginEditing(TextField *) override {
        m_cell->setIsInlineEditing(true);
        if (const auto delegate = m_cell->delegate())
            delegate->cellDidBeginEditing(m_cell);
    }
    void textFieldDidEndEditing(TextField *) override { m_cell->endEditing(true); }
    void textFieldDidChange(TextField *) override { m_cell->textDidChange(); }
    bool textFieldShouldReturn(TextField *field) override {
        // The keyboard goes back to the rows.
        if (auto *table = m_cell->tableView())
            table->setFocus(Qt::OtherFocusReason);
        else
            field->endEditing();
        return true;
    }

    void datePickerControllerDidCancel(KTUIDatePickerController *) override { m_cell->endEditing(false); }
    void datePickerControllerDidPickDate(KTUIDatePickerController *, Date date) override {
        // The picked value is stored first, so endEditing() needn't take it from the picker again.
        // The delegate hears of it through cellDidEndEditing(), not cellDidChange().
        m_cell->setDate(date);
        m_cell->endEditing(false);
    }
    void datePickerControllerDidPickTimer(KTUIDatePickerController *, double seconds) override {
        m_cell->setTime(seconds);
        m_cell->endEditing(false);
    }

private:
    KTUIDetailTableViewCell *m_cell;
};

/// Leaves presses to the row until it has an action.
class KTUIDetailTableViewCell::MiddleImage : public Control {
public:
    explicit MiddleImage(QWidget *parent)
        : Control(parent) {
        setAction({}, {});
        addHandler(PrimaryAction, [this] {
            // Calls a copy, because the action may itself lead to setAction(), which would
            // otherwise destroy the function while it runs.
            if (const auto action = m_action)
                action();
        });
    }
    void setAction(const QString &name, std::function<void()> action) {
        m_action = std::move(action);
        setAccessibleName(name);
        setAttribute(Qt::WA_TransparentForMouseEvents, !m_action);
        setFocusPolicy(m_action ? Qt::TabFocus : Qt::NoFocus);
    }
    QImage image;

protected:
    void paintEvent(QPaintEvent *) override {
        QPainter painter(this);
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
        // layoutContent() makes the widget larger than the picture's place by this margin on each
        // side; taking it off again leaves the ring room without shifting the picture.
        const QRectF box = QRectF(rect()).adjusted(RingMargin, RingMargin, -RingMargin, -RingMargin);
        const QSizeF size = KTUIImageUtilities::sizeThatFits(box.size(), image);
        const QRectF place(box.topLeft() + KTUIImageUtilities::originOfFittingSize(size, box.size()), size);
        painter.drawImage(place, image);
        if (const QColor over = overlay(); over.alpha() > 0 && m_action)
            painter.fillRect(place, over);
        if (state() & Focused)
            drawFocusRing(painter, place, 0);
    }

private:
    std::function<void()> m_action;
};

KTUIDetailTableViewCell::KTUIDetailTableViewCell(Type type, QWidget *parent)
    : KTUIEditableTableViewCell(parent)
    , m_link(std::make_shared<Link>(this)) {
    setTextStyle(Theme::TextStyle::Name);
    setTextColor(Theme::Color::SecondaryLabel);
    // Comes before setType(), because updateControls() and what it calls use the field without
    // checking for it.
    setRightTF(new KTUITextField);
    m_field->setClearButtonMode(TextField::ViewMode::WhileEditing);
    setType(type);
}

KTUIDetailTableViewCell::~KTUIDetailTableViewCell() {
    m_link.reset();
    // Nobody would answer to it.
    if (m_pickerController && isInlineEditing())
        m_pickerController->disappear(false);
}

// Controls are made when a type first needs them and then kept, hidden, for later. They have to
// exist before m_type changes, because updateField() and layoutContent() use the control of the
// current type without a check.
void KTUIDetailTableViewCell::setType(Type type) {
    if (type == Type::Slider && !m_slider)
        setSlider(new Slider);
    if (type == Type::Switch && !m_switch) {
        m_switch = new Switch(this);
        m_switch->setAccessibleName(name());
        m_switch->addHandler(Control::ValueChanged, [this] { switchMoved(); });
    }
    if (type == Type::Activity && !m_activity) {
        m_activity = new ActivityIndicator(this);
        m_activity->setAccessibleName(name());
    }
    if (std::exchange(m_type, type) == type)
        return;
    if (m_activity)
        type == Type::Activity ? m_activity->startAnimating() : m_activity->stopAnimating();
    updateControls();
}

// A switch row borrows the field for its "Yes" or "No" while the switch itself is hidden.
bool KTUIDetailTableViewCell::showsField() const {
    return m_type == Type::Text || opensPicker() || (m_type == Type::Switch && !isEditionEnabled());
}

void KTUIDetailTableViewCell::updateControls() {
    const bool isEditable = isEditionEnabled();
    // Typing depends on the value being enabled, not on the table being edited; switch and slider
    // need isEditionEnabled(), which asks for both unless editing outside that state is allowed.
    const bool canType = m_type == Type::Text && m_isValueEnabled;
    m_field->setVisible(showsField());
    // What can't be typed into is a part of the row.
    m_field->setAttribute(Qt::WA_TransparentForMouseEvents, !canType);
    m_field->setFocusPolicy(canType ? Qt::TabFocus : Qt::NoFocus);
    if (m_switch) {
        m_switch->setVisible(m_type == Type::Switch && isEditable);
        m_switch->setOn(m_toggle);
    }
    if (m_slider) {
        m_slider->setVisible(m_type == Type::Slider);
        m_slider->setEnabled(isEditable);
    }
    if (m_activity)
        m_activity->setVisible(m_type == Type::Activity);
    updateField();
    layoutContent(contentRect());
    update();
}

/// Whatever says the value in words.
void KTUIDetailTableViewCell::updateField() {
    if (m_type == Type::Date) {
        // Without a date, the row invites to choose one if the user may, and shows a dash
        // otherwise. Text that was typed or set isn't touched by this method.
        setFieldText(m_date ? textOf(*m_date) : m_isValueEnabled ? localizedText(u"PickerChoose"_s) : u"-"_s);
        m_field->setShorterText(m_date ? shortTextOf(*m_date) : QString());
    }
    if (m_type == Type::Time)
        setFieldText(m_time == 0 ? u"-"_s : textOfDuration(m_time));
    else if (m_type == Type::Switch)
        setFieldText(localizedText(m_toggle ? u"Yes"_s : u"No"_s));
    const bool isPicking = m_type == Type::Date && isInlineEditing();
    m_field->setTextColor(isPicking ? Theme::Color::Accent : m_valueColor);

    // A screen reader hears name and value as one phrase. A field whose echo mode hides its text
    // adds nothing, so that text isn't read out, and empty parts are dropped so that no lone comma
    // remains.
    QStringList parts{name()};
    if (m_type == Type::Slider)
        parts << m_slider->accessibleValue();
    else if (m_type != Type::Plain && m_type != Type::Activity && m_field->echoMode() == QLineEdit::Normal)
        parts << m_field->text();
    parts.removeAll(QString());
    setAccessibleName(parts.join(u", "_s));
}

// The text's width decides how much room the name gets, so a changed text needs a new layout; an
// equal one leaves field and layout alone.
void KTUIDetailTableViewCell::setFieldText(const QString &text) {
    if (m_field->text() == text)
        return;
    m_field->setText(text);
    layoutContent(contentRect());
}

void KTUIDetailTableViewCell::setName(const QString &name) {
    setText(name);
    for (QWidget *control : std::initializer_list<QWidget *>{m_field, m_switch, m_slider, m_activity}) {
        if (control)
            control->setAccessibleName(name);
    }
    updateControls();
}

void KTUIDetailTableViewCell::setNameSize(double size) {
    m_nameSize = size;
    layoutContent(contentRect());
}

// Measures in the font that layoutContent() uses for names, so the result suits setNameSize():
// names 80 and 130 wide with a least of 100 give 130, and an empty list gives the least.
int KTUIDetailTableViewCell::nameSizeFor(const QStringList &names, int least) {
    const QFontMetrics metrics(Theme::font(Theme::TextStyle::Name));
    return std::accumulate(names.begin(), names.end(), least, [&metrics](int width, const QString &name) {
        return std::max(width, metrics.horizontalAdvance(name));
    });
}

void KTUIDetailTableViewCell::setNameAlignRight(bool isAtEnd) {
    m_isNameAtEnd = isAtEnd;
    setTextAlignment(isAtEnd ? Qt::AlignRight : Qt::AlignLeft);
    layoutContent(contentRect());
}

QString KTUIDetailTableViewCell::string() const {
    return m_field->text();
}

void KTUIDetailTableViewCell::setString(const QString &string) {
    setType(Type::Text);
    setFieldText(string);
    updateField();
}

std::optional<Date> KTUIDetailTableViewCell::date() const {
    // m_date outlives a change of type, so the type has to be checked before it is handed out.
    return m_type == Type::Date ? m_date : std::nullopt;
}

void KTUIDetailTableViewCell::setDate(std::optional<Date> date) {
    // Stored before setType(), whose update already shows the value. When the row is a date row
    // already, setType() returns early, so updateField() below has to show it. A picker that
    // stands open follows a new date, but keeps its own when the date is cleared.
    m_date = date;
    setType(Type::Date);
    if (m_pickerController && date && isInlineEditing())
        m_pickerController->datePicker()->datePicker()->setDate(*date);
    updateField();
}

void KTUIDetailTableViewCell::setTime(double seconds) {
    m_time = seconds;
    setType(Type::Time);
    if (m_pickerController && isInlineEditing())
        m_pickerController->datePicker()->setCountDownDuration(seconds);
    updateField();
}

void KTUIDetailTableViewCell::setToggle(bool isOn) {
    m_toggle = isOn;
    setType(Type::Switch);
    // Needed although updateControls() does the same: setType() doesn't get that far when the row
    // already has this type.
    m_switch->setOn(isOn);
    updateField();
}

double KTUIDetailTableViewCell::sliderValue() const {
    // Reads the member rather than calling slider(), which would make a slider and change the
    // row's type.
    return m_slider ? m_slider->value() : 0;
}

double KTUIDetailTableViewCell::sliderMinValue() const {
    return m_slider ? m_slider->minimumValue() : 1;
}

double KTUIDetailTableViewCell::sliderMaxValue() const {
    return m_slider ? m_slider->maximumValue() : 1;
}

void KTUIDetailTableViewCell::setSliderValue(double value) {
    slider()->setValue(value);
    // Reads back what the slider holds, so the direction of the next drag is judged from where it
    // stands and not from the number asked for.
    m_previousSliderValue = m_slider->value();
    updateField();
}

void KTUIDetailTableViewCell::setSliderMinValue(double value) {
    slider()->setMinimumValue(value);
}

void KTUIDetailTableViewCell::setSliderMaxValue(double value) {
    slider()->setMaximumValue(value);
}

void KTUIDetailTableViewCell::setSliderContinuous(bool isContinuous) {
    // Set before slider() is called, because that may make the slider, and setSlider() reads this
    // flag for its step.
    m_isSliderContinuous = isContinuous;
    slider()->setStep(isContinuous ? 0 : 1);
}

Switch *KTUIDetailTableViewCell::rightSwitch() {
    setType(Type::Switch);
    return m_switch;
}

Slider *KTUIDetailTableViewCell::slider() {
    setType(Type::Slider);
    return m_slider;
}

// Takes ownership, and leaves the row's type as it is. The old slider goes with deleteLater(), so
// that the exchange can also happen while one of its handlers runs.
void KTUIDetailTableViewCell::setSlider(Slider *slider) {
    if (slider == m_slider)
        return;
    if (m_slider)
        m_slider->deleteLater();
    m_slider = slider;
    slider->setParent(this);
    slider->setAccessibleName(name());
    slider->setStep(m_isSliderContinuous ? 0 : 1);
    slider->setStops([this](double value) {
        if (m_isSliderContinuous)
            return value;
        // Keeps the raw value of the drag, not the whole number it led to. Comparing raw values
        // tells the direction even while the slider stands still on one number.
        const double previous = std::exchange(m_previousSliderValue, value);
        return steppedValue(value, previous, m_slider->value());
    });
    slider->addHandler(Control::ValueChanged, [this] { sliderMoved(); });
    updateControls();
}

double KTUIDetailTableViewCell::steppedValue(double value, double previousValue, double before) {
    const double whole = std::floor(value);
    if (value >= whole + 0.1 && value > previousValue)
        return whole + 1;
    if (value <= whole + 0.9 && value < previousValue)
        return whole;
    if (value < whole + 0.1 || value > whole + 0.9)
        return std::round(value);
    return before;
}

void KTUIDetailTableViewCell::sliderMoved() {
    updateField();
    sendChange();
}

void KTUIDetailTableViewCell::switchMoved() {
    // m_toggle is what the cell goes by, and updateControls() writes it back to the switch;
    // without this copy, the user's change would be undone there.
    m_toggle = m_switch->isOn();
    updateField();
    sendChange();
}

void KTUIDetailTableViewCell::setValueAlignment(Qt::Alignment alignment) {
    m_valueAlignment = alignment;
    m_field->setAlignment(alignment);
    layoutContent(contentRect());
}

void KTUIDetailTableViewCell::setValueColor(Theme::Color color) {
    m_valueColor = color;
    updateField();
}

void KTUIDetailTableViewCell::setMiddleImage(const QImage &image) {
    // Clearing a picture that was never there makes no widget; one that exists is hidden and keeps
    // its action for the next picture.
    if (image.isNull() && !m_middleImage)
        return;
    if (!m_middleImage)
        m_middleImage = new MiddleImage(this);
    m_middleImage->image = image;
    m_middleImage->setVisible(!image.isNull());
    m_middleImage->update();
    layoutContent(contentRect());
}

void KTUIDetailTableViewCell::setMiddleImageAction(const QString &name, std::function<void()> action) {
    if (!m_middleImage) {
        m_middleImage = new MiddleImage(this);
        // The action may be set before the picture; until setMiddleImage() brings one, there is
        // nothing to show or press.
        m_middleImage->hide();
    }
    m_middleImage->setAction(name, std::move(action));
}

void KTUIDetailTableViewCell::setMiddleImageAtEnd(bool isAtEnd) {
    m_isImageAtEnd = isAtEnd;
    layoutContent(contentRect());
}

// The old field's text isn't carried over: a text row shows what the new field holds, while dates,
// durations and switch words are written again by updateControls(). Other settings, such as the
// clear button, are the new field's own.
void KTUIDetailTableViewCell::setRightTF(TextField *field) {
    if (field == m_field)
        return;
    if (m_field) {
        m_field->hide();
        m_field->deleteLater();
    }
    m_field = field;
    field->setParent(this);
    // Link is put in only where no delegate is, so a field's own one isn't displaced; it then has
    // to pass events on to textFieldDelegate(), or the cell won't learn of typing.
    if (!field->delegate())
        field->setDelegate(m_link);
    field->setAccessibleName(name());
    field->setAlignment(m_valueAlignment);
    updateControls();
}

std::shared_ptr<TextFieldDelegate> KTUIDetailTableViewCell::textFieldDelegate() const {
    return m_link;
}

void KTUIDetailTableViewCell::setValueEnabled(bool isEnabled) {
    m_isValueEnabled = isEnabled;
    updateControls();
}

void KTUIDetailTableViewCell::setValueReadOnly(bool isReadOnly) {
    m_field->setReadOnly(isReadOnly);
}

void KTUIDetailTableViewCell::setAllowsEditionInNonEditingState(bool allows) {
    m_allowsEditionInNonEditingState = allows;
    updateControls();
}

void KTUIDetailTableViewCell::setEditing(bool isEditing, bool animated) {
    if (isEditing == this->isEditing())
        return;
    // The base class goes first, because updateControls() asks isEditing() through
    // isEditionEnabled().
    KTUIEditableTableViewCell::setEditing(isEditing, animated);
    updateControls();
}

void KTUIDetailTableViewCell::setIsInlineEditing(bool isEditing) {
    KTUIEditableTableViewCell::setIsInlineEditing(isEditing);
    // Only a date row that has a disclosure mark turns it downwards. The comparison with the
    // present accessory view keeps repeated calls from making another chevron.
    const bool isUnfolded = isEditing && m_type == Type::Date && accessory() == Accessory::Disclosure;
    if (m_type == Type::Date && isUnfolded != bool(accessoryView()))
        setAccessoryView(isUnfolded ? new ChevronDown : nullptr);
    updateField();
}

void KTUIDetailTableViewCell::prepareForReuse() {
    // Comes first, so that a change still waiting and the end of editing reach the delegate while
    // info() still tells which row they belong to. Type, values and whether the value is enabled
    // aren't reset here, so the next row has to set what differs.
    stopEditing();
    m_info = {};
    setValueReadOnly(false);
    m_valueColor = Theme::Color::Label;
    KTUIEditableTableViewCell::prepareForReuse();
    updateField();
}

void KTUIDetailTableViewCell::stopEditing() {
    endEditing(true);
}

// With `takesOver`, an open picker's present value becomes the row's, as when editing is stopped
// from outside. Without it the row's value stays: the picker was cancelled, or its choice is
// stored already. A second call does nothing, since editing is over by then.
void KTUIDetailTableViewCell::endEditing(bool takesOver) {
    if (!isInlineEditing())
        return;
    const bool hasPicker = m_pickerController && m_pickerController->isAppeared();
    if (takesOver && hasPicker) {
        if (m_type == Type::Date)
            setDate(m_pickerController->datePicker()->datePicker()->date());
        else if (m_type == Type::Time)
            setTime(m_pickerController->datePicker()->countDownDuration());
    }
    // Cleared before field and picker are told to finish: the field reports its end through Link,
    // which calls endEditing() again, and that call has to return at the check above.
    setIsInlineEditing(false);
    if (hasPicker)
        m_pickerController->disappear();
    // Ending the field's editing runs other code, which may delete the cell; from here on, members
    // are used only if it still exists.
    const QPointer self(this);
    m_field->endEditing();
    if (self)
        sendPendingChange();
    if (const auto listener = self ? delegate() : nullptr)
        listener->cellDidEndEditing(this);
}

void KTUIDetailTableViewCell::textDidChange() {
    updateField();
    // Typing on while the timer runs doesn't start it anew, so the delegate also hears of changes
    // during steady typing and not only after a pause.
    if (!m_changeTimer.isValid())
        m_changeTimer = MainLoop::shared().after(ChangeDelay, [this] { sendChange(); });
}

void KTUIDetailTableViewCell::sendChange() {
    if (const auto listener = delegate())
        listener->cellDidChange(this);
}

// Never later than the end of editing, when the cell may already stand for another row.
void KTUIDetailTableViewCell::sendPendingChange() {
    if (!m_changeTimer.isValid())
        return;
    // Stopped before sending, so that the timer doesn't report the same change a second time.
    m_changeTimer.invalidate();
    sendChange();
}

bool KTUIDetailTableViewCell::beginEditing() {
    // The delegate isn't asked here for text, because the field asks Link, which does so. Whether
    // it agreed shows in isEditing().
    if (m_type == Type::Text) {
        m_field->beginEditing();
        return m_field->isEditing();
    }
    const auto listener = delegate();
    if (!opensPicker() || !m_isValueEnabled || (listener && !listener->cellShouldBeginEditing(this)))
        return false;
    presentDatePicker();
    return true;
}

bool KTUIDetailTableViewCell::activate(const std::optional<QPoint> &place) {
    // A tap counts where the value stands; beside it, the row is meant.
    if (place)
        return opensPicker() && m_field->geometry().contains(*place) && beginEditing();
    // Without a place, as when the row is activated other than by a tap, an editable switch is
    // flipped and other rows begin editing if their type and the delegate allow it.
    if (m_type != Type::Switch || !isEditionEnabled())
        return beginEditing();
    m_switch->activate();
    return true;
}

const std::shared_ptr<KTUIDatePickerController> &KTUIDetailTableViewCell::datePickerController() {
    if (!m_pickerController) {
        m_pickerController = make<KTUIDatePickerController>();
        m_pickerController->setDelegate(m_link);
    }
    return m_pickerController;
}

void KTUIDetailTableViewCell::presentDatePicker() {
    const auto *window = Window::around(this);
    const auto presenter = window ? window->topViewController() : nullptr;
    const auto &controller = datePickerController();
    // Without a window or a presenter nothing changes, and a picker already open isn't filled
    // anew, which would discard what the user has set in it.
    if (!presenter || controller->isAppeared())
        return;
    auto *picker = controller->datePicker();
    picker->setDisplayTimerPicker(m_type != Type::Date);
    // A row without a date starts the picker at the present moment. m_date stays empty until a
    // date is picked or endEditing() takes over the one the picker shows.
    if (m_type == Type::Date)
        picker->datePicker()->setDate(m_date.value_or(Date::now()));
    else if (m_type == Type::Time)
        picker->setCountDownDuration(m_time);
    setIsInlineEditing(true);
    controller->presentation()->setAnchor(this);
    presenter->present(controller);
}

int KTUIDetailTableViewCell::heightForWidth(int width) const {
    const int height = KTUIEditableTableViewCell::heightForWidth(width);
    return showsField() ? std::max(height, m_field->sizeHint().height()) : height;
}

// Reckons from left to right throughout; place() mirrors each finished rectangle for right-to-left
// layouts. The name's column comes first, then the picture, and the value gets what remains.
void KTUIDetailTableViewCell::layoutContent(const QRect &content) {
    const auto place = [&](const QRect &rect) {
        return QStyle::visualRect(layoutDirection(), content, rect);
    };
    const QFont nameFont = Theme::font(Theme::TextStyle::Name),
                valueFont = Theme::font(Theme::TextStyle::Value);
    const double valueWidth = QFontMetricsF(valueFont).horizontalAdvance(m_field->displayText()) + 2;
    // What the value needs at least; a long name is cut off before that.
    int least = 0;
    if (m_type == Type::Slider)
        least = LeastSliderWidth;
    else if (m_type == Type::Switch && !showsField())
        least = m_switch->sizeHint().width();
    else if (m_type == Type::Activity)
        least = m_activity->sizeHint().width();
    else if (showsField())
        least = std::min(content.width() / 2, int(valueWidth));

    const double nameWidth =
        std::ceil(name().isEmpty() ? 0 : QFontMetricsF(nameFont).horizontalAdvance(name()));
    const int gap = least > 0 ? ColumnGap : 0;
    // In a content 300 wide, with a value that needs 62 and the column at 100, a name of 80 gets
    // 100 and the value starts at 112. A name of 250 is cut to 300 - 62 - 12 = 226, and the value
    // starts at 238 with just its 62.
    const int column =
        std::clamp(int(std::max(m_nameSize, nameWidth)), 0, std::max(content.width() - least - gap, 0));
    m_nameRect = place({content.left(), content.top(), column, content.height()});
    int left = content.left() + (column > 0 ? column + ColumnGap : 0), right = content.right() + 1;

    // The picture's place is three by two with 5 free above and below: a content 44 high gives 51
    // by 34.
    const int imageHeight = std::max(content.height() - 10, 0), imageWidth = imageHeight * 3 / 2;
    const bool hasImage = m_middleImage && !m_middleImage->image.isNull();
    const auto placeImage = [&](int imageLeft) {
        m_middleImage->setGeometry(place({imageLeft, content.top() + 5, imageWidth, imageHeight})
                                       .adjusted(-RingMargin, -RingMargin, RingMargin, RingMargin));
    };
    if (hasImage) {
        // The picture takes its width and a gap from the side it stands on, so `left` and `right`
        // then bound the value alone.
        placeImage(m_isImageAtEnd ? right - imageWidth : left);
        (m_isImageAtEnd ? right : left) += (m_isImageAtEnd ? -1 : 1) * (imageWidth + ColumnGap);
    }
    QRect value(left, content.top(), std::max(right - left, 0), content.height());
    // Enlarged texts that are too long to stand side by side stand one below the other where there is room.
    const double nameHeight = QFontMetricsF(nameFont).height(),
                 valueHeight = QFontMetricsF(valueFont).height();
    // Only enlarged text is stacked, and only if the name is cut off or the value lacks room, and
    // both lines fit: with lines of 30 each, the content has to be at least 60 high.
    const bool isStacked = Theme::textScale() > 1 && showsField() && nameWidth > 0 &&
                           (column < nameWidth || value.width() < valueWidth) &&
                           content.height() >= nameHeight + valueHeight;
    if (isStacked) {
        // Both begin at the start, so a picture between them goes to the end.
        if (hasImage && !m_isImageAtEnd) {
            placeImage(right - imageWidth);
            right -= imageWidth + ColumnGap;
        }
        // Starting at the content's own edge gives back the room that name column and picture took
        // at the front; `right` still leaves out a picture at the end.
        const int start = content.left(), width = std::max(right - start, 0);
        const int top = content.top() + int(content.height() - nameHeight - valueHeight) / 2;
        m_nameRect = place({start, top, width, int(nameHeight)});
        value = {start, top + int(nameHeight), width, int(valueHeight) + 1};
    }
    m_field->setAlignment(isStacked ? Qt::AlignLeft : m_valueAlignment);
    // Wider than the value by the margin the field keeps beside its text, so the text itself lines
    // up with the value's edges.
    m_field->setGeometry(place(value.adjusted(-TextMargin, 0, TextMargin, -1)));
    // While editing, the font keeps its full size instead of being fitted to the text. The 2 taken
    // off the width matches the 2 added to valueWidth above.
    const QFont fitting = isInlineEditing()
                              ? valueFont
                              : fittingTitleFont(valueFont, m_field->displayText(), value.width() - 2);
    if (fitting != m_field->font())
        m_field->setFont(fitting);
    if (m_slider) {
        const int height = std::min(m_slider->sizeHint().height(), value.height());
        // Without a name, the slider's own text begins the row.
        const int before = nameWidth > 0 ? RingMargin : 0;
        // Reaches past the value's edges by the ring's margin, so the track and not its focus ring
        // lines up with them.
        m_slider->setGeometry(place({value.left() - before, value.top() + (value.height() - height) / 2,
            value.width() + before + RingMargin, height}));
    }
    // The margin pushes a control outwards to make up for its ring: a switch 50 wide in a content
    // that ends at 300 goes from 254 to 304.
    const auto placeAtEnd = [&](QWidget *control, int margin) {
        if (!control)
            return;
        const QSize size = control->sizeHint();
        control->setGeometry(place({content.right() + 1 - size.width() + margin,
            content.top() + (content.height() - size.height()) / 2, size.width(), size.height()}));
    };
    placeAtEnd(m_switch, RingMargin);
    placeAtEnd(m_activity, 0);
}

void KTUIDetailTableViewCell::paintContent(QPainter &painter, const QRect &) {
    // The base class draws the name into the rectangle it is given, so it gets the column from the
    // last layoutContent() instead of the whole content, where the name would run under the value.
    KTUIEditableTableViewCell::paintContent(painter, m_nameRect);
}
