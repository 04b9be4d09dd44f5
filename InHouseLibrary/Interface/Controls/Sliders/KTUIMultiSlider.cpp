/*
 * Lays out a row of upright sliders with one shared range, and draws value marks across them and
 * labels below. Range, images and tints are stored here and copied to each slider, so sliders
 * added later match the rest. layOut() decides from the width whether thumbs are shown. With
 * thumbs, the sliders take the mouse themselves; without, they let it through, and this control's
 * tracking methods change whichever slider is nearest. Both ways end in sliderValueChanged, which
 * tells the delegate first and then sends the event.
 */
#include "InHouseLibrary/Interface/Controls/Sliders/KTUIMultiSlider.h"

#include "Platform/Interface/Drawing.h"
#include "Platform/Kernel/Format.h"

#include <cmath>

namespace {
constexpr int SliderWidth = 30, ThumbRoom = 35, UsualRoom = 38, UsualHeight = 320, Gap = 8;

// Zero inside the rectangle, else the way to its nearest point: from (33, 104) to a rectangle
// ending at (30, 100) it's 3 across and 4 down, so 5.
double distance(const QRectF &rect, const QPointF &point) {
    const double x = std::max({rect.left() - point.x(), point.x() - rect.right(), 0.0});
    const double y = std::max({rect.top() - point.y(), point.y() - rect.bottom(), 0.0});
    return std::hypot(x, y);
}

double widthOf(const QStringList &texts, const QFont &font) {
    double widest = 0;
    for (const QString &text : texts)
        widest = std::max(widest, std::ceil(QFontMetricsF(font).horizontalAdvance(text)));
    return widest;
}
} // namespace

KTUIMultiSlider::KTUIMultiSlider(QWidget *parent)
    : Control(parent)
    , m_font(Theme::font(Theme::TextStyle::Caption)) {
    setFocusPolicy(Qt::NoFocus);
}

// The sliders.

KTUISlider *KTUIMultiSlider::createSlider() {
    return new KTUISlider(this);
}

void KTUIMultiSlider::setSliderCount(int count) {
    // Sliders go from the end, so the others keep their indexes and values. m_painted must forget
    // a slider before it's deleted, or it would hold a dangling pointer.
    while (m_sliders.size() > count) {
        m_painted.removeAll(m_sliders.last());
        delete m_sliders.takeLast();
    }
    while (m_sliders.size() < count) {
        KTUISlider *slider = createSlider();
        slider->setOrientation(Qt::Vertical);
        slider->addHandler(ValueChanged, [this, slider] { sliderValueChanged(slider); });
        m_sliders.append(slider);
        updateSliderProperties(slider);
        // Qt doesn't show a child by itself when its parent is already visible.
        slider->show();
    }
    // Setting the same texts again names the new sliders for accessibility and lays everything out
    // for the new count.
    setSliderLabelTexts(m_labelTexts);
    updateGeometry();
}

int KTUIMultiSlider::indexOfSlider(const KTUISlider *slider) const {
    const auto found = std::find(m_sliders.begin(), m_sliders.end(), slider);
    return found == m_sliders.end() ? -1 : int(found - m_sliders.begin());
}

QList<double> KTUIMultiSlider::values() const {
    QList<double> values;
    for (const KTUISlider *slider : m_sliders)
        values.append(slider->value());
    return values;
}

void KTUIMultiSlider::setValues(const QList<double> &values, bool animated) {
    // Surplus values are ignored, and sliders without a value keep theirs.
    for (qsizetype index = 0; index < std::min(values.size(), m_sliders.size()); ++index)
        m_sliders[index]->setValue(values[index], animated);
}

