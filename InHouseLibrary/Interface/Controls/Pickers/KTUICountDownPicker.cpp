#include "InHouseLibrary/Interface/Controls/Pickers/KTUICountDownPicker.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Controls/Pickers/PickerField.h"

#include <QHBoxLayout>
#include <QSpinBox>

namespace {
class TwoDigits : public QSpinBox {
protected:
    QString textFromValue(int value) const override { return u"%1"_s.arg(value, 2, 10, QChar('0')); }
};
} // namespace

KTUICountDownPicker::KTUICountDownPicker(QWidget *parent)
    : QWidget(parent) {
    const std::array names{localizedText(u"PickerHours"_s), localizedText(u"PickerMinutes"_s),
        localizedText(u"PickerSeconds"_s)};
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(8, 4, 8, 4);
    row->addStretch();
    for (size_t i = 0; i < 3; ++i) {
        m_boxes[i] = new TwoDigits;
        m_boxes[i]->setWrapping(i > 0);
        m_boxes[i]->setAccessibleName(names[i]);
        m_fields[i] = new PickerField(m_boxes[i], Qt::Vertical);
        row->addWidget(m_fields[i]);
    }
    row->addStretch();
    setCounts(24, 60, 60);
}

void KTUICountDownPicker::setCounts(int hours, int minutes, int seconds) {
    const double chosen = countDownDuration();
    m_boxes[0]->setMaximum(std::max(hours - 1, 0));
    m_boxes[1]->setMaximum(std::max(minutes - 1, 0));
    m_boxes[2]->setMaximum(std::max(seconds - 1, 0));
    m_fields[0]->setVisible(hours > 0);
    setCountDownDuration(chosen);
}

void KTUICountDownPicker::setMaxCountDownDuration(double seconds) {
    const int longest = std::max(int(seconds), 0);
    if (longest < 60)
        setCounts(0, 1, longest + 1);
    else if (longest < 3600)
        setCounts(0, longest / 60 + 1, 60);
    else
        setCounts(longest / 3600 + 1, 60, 60);
}

double KTUICountDownPicker::countDownDuration() const {
    return (m_boxes[0]->value() * 60.0 + m_boxes[1]->value()) * 60 + m_boxes[2]->value();
}

void KTUICountDownPicker::setCountDownDuration(double seconds) {
    const int hours = m_boxes[0]->maximum(), minutes = m_boxes[1]->maximum(), rest = m_boxes[2]->maximum();
    const int longest = (hours * 60 + minutes) * 60 + rest;
    const int duration = int(std::clamp(seconds, 0.0, double(longest)));
    m_boxes[0]->setValue(duration / 3600);
    m_boxes[1]->setValue(hours > 0 ? duration / 60 % 60 : duration / 60);
    m_boxes[2]->setValue(duration % 60);
}
