#pragma once

#include "InHouseLibrary/Interface/Lists/KTUIDateCell.h"
#include "InHouseLibrary/Interface/Lists/KTUIEditableTableViewCell.h"
#include "Platform/Kernel/MainLoop.h"

#include <QImage>

class ActivityIndicator;
class KTUIDatePickerController;
class Slider;
class Switch;
class TextField;
class TextFieldDelegate;

/// The row of every form: a name, and one value in the way of its type. Main thread only.
///
/// Values follow the name in a column of their own; setValueAlignment() puts them at the row's end, as
/// settings have them. Setting a value, or asking for a control, changes the type.
class KTUIDetailTableViewCell : public KTUIEditableTableViewCell, public KTUIDateCell {
public:
    enum class Type : quint64 {
        Plain,  ///< The name alone.
        Text,   ///< Can be typed into.
        Date,   ///< Opens a picker.
        Switch, ///< "Yes" or "No" while it can't be edited.
        Slider,
        Time, ///< A duration; opens a picker.
        Activity,
    };

    explicit KTUIDetailTableViewCell(Type type = Type::Plain, QWidget *parent = nullptr);
    ~KTUIDetailTableViewCell() override;

    Type type() const { return m_type; }
    void setType(Type type);

    const QString &name() const { return text(); }
    void setName(const QString &name);
    /// How wide the column of names is; a longer name takes more. 100 at first.
    double nameSize() const { return m_nameSize; }
    void setNameSize(double size);
    /// That of a column in which all of these have room, and not less than `least`.
    static int nameSizeFor(const QStringList &names, int least);
    /// The name stands at the end of its column.
    void setNameAlignRight(bool isAtEnd);

    QString string() const;
    void setString(const QString &string);
    /// None while it shows something else, and for a date row without a date.
    std::optional<Date> date() const override;
    void setDate(Date date) override { setDate(std::optional(date)); }
    void setDate(std::optional<Date> date);
    /// Seconds.
    double time() const { return m_time; }
    void setTime(double seconds);
    bool toggle() const { return m_toggle; }
    void setToggle(bool isOn);
    // Without a slider: 0, 1 and 1.
    double sliderValue() const;
    double sliderMinValue() const;
    double sliderMaxValue() const;
    void setSliderValue(double value);
    void setSliderMinValue(double value);
    void setSliderMaxValue(double value);
    /// Otherwise the slider goes by whole numbers, as it does at first.
    bool sliderContinuous() const { return m_isSliderContinuous; }
    void setSliderContinuous(bool isContinuous);

    void setValueAlignment(Qt::Alignment alignment);
    void setValueColor(Theme::Color color);
    /// Between name and value. With an action, it can be pressed; that one's name is what a screen reader
    /// says.
    void setMiddleImage(const QImage &image);
    void setMiddleImageAction(const QString &name, std::function<void()> action);
    /// Behind the value instead.
    void setMiddleImageAtEnd(bool isAtEnd);

    // The controls themselves. Those that are set belong to the cell from then on.
    TextField *rightTF() const { return m_field; }
    /// A field that has a delegate already keeps it, and tells this cell's textFieldDelegate() what it hears.
    void setRightTF(TextField *field);
    std::shared_ptr<TextFieldDelegate> textFieldDelegate() const;
    Switch *rightSwitch();
    Slider *slider();
    void setSlider(Slider *slider);

    /// Whether the user may change the value. The design's name for it, "enabled", is the widget's own; a row
    /// that opens something looks the same although its value can't be changed here.
    bool isValueEnabled() const { return m_isValueEnabled; }
    void setValueEnabled(bool isEnabled);
    /// A text that can be selected and copied, but not changed; until the cell serves another row.
    void setValueReadOnly(bool isReadOnly);
    /// Switches and sliders work only while the table is being edited, unless this is set.
    void setAllowsEditionInNonEditingState(bool allows);
    bool isEditionEnabled() const {
        return m_isValueEnabled && (isEditing() || m_allowsEditionInNonEditingState);
    }

    /// What the row stands for; forgotten when the cell serves another row.
    const QVariant &info() const { return m_info; }
    void setInfo(const QVariant &info) { m_info = info; }

    /// Where a picker for the value is shown. Made at the first call.
    const std::shared_ptr<KTUIDatePickerController> &datePickerController();
    void presentDatePicker();

    void setIsInlineEditing(bool isEditing) override;
    void stopEditing() override;
    void setEditing(bool isEditing, bool animated) override;
    void prepareForReuse() override;
    bool activate(const std::optional<QPoint> &place) override;
    int heightForWidth(int width) const override;
    /// A value that can't be changed, in a row that opens nothing.
    bool isAccessibleDisabled() const override {
        return TableViewCell::isAccessibleDisabled() ||
               (m_type != Type::Plain && !m_isValueEnabled && shownAccessory() == Accessory::None);
    }

    /// Where a slider that goes by whole numbers stands when it was dragged from one value to another.
    /// `before` is where it stood.
    static double steppedValue(double value, double previousValue, double before);

protected:
    void layoutContent(const QRect &content) override;
    void paintContent(QPainter &painter, const QRect &content) override;

private:
    class Link;
    class MiddleImage;
    bool showsField() const;
    bool opensPicker() const { return m_type == Type::Date || m_type == Type::Time; }
    bool beginEditing();
    void endEditing(bool takesOver);
    void textDidChange();
    void sendPendingChange();
    void sendChange();
    void sliderMoved();
    void switchMoved();
    void updateControls();
    void updateField();
    void setFieldText(const QString &text);

    Type m_type = Type::Plain;
    double m_nameSize = 100, m_time = 0;
    std::optional<Date> m_date;
    bool m_isNameAtEnd = false, m_isImageAtEnd = false, m_toggle = false, m_isSliderContinuous = false;
    bool m_isValueEnabled = true, m_allowsEditionInNonEditingState = false;
    double m_previousSliderValue = 0;
    Theme::Color m_valueColor = Theme::Color::Label;
    Qt::Alignment m_valueAlignment = Qt::AlignLeft;
    QVariant m_info;
    QRect m_nameRect;
    std::shared_ptr<Link> m_link;
    TextField *m_field = nullptr;
    Switch *m_switch = nullptr;
    Slider *m_slider = nullptr;
    ActivityIndicator *m_activity = nullptr;
    MiddleImage *m_middleImage = nullptr;
    std::shared_ptr<KTUIDatePickerController> m_pickerController;
    Timer m_changeTimer;
};