void KTUIMultiSlider::updateSliderProperties(KTUISlider *slider) {
    slider->setRange(m_minimum, m_maximum);
    slider->setContinuous(m_isContinuous);
    for (const auto &[place, image] : m_images)
        slider->setImage(place.first, image, place.second);
    for (const auto &[part, color] : m_tints)
        slider->setTintColor(part, color);
    slider->setThumbInvisible(m_areThumbsHidden);
    // Without thumbs, presses pass through the slider to this control, where beginTracking takes
    // them.
    slider->setAttribute(Qt::WA_TransparentForMouseEvents, m_areThumbsHidden);
}

void KTUIMultiSlider::updateAllSliderProperties() {
    for (KTUISlider *slider : std::as_const(m_sliders))
        updateSliderProperties(slider);
}

void KTUIMultiSlider::setRange(double minimum, double maximum) {
    m_minimum = minimum;
    m_maximum = maximum;
    updateAllSliderProperties();
    update();
}

void KTUIMultiSlider::setContinuous(bool isContinuous) {
    m_isContinuous = isContinuous;
    updateAllSliderProperties();
}

void KTUIMultiSlider::setImage(KTUISlider::Part part, const InterfaceImage &image, unsigned state) {
    m_images[{part, state}] = image;
    updateAllSliderProperties();
}

void KTUIMultiSlider::setTintColor(KTUISlider::Part part, const QColor &color) {
    m_tints[part] = color;
    updateAllSliderProperties();
}

void KTUIMultiSlider::sliderValueChanged(KTUISlider *slider) {
    // The delegate may delete this control, so it's checked before the event is sent.
    const QPointer self(this);
    if (m_delegate)
        m_delegate->multiSliderDidChangeValue(this, slider->value(), indexOfSlider(slider));
    if (self)
        sendEvents(ValueChanged);
}

// Labels.

void KTUIMultiSlider::setSliderLabelTexts(const QStringList &texts) {
    m_labelTexts = texts;
    // Sliders beyond the end of the list get an empty name, which also clears an older one.
    for (qsizetype index = 0; index < m_sliders.size(); ++index)
        m_sliders[index]->setAccessibleName(texts.value(index));
    layOut();
}

void KTUIMultiSlider::setCanSkipSliderLabels(bool canSkip) {
    m_canSkipLabels = canSkip;
    update();
}

void KTUIMultiSlider::setEnsureLastSliderLabel(bool ensures) {
    m_ensuresLastLabel = ensures;
    update();
}

void KTUIMultiSlider::setLabelsFont(const QFont &font) {
    m_font = font;
    layOut();
}

void KTUIMultiSlider::setValueDescriptions(const QList<KTUIMultiSliderValueDescription> &descriptions) {
    m_descriptions = descriptions;
    layOut();
}

// The marks are worked out from the range as it is now, so set the range first and call this again
// after changing it. A step that isn't positive, or a reversed range, clears the marks.
void KTUIMultiSlider::setValueDescriptions(const ValueScale &scale) {
    QList<KTUIMultiSliderValueDescription> descriptions;
    if (scale.step > 0 && m_maximum >= m_minimum) {
        // A range that the step divides has its last value too.
        const int count = int(std::floor((m_maximum - m_minimum) / scale.step + 1e-6)) + 1;
        // What the steps leave over is split between both ends. A range of 0 to 10 with step 3 has
        // 4 marks and 1 left over, so they stand at 0.5, 3.5, 6.5 and 9.5. The small addend above
        // matters for 0.3 / 0.1, which comes out just below 3 and would lose the last mark.
        const double first = ((m_maximum - m_minimum) - (count - 1) * scale.step) / 2 + m_minimum;
        double countdown = 0;
        for (int index = 0; index < count; ++index) {
            const double value = first + index * scale.step;
            const bool isHighlighted =
                scale.highlightColor.isValid() && std::abs(value - scale.highlightValue) < scale.step * 1e-6;
            QString text;
            // The countdown starts at 0, so the first mark has a text. With step 3 and textStep 6
            // it then goes 6, 3, 0, which gives every second mark one. The tolerance absorbs
            // rounding errors from the repeated subtraction.
            if (!scale.textFormat.isEmpty() && countdown <= scale.step * 1e-6) {
                text = format(scale.textFormat, value);
                countdown = scale.textStep;
            }
            countdown -= scale.step;
            descriptions.append({value, text, isHighlighted ? scale.highlightColor : scale.color});
        }
    }
    setValueDescriptions(descriptions);
}

int KTUIMultiSlider::sliderLabelStep() const {
    if (!m_canSkipLabels || m_sliders.isEmpty() || m_labelTexts.isEmpty())
        return 1;
    double sum = 0;
    for (const QString &text : m_labelTexts)
        sum += QFontMetricsF(m_font).horizontalAdvance(text);
    // Twice the average width caps the widest text, so one long label doesn't thin out all the
    // others. With 10 sliders in columns of 30, widths that add up to 400 and a widest of 200, 80
    // is needed instead of 200: the step is 3, not 7.
    const double needed = std::min(widthOf(m_labelTexts, m_font), sum / sliderCount() * 2);
    const double column = std::ceil(slidersRect().width() / sliderCount());
    return column > 0 && needed > column ? std::min(int(std::ceil(needed / column)), sliderCount()) : 1;
}

QRectF KTUIMultiSlider::sliderLabelRect(int index) const {
    const QRectF sliders = slidersRect();
    const int step = sliderLabelStep(), count = sliderCount();
    const int groups = count / step, group = index / step, rest = (count - 1) % step;
    int shift = 0;
    // Moves the labels in the second half so that the last slider gets one. For 18 sliders and
    // step 4, `rest` is 1 and the shift 3: labels stand at 0, 4, 8, 13 and 17 instead of 0, 4, 8,
    // 12 and 16. The wider gap falls in the middle, and none is narrower than the step.
    if (m_ensuresLastLabel && rest != 0 && group > groups / 2 && count > step)
        shift = step - rest;
    if ((index + shift) % step != 0)
        return {};
    // A label may fill as many columns as the step has, centred on its own slider.
    const double width = sliders.width() / count * step;
    const double middle = sliders.left() + (index + 0.5) * sliders.width() / count;
    return {std::round(middle - width / 2), sliders.bottom() + Gap, std::ceil(width),
        std::ceil(QFontMetricsF(m_font).height())};
}

// Geometry.

QSize KTUIMultiSlider::sizeHint() const {
    // This is more room per slider than layOut() asks for thumbs, so they show at the usual size.
    return {sliderCount() * UsualRoom, UsualHeight};
}

QRectF KTUIMultiSlider::slidersRect() const {
    QStringList texts;
    for (const auto &description : m_descriptions)
        texts.append(description.text);
    const QMargins margins = contentsMargins();
    const double values = widthOf(texts, m_font);
    // Room on the left is only taken when some mark has a text. Below, a line of labels has a gap
    // on either side: a font 14 high takes 30.
    const double left = margins.left() + (values > 0 ? values + Gap : 0);
    const double bottom = m_labelTexts.isEmpty() ? Gap : std::ceil(QFontMetricsF(m_font).height()) + 2 * Gap;
    return QRectF(rect()).adjusted(left, margins.top() + Gap, -margins.right(), -bottom);
}

void KTUIMultiSlider::layOut() {
    // For 10 sliders the thumbs go below a width of 350. The sliders are only updated when this
    // changes, not on each resize.
    const bool areHidden = width() < sliderCount() * ThumbRoom;
    if (std::exchange(m_areThumbsHidden, areHidden) != areHidden)
        updateAllSliderProperties();
    const QRectF all = slidersRect();
    const double pitch = all.width() / std::max(1, sliderCount());
    for (int index = 0; index < sliderCount(); ++index)
        m_sliders[index]->setGeometry(
            int(std::lround(all.left() + pitch * (index + 0.5) - SliderWidth / 2.0)), int(all.top()),
            SliderWidth, std::max(0, int(all.height())));
    update();
}

void KTUIMultiSlider::resizeEvent(QResizeEvent *event) {
    Control::resizeEvent(event);
    layOut();
}

void KTUIMultiSlider::paintEvent(QPaintEvent *) {
    if (m_sliders.isEmpty())
        return;
    QPainter painter(this);
    const QRectF all = slidersRect();
    const double line = 1 / devicePixelRatioF();
    const KTUISlider *first = m_sliders.first();
    for (const auto &description : m_descriptions) {
        // All sliders have the same range, top and height, so the first one's track serves for the
        // marks. Its thumb rectangle is in its own coordinates, hence the added y().
        const double y =
            first->y() + first->thumbRect(QRectF(first->rect()), first->currentTrackRect(), description.value)
                             .center()
                             .y();
        // Rounding to whole device pixels keeps the line sharp: at a ratio of 2, a y of 10.3
        // becomes 10.5.
        painter.fillRect(QRectF(all.left() + Gap, std::round(y / line) * line, all.width() - 2 * Gap, line),
            description.color.isValid() ? description.color : Theme::color(Theme::Color::Separator));
        drawText(painter,
            {contentsMargins().left() + 0.0, y - 10, all.left() - Gap - contentsMargins().left(), 20},
            description.text, m_font, Theme::color(Theme::Color::SecondaryLabel),
            Qt::AlignRight | Qt::AlignVCenter);
    }
    for (int index = 0; index < std::min<int>(sliderCount(), int(m_labelTexts.size())); ++index)
        drawText(painter, sliderLabelRect(index), m_labelTexts[index],
            fittingFont(m_font, m_labelTexts[index], sliderLabelRect(index).width()),
            Theme::color(Theme::Color::SecondaryLabel), Qt::AlignCenter);
}

// Painting values.

bool KTUIMultiSlider::beginTracking(const Touch &) {
    // Kept so that trackingCancelled can bring the old values back.
    m_valuesBefore = values();
    m_painted.clear();
    return m_areThumbsHidden && !m_sliders.isEmpty();
}

bool KTUIMultiSlider::continueTracking(const Touch &touch) {
    // Picks the slider by where this move began, not where it ended; at equal distance the lower
    // index wins. There must be at least one slider, as the result is dereferenced, and
    // beginTracking refuses to start without.
    KTUISlider *nearest = *std::min_element(
        m_sliders.begin(), m_sliders.end(), [&](const KTUISlider *first, const KTUISlider *second) {
            return distance(QRectF(first->geometry()), touch.previousPosition) <
                   distance(QRectF(second->geometry()), touch.previousPosition);
        });
    // The value changes by the distance moved and doesn't jump to the pointer. As y grows
    // downwards, moving up by 5 points at 0.1 per point adds 0.5.
    nearest->setValue(
        nearest->value() + (touch.previousPosition.y() - touch.position.y()) * nearest->valuePerPoint(),
        false);
    if (!m_painted.contains(nearest))
        m_painted.append(nearest);
    if (m_isContinuous)
        sliderValueChanged(nearest);
    return true;
}

void KTUIMultiSlider::tellPainted() {
    const QPointer self(this);
    // The list is emptied before anyone is told, because a receiver may remove sliders or delete
    // this control. Each pointer is therefore looked up in m_sliders before it's used.
    for (KTUISlider *slider : std::exchange(m_painted, {})) {
        if (self && m_sliders.contains(slider))
            sliderValueChanged(slider);
    }
}

void KTUIMultiSlider::endTracking(const Touch &) {
    // When continuous, each move has been told already; otherwise each painted slider is told
    // once, with its final value.
    if (!m_isContinuous)
        tellPainted();
    else
        m_painted.clear();
}

void KTUIMultiSlider::trackingCancelled() {
    setValues(m_valuesBefore);
    // Whoever heard the values on the way must hear the restored ones too. When not continuous,
    // nobody was told of the drag, so it's undone silently.
    if (m_isContinuous)
        tellPainted();
    else
        m_painted.clear();
}
