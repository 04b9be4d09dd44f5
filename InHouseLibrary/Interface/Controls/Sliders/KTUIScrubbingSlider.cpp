/*
 * Draws a slider with text labels around its track, moves its thumb more finely as the finger gets
 * further away, and can float a box with a view above the thumb. The room that labels need is
 * taken out of the bounds in sliderRect, and track, touches and labels are placed from what is
 * left. Label sizes are cached, so a change to font, formatter, range or configurations has to
 * empty the cache. A drag becomes a value in continueTracking; valueDidChange then measures how
 * fast the value moves and refreshes the box, which is first created when it is shown.
 */
#include "InHouseLibrary/Interface/Controls/Sliders/KTUIScrubbingSlider.h"

#include "InHouseLibrary/Foundation/Application/KTLibraryBundle.h"
#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "InHouseLibrary/Interface/Controls/Sliders/ScrubbingSpeed.h"
#include "Platform/Formats/NumberText.h"
#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/DeviceIdiom.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"

#include <QLocale>

#include <cmath>
#include <limits>

namespace {

// Each mask covers a two-bit number, not separate flags: SliderLabelTrailing (3 << 3) contains the
// bits of both SliderLabelLeading and SliderLabelOnThumb. Compare the masked value as a whole and
// never test a single bit. Remaining, trailing and below make 3 + 24 + 96 = 123, and the masks
// give back 3, 24 and 96.
constexpr unsigned KindMask = 3, HorizontalMask = 3 << 3, VerticalMask = 3 << 5;
constexpr double ThumbHeight = 24;
// What is less than nothing, so that a time of 0 that remains has its minus sign too.
constexpr double NegativeZero = -std::numeric_limits<float>::min();

// Above is where a label stands that doesn't say.
unsigned placed(unsigned configuration) {
    return configuration & VerticalMask ? configuration : configuration | SliderLabelAbove;
}

// The formatters for Duration and ClockTime read the slider whenever they run, through a plain
// pointer, so a copy of one must not outlive the slider.
KTUIScrubbingSlider::ValueFormatter formatterOf(
    KTUIScrubbingSlider::FormatterType type, const KTUIScrubbingSlider *slider) {
    switch (type) {
    case KTUIScrubbingSlider::Decimal:
        return [](double value) { return NumberText::decimal(value, 1, 1); };
    case KTUIScrubbingSlider::Duration:
        return [slider](double value) {
            return KTNSNumberFormatter::stringFromTimeInterval(value, slider->maximumValue());
        };
    case KTUIScrubbingSlider::PaddedDuration:
        return [](double value) {
            const auto seconds = qint64(std::abs(value));
            // 3725 gives "01:02:05". The tiny negative number that stands for no time left is
            // still below 0 and so gives "-00:00:00"; -0.0 would fail this test and lose the sign.
            return format(value < 0 ? "-%.2d:%.2d:%.2d" : "%.2d:%.2d:%.2d", seconds / 3600, seconds / 60 % 60,
                seconds % 60);
        };
    case KTUIScrubbingSlider::ClockTime:
        return [slider](double value) {
            // Counts the way from the current value in real seconds: at 10:00, with the value at
            // 600, the label for a maximum of 2400 shows the time 1800 seconds later, 10:30.
            const Date moment = MainLoop::shared().now().addingSeconds(value - slider->value());
            return QLocale().toString(moment.toDateTime().time(), QLocale::ShortFormat);
        };
    default:
        // An empty function, which labelText and labelSize take to mean that there is no label.
        return {};
    }
}

} // namespace

// The rounded box, and the bar that joins it to the thumb.
class KTUIScrubbingSlider::ValueBox : public QWidget {
public:
    // A child widget is clipped to its parent, so the box goes into the slider's parent where
    // there is one. It lets the mouse through to whatever lies beneath it.
    explicit ValueBox(KTUIScrubbingSlider *slider)
        : QWidget(slider->parentWidget() ? slider->parentWidget() : slider)
        , m_slider(slider) {
        setAttribute(Qt::WA_TransparentForMouseEvents);
        hide();
    }
    // The view is shared with others, but a QWidget deletes its children. Letting go of it here
    // keeps it from being deleted twice.
    ~ValueBox() override { setContent(nullptr); }

    const std::shared_ptr<QWidget> &content() const { return m_content; }
    // The old view is detached only while this box is still its parent; one that has been put
    // elsewhere in the meantime stays there.
    void setContent(const std::shared_ptr<QWidget> &content) {
        // The data source may show the old one again.
        if (m_content && m_content->parentWidget() == this)
            m_content->setParent(nullptr);
        m_content = content;
        if (m_content) {
            m_content->setParent(this);
            // Changing the parent hides a widget, so it has to be shown again.
            m_content->show();
        }
    }

    /// Both in the slider's coordinates.
    void place(const QRectF &box, const QRectF &connector, double radius) {
        // One widget paints both parts, so it covers the rectangle around the two, and each is
        // then moved into the widget's own coordinates. mapTo needs the box's parent to be the
        // slider or one of its ancestors.
        const QRectF all = box.united(connector);
        setGeometry(QRect(m_slider->mapTo(parentWidget(), all.topLeft().toPoint()), all.size().toSize()));
        m_box = box.translated(-all.topLeft());
        m_connector = connector.translated(-all.topLeft());
        m_radius = radius;
        if (m_content) {
            // A plain widget without a layout has no valid size hint, so its present size is used.
            // The view is then fitted into the box with its proportions kept and centred: 200 by
            // 100 in a box of 100 by 100 becomes 100 by 50.
            const QSize size = m_content->sizeHint().isValid() ? m_content->sizeHint() : m_content->size();
            const QSize shown = size.scaled(m_box.size().toSize(), Qt::KeepAspectRatio);
            m_content->setGeometry(QRect(
                (m_box.center() - QPointF(shown.width() / 2.0, shown.height() / 2.0)).toPoint(), shown));
        }
        update();
    }
    // Runs from 0, closed, to 1, open. The view is a child widget, which the scaling in paintEvent
    // doesn't reach, so this hides it at a share other than exactly 1.
    void setShare(double share) {
        m_share = share;
        if (m_content)
            m_content->setVisible(share == 1);
        update();
    }

protected:
    // Opens out of the thumb.
    void paintEvent(QPaintEvent *) override {
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setOpacity(m_share);
        // The middle of the bar's lower edge, where it meets the thumb. Moving it to the origin,
        // scaling and moving back keeps this point fixed while the rest grows out of it.
        const QPointF origin(m_connector.center().x(), m_connector.bottom());
        painter.translate(origin);
        painter.scale(m_share, m_share);
        painter.translate(-origin);
        const QImage image = m_slider->currentThumbToValueViewImage();
        if (image.isNull())
            painter.fillRect(m_connector, Theme::color(Theme::Color::Separator));
        else
            painter.drawImage(m_connector, image);
        painter.setPen(Theme::color(Theme::Color::Separator));
        painter.setBrush(Theme::color(Theme::Color::Background));
        // Painted after the bar, so that it covers the piece of the bar that reaches into the box.
        // The inset of half a point keeps the outline, which is centred on its path, inside the
        // widget.
        painter.drawRoundedRect(m_box.adjusted(0.5, 0.5, -0.5, -0.5), m_radius, m_radius);
    }

private:
    KTUIScrubbingSlider *m_slider;
    std::shared_ptr<QWidget> m_content;
    QRectF m_box, m_connector;
    double m_radius = 0, m_share = 1;

public:
    // Its steps hold a plain pointer to the box, so it is kept here and goes away together with
    // the box.
    Animation animation;
};

KTUIScrubbingSlider::KTUIScrubbingSlider(QWidget *parent)
    : Slider(parent)
    , m_valueLine(make<KTUISliderValueLine>(this, [this] { updateValueView(false); })) {}

KTUIScrubbingSlider::~KTUIScrubbingSlider() {
    m_valueLine->clear();
    // The box may belong to the slider's parent and points back to the slider, so it mustn't stay
    // behind. If the parent has deleted it already, the QPointer is null and nothing happens.
    delete m_valueBox;
}

// The duration is the share of the range that the thumb really travels. From 20 to 70 in a range
// of 0 to 100, with a fullRangeDuration of 2, it is 50 / 100 * 2 = 1. A value beyond the range
// counts only up to its end, and an empty range moves at once instead of dividing by 0. The
// minimum must not be above the maximum, as std::clamp requires.
void KTUIScrubbingSlider::setValue(double value, bool animated, double fullRangeDuration) {
    const double range = maximumValue() - minimumValue();
    const double way = std::abs(std::clamp(value, minimumValue(), maximumValue()) - this->value());
    setValue(value, animated && range > 0 ? way / range * fullRangeDuration : 0);
}

void KTUIScrubbingSlider::setRange(double minimum, double maximum) {
    // The sizes were measured on the texts of the old minimum and maximum.
    m_labelSizes.clear();
    Slider::setRange(minimum, maximum);
}

// Labels.

void KTUIScrubbingSlider::labelsChanged() {
    // Labels take room from the track, so a new label size can move the thumb too, and the box has
    // to follow it.
    m_labelSizes.clear();
    update();
    layOutValueView();
}

void KTUIScrubbingSlider::setValueFormatterType(FormatterType type) {
    // Custom changes only the type and keeps the formatter that is set.
    if (type == m_formatterType && m_formatter)
        return;
    if (type != Custom)
        setValueFormatter(formatterOf(type, this));
    // Has to come after setValueFormatter, which sets the type to Custom.
    m_formatterType = type;
}

void KTUIScrubbingSlider::setValueFormatter(ValueFormatter formatter) {
    m_formatter = std::move(formatter);
    m_formatterType = Custom;
    labelsChanged();
}

QFont KTUIScrubbingSlider::labelFont() const {
    return m_labelFont.value_or(Theme::font(Theme::TextStyle::PlayBarTime));
}

void KTUIScrubbingSlider::setLabelFont(const QFont &font) {
    m_labelFont = font;
    labelsChanged();
}

QColor KTUIScrubbingSlider::labelTextColor() const {
    return m_labelTextColor.isValid() ? m_labelTextColor : Theme::color(Theme::Color::SecondaryLabel);
}

void KTUIScrubbingSlider::setLabelTextColor(const QColor &color) {
    m_labelTextColor = color;
    // A colour changes no size, so the cache and the layout can stay as they are.
    update();
}

void KTUIScrubbingSlider::setLabelOffsetFromTrack(double offset) {
    m_labelOffset = offset;
    labelsChanged();
}

void KTUIScrubbingSlider::setLabelConfigurations(const QList<unsigned> &configurations) {
    m_labelConfigurations = configurations;
    labelsChanged();
}

// A group that `option` leaves at 0 agrees with everything. Asked for SliderLabelAbove (32), a
// configuration of 9, value and leading, is first completed to 41, whose vertical part is 32, so
// it agrees. The result is the 9 as it stands in the list, without the added bit. A 0 in the list
// is not completed, so it doesn't pass for a label above.
unsigned KTUIScrubbingSlider::firstLabelConfiguration(
    const QList<unsigned> &configurations, unsigned option) {
    for (const unsigned configuration : configurations) {
        const unsigned given = configuration ? placed(configuration) : 0;
        const auto agrees = [&](unsigned mask) {
            return !(option & mask) || (option & mask) == (given & mask);
        };
        if (agrees(KindMask) && agrees(HorizontalMask) && agrees(VerticalMask))
            return configuration;
    }
    return 0;
}

double KTUIScrubbingSlider::labelValue(unsigned kind) const {
    switch (kind) {
    case SliderLabelValue:
        return value();
    case SliderLabelMaximum:
        return maximumValue();
    case SliderLabelRemaining: {
        const bool isDuration = m_formatterType == Duration || m_formatterType == PaddedDuration;
        // The whole seconds gone and left make up the total.
        const bool isWhole = isDuration && std::abs(maximumValue() - value()) > 0.5;
        // With a maximum of 100 and a value of 30.6, this leaves 70, which adds up to 100 with the
        // 30 shown for the value; 69.4 would be cut to 69. In the last half second the fraction
        // stays: at 99.7 the 0.3 left is shown as 0, where whole seconds would still give 1.
        const double remaining = maximumValue() - (isWhole ? std::trunc(value()) : value());
        return remaining > 0 ? -remaining : NegativeZero;
    }
    default:
        return 0;
    }
}

QString KTUIScrubbingSlider::labelText(unsigned configuration) const {
    const unsigned kind = configuration & KindMask;
    return m_formatter && kind ? m_formatter(labelValue(kind)) : QString();
}

QSizeF KTUIScrubbingSlider::labelSize(unsigned configuration) const {
    if (!m_formatter || !(configuration & KindMask))
        return {0, 0};
    // The key is the configuration exactly as it stands in the list, so one with SliderLabelAbove
    // and one without a vertical part have separate entries.
    if (const auto known = m_labelSizes.constFind(configuration); known != m_labelSizes.constEnd())
        return *known;
    const bool isRemaining = (configuration & KindMask) == SliderLabelRemaining;
    // A label is measured by the texts at the two ends of the range and not by its current text,
    // so its room stays the same and the track doesn't shift while the value changes. What remains
    // is measured with its minus sign, even for a maximum of 0.
    const double widest = !isRemaining          ? maximumValue()
                          : maximumValue() == 0 ? NegativeZero
                                                : -std::abs(maximumValue());
    const QFont font = labelFont();
    const double width =
        std::max(widthOfTime(m_formatter(minimumValue()), font), widthOfTime(m_formatter(widest), font));
    const double ratio = devicePixelRatioF();
    // Rounded up to whole device pixels, so that the text isn't cut: at a ratio of 2, a width of
    // 33.2 becomes 67 / 2 = 33.5.
    const QSizeF size(
        std::ceil(width * ratio) / ratio, std::ceil(QFontMetricsF(font).height() * ratio) / ratio);
    m_labelSizes.insert(configuration, size);
    return size;
}

// Offsets other than -1 and -2 are taken as they are. For -2, a font 16 high without leading gives
// 16 - 12 = 4, and one no higher than half the thumb gives just its leading.
double KTUIScrubbingSlider::resolvedLabelOffset() const {
    if (m_labelOffset == -1)
        return std::max(contentsMargins().top(), contentsMargins().bottom());
    if (m_labelOffset != -2)
        return m_labelOffset;
    const QFontMetricsF metrics(labelFont());
    return metrics.leading() + std::max(0.0, metrics.height() - ThumbHeight / 2);
}

QRectF KTUIScrubbingSlider::sliderRect(const QRectF &bounds) const {
    if (m_labelConfigurations.isEmpty() || orientation() == Qt::Vertical)
        return bounds;
    // The track keeps a little room at its ends itself.
    const double space = deviceIdiom() == DeviceIdiom::Phone ? 8 : 12;
    // The space is added only where there is a label: on a phone, a leading label 40 wide takes
    // 48, and a side without one takes nothing.
    const auto roomFor = [&](unsigned side) {
        const double width =
            labelSize(firstLabelConfiguration(m_labelConfigurations, SliderLabelBeside | side)).width();
        return width > 0 ? width + space : 0;
    };
    // Leading is on the right in a right-to-left layout, while the rectangle is cut by left and
    // right.
    double left = roomFor(SliderLabelLeading), right = roomFor(SliderLabelTrailing);
    if (layoutDirection() == Qt::RightToLeft)
        std::swap(left, right);
    QRectF rect = bounds.adjusted(left, 0, -right, 0);

    const unsigned above = firstLabelConfiguration(m_labelConfigurations, SliderLabelAbove);
    const unsigned below = firstLabelConfiguration(m_labelConfigurations, SliderLabelBelow);
    const double label = std::max(labelSize(above).height(), labelSize(below).height());
    if (label == 0)
        return rect;
    // Centres the thumb and a label on one side of it as a group. In a height of 60, with a label
    // 14 high at an offset of 4, the top moves from 18 to 27 for a label above, or to 9 for one
    // below. Labels on both sides balance each other, so the thumb stays in the middle.
    double top = (bounds.height() - ThumbHeight) / 2;
    if (!(above && below)) {
        const double room = resolvedLabelOffset() + label;
        top += below ? -room / 2 : room / 2;
    }
    return {rect.left(), bounds.top() + std::round(top), rect.width(), ThumbHeight};
}

QRectF KTUIScrubbingSlider::trackRect(const QRectF &bounds) const {
    // Handing on the narrowed bounds is what keeps the track clear of the labels.
    return Slider::trackRect(sliderRect(bounds));
}

QRectF KTUIScrubbingSlider::labelRect(unsigned configuration) const {
    const QSizeF size = labelSize(configuration);
    const QRectF bounds(rect()), track = currentTrackRect(), thumb = currentThumbRect();
    const unsigned vertical = placed(configuration) & VerticalMask;
    const bool isBeside = vertical == SliderLabelBeside;
    // Labels beside the track align with the slider's edges, those above or below with the ends of
    // the track.
    const QRectF &edges = isBeside ? bounds : track;
    const bool isReversed = layoutDirection() == Qt::RightToLeft;
    double x = 0;
    switch (configuration & HorizontalMask) {
    case SliderLabelLeading:
        x = isReversed ? edges.right() - size.width() : edges.left();
        break;
    case SliderLabelTrailing:
        x = isReversed ? edges.left() : edges.right() - size.width();
        break;
    case SliderLabelOnThumb:
        // Centred on the thumb but kept within the track: on a track from 0 to 200, a label 40
        // wide over a thumb at 190 starts at 160, not 170. A label wider than the track starts at
        // its left end, because the outer maximum wins.
        x = std::max(
            track.left(), std::min(thumb.center().x() - size.width() / 2, track.right() - size.width()));
        break;
    default:
        break;
    }
    // The two special offsets are about labels above and below; beside the track, the middle is the middle.
    double y = (bounds.height() - size.height()) / 2 + std::max(m_labelOffset, 0.0);
    if (!isBeside) {
        const double distance = resolvedLabelOffset();
        y = vertical == SliderLabelBelow ? thumb.bottom() + distance : thumb.top() - distance - size.height();
    }
    return {QPointF(x, std::round(y)), size};
}

void KTUIScrubbingSlider::paintEvent(QPaintEvent *event) {
    if (!m_isSliderHidden)
        Slider::paintEvent(event);
    QPainter painter(this);
    QRectF first;
    for (const unsigned configuration : m_labelConfigurations) {
        const QString text = labelText(configuration);
        if (text.isEmpty())
            continue;
        // The first label painted takes precedence, so the order of the configurations matters: a
        // later one is left out if it comes too close to it. Both rectangles are grown by 8, so
        // they need 16 between them. Later labels aren't compared with each other.
        const QRectF place = labelRect(configuration), around = place.adjusted(-8, -8, 8, 8);
        if (first.isNull())
            first = around;
        else if (first.intersects(around))
            continue;
        const unsigned side = configuration & HorizontalMask;
        const bool isAtLeft =
            side == (layoutDirection() == Qt::RightToLeft ? SliderLabelTrailing : SliderLabelLeading);
        // The text is often narrower than its rectangle, which is measured for the ends of the
        // range, so it is aligned to the outer edge of its side.
        const auto alignment = side == SliderLabelOnThumb || side == 0 ? Qt::AlignHCenter
                               : isAtLeft                              ? Qt::AlignLeft
                                                                       : Qt::AlignRight;
        drawTime(painter, place, text, labelFont(),
            isEnabled() ? labelTextColor() : Theme::color(Theme::Color::TertiaryLabel),
            alignment | Qt::AlignVCenter);
    }
}

void KTUIScrubbingSlider::setSliderHidden(bool isHidden) {
    m_isSliderHidden = isHidden;
    update();
}

void KTUIScrubbingSlider::resizeEvent(QResizeEvent *event) {
    Slider::resizeEvent(event);
    layOutValueView();
}

void KTUIScrubbingSlider::changeEvent(QEvent *event) {
    Slider::changeEvent(event);
    if (event->type() == QEvent::FontChange || event->type() == QEvent::PaletteChange)
        labelsChanged();
}

// Dragging.

void KTUIScrubbingSlider::setScrubbingSpeed(double speed) {
    // Called for each move of the finger, so the description is set only when the speed really
    // differs.
    if (std::exchange(m_scrubbingSpeed, speed) != speed)
        setAccessibleDescription(ScrubbingSpeed::description(speed));
}

void KTUIScrubbingSlider::setMovable(bool isMovable) {
    m_isMovable = isMovable;
    // A drag under way ends here, since beginTracking checks the flag only for new touches.
    if (!isMovable)
        cancelTracking();
    setFocusPolicy(isMovable ? Qt::TabFocus : Qt::NoFocus);
}

bool KTUIScrubbingSlider::beginTracking(const Touch &touch) {
    // A press on a label isn't one on the track.
    const QRectF slider = sliderRect(QRectF(rect()));
    if (!m_isMovable || m_isSliderHidden || touch.position.x() < slider.left() - 6 ||
        touch.position.x() > slider.right() + 6)
        return false;
    // Starts the two seconds that continueTracking waits before it first announces a value.
    m_lastAnnouncementTime = touch.uptime;
    return Slider::beginTracking(touch);
}

void KTUIScrubbingSlider::trackingBegan(const Touch &touch) {
    // While the base class handles the start of a touch, a call to continueTracking goes on to the
    // base class instead of scrubbing.
    m_isBeginning = true;
    Slider::trackingBegan(touch);
    m_isBeginning = false;
}

bool KTUIScrubbingSlider::continueTracking(const Touch &touch) {
    // The first touch brings the thumb to the finger, and so does one that a list might still take.
    if (!m_isScrubbingEnabled || m_isBeginning || yieldsToScrolling() || orientation() == Qt::Vertical)
        return Slider::continueTracking(touch);

    const QRectF track = currentTrackRect();
    const double distance = std::abs(touch.position.y() - track.center().y());
    const double previous = std::abs(touch.previousPosition.y() - track.center().y());
    setScrubbingSpeed(ScrubbingSpeed::forDistance(distance));
    const bool isReversed = layoutDirection() == Qt::RightToLeft;
    const bool isBeyondLeft = touch.position.x() < track.left();
    const bool isBeyondRight = touch.position.x() > track.right();
    // At the end of the range, with the finger out beyond it, the value waits until the finger is
    // back over the track. Otherwise turning round would move the thumb away while the finger is
    // still outside.
    if ((value() >= maximumValue() && (isReversed ? isBeyondLeft : isBeyondRight)) ||
        (value() <= minimumValue() && (isReversed ? isBeyondRight : isBeyondLeft)))
        return true;
    const double way = (touch.position.x() - touch.previousPosition.x()) * (isReversed ? -1 : 1);
    // Setting the value can run other code that deletes the slider, so the pointer is checked
    // before members are used again.
    const QPointer self(this);
    // Passes on both the relative move and the value right under the finger. At 0.5 per point, 10
    // points make a move of 5 before the speed is applied.
    setTrackedValue(ScrubbingSpeed::draggedValue(value(), way * valuePerPoint(), scrubbingSpeed(), previous,
        distance, currentThumbRect().contains(touch.position), valueAt(touch.position)));
    if (self && touch.uptime - m_lastAnnouncementTime > 2) {
        m_lastAnnouncementTime = touch.uptime;
        Accessibility::announce(accessibleValue());
    }
    return true;
}

void KTUIScrubbingSlider::endTracking(const Touch &touch) {
    const QPointer self(this);
    Slider::endTracking(touch);
    // Back to full speed only after the base class has handled the last touch at the speed of the
    // drag.
    if (self)
        setScrubbingSpeed(1);
}

void KTUIScrubbingSlider::trackingCancelled() {
    // The speed must not stay reduced after a drag, as accessibleRange multiplies its step by it.
    setScrubbingSpeed(1);
    Slider::trackingCancelled();
}

// Screen readers.

QString KTUIScrubbingSlider::accessibleValue() const {
    if (m_formatterType != Duration && m_formatterType != PaddedDuration && m_formatterType != ClockTime)
        return Slider::accessibleValue();
    return format(KTLibraryBundle::mainBundle()->localizedStringForKey("General-Label-XOfY"),
        NumberText::duration(std::trunc(value())), NumberText::duration(std::trunc(maximumValue())));
}

std::optional<Control::Range> KTUIScrubbingSlider::accessibleRange() const {
    auto range = Slider::accessibleRange();
    // A tenth of the range, made finer with the speed: for 0 to 100 at a speed of 0.5 the step is
    // 5.
    range->step = (maximumValue() - minimumValue()) / 10 * scrubbingSpeed();
    return range;
}

void KTUIScrubbingSlider::adjustTo(double value) {
    // This way of changing the value doesn't pass through beginTracking, so it needs its own
    // check.
    if (m_isMovable)
        Slider::adjustTo(value);
}

// The box above the thumb.

void KTUIScrubbingSlider::valueDidChange() {
    const double now = MainLoop::shared().uptime();
    // In value per second, negative on the way back: from 10 to 16 in half a second is 12. The
    // first change has no earlier time to compare with, and two at the same instant would divide
    // by 0, so both leave the speed as it was.
    if (m_lastValueTime > 0 && now > m_lastValueTime)
        m_valueChangingSpeed = (value() - m_lastValue) / (now - m_lastValueTime);
    m_lastValue = value();
    m_lastValueTime = now;
    updateValueView(true);
}

void KTUIScrubbingSlider::setDataSource(std::weak_ptr<KTUISliderDataSource> dataSource) {
    // Cleared first, so that the line doesn't start on the new source with what it holds from the
    // old one.
    m_valueLine->clear();
    m_valueLine->setDataSource(std::move(dataSource));
    updateValueView(true);
}

void KTUIScrubbingSlider::reloadValueLine() {
    m_valueLine->clear();
    updateValueView(true);
}

// With `loads` false, the value line gets null in place of the speed; its own callback asks in
// this way. The hidden flag also guards m_valueBox, which is null until setValueViewHidden creates
// it.
void KTUIScrubbingSlider::updateValueView(bool loads) {
    if (m_isValueViewHidden)
        return;
    const auto view = m_valueLine->viewForValue(value(), loads ? &m_valueChangingSpeed : nullptr);
    if (view != m_valueBox->content())
        m_valueBox->setContent(view);
    // Needed for an unchanged view too, since the thumb may have moved.
    layOutValueView();
}

void KTUIScrubbingSlider::setValueViewHidden(bool isHidden, bool animated) {
    // The flag has to change before updateValueView is called below, which returns at once while
    // it is set.
    if (std::exchange(m_isValueViewHidden, isHidden) == isHidden)
        return;
    // The box reaches out of the slider, so it lies beside it.
    if (!m_valueBox)
        m_valueBox = new ValueBox(this);
    if (!isHidden) {
        // The slider may have been given another parent since the box was made, and the box can
        // only be placed from within an ancestor of the slider.
        if (parentWidget())
            m_valueBox->setParent(parentWidget());
        updateValueView(true);
        m_valueBox->show();
        m_valueBox->raise();
    }
    // A box that closes stays visible until the animation is over, and only then is it hidden.
    m_valueBox->animation = Animation::start(
        animated ? Theme::PopoverDuration : 0,
        [box = m_valueBox.data(), isHidden](double way) { box->setShare(isHidden ? 1 - way : way); },
        [box = m_valueBox.data(), isHidden] { box->setVisible(!isHidden); });
}

void KTUIScrubbingSlider::setThumbToValueViewImage(const QImage &image, unsigned state) {
    m_connectorImages[state] = image;
    layOutValueView();
}

QImage KTUIScrubbingSlider::thumbToValueViewImage(unsigned state) const {
    auto found = m_connectorImages.find(state);
    if (found == m_connectorImages.end())
        found = m_connectorImages.find(Normal);
    return found == m_connectorImages.end() ? QImage() : found->second;
}

void KTUIScrubbingSlider::stateChanged() {
    Slider::stateChanged();
    // Another state may have another image, whose size decides how high the box stands.
    layOutValueView();
}

void KTUIScrubbingSlider::layOutValueView() {
    if (m_isValueViewHidden || !m_valueBox)
        return;
    const QRectF bounds(rect()), thumb = currentThumbRect();
    const QMargins margins = contentsMargins();
    const double radius = std::ceil(bounds.width() * 0.009);
    const QImage image = currentThumbToValueViewImage();
    // The box covers a piece of the bar as long as the radius, so 24 of the bar stay in view
    // without an image. A slider 300 wide has a radius of 3 and a bar 27 long.
    const QSizeF connector = image.isNull() ? QSizeF(1, radius + 24) : image.deviceIndependentSize();
    const double widest = std::max(1.0, bounds.width() - margins.left() - margins.right());
    const double narrowest = std::max(1.0, std::round(widest / 10));
    QSizeF size = m_valueBox->content() ? QSizeF(m_valueBox->content()->sizeHint()) : QSizeF();
    if (size.isEmpty())
        size = {narrowest, std::round(bounds.height() / 10) - margins.top() - margins.bottom()};
    // Between a tenth of the usable width and all of it, with the height following: with 300 to
    // use, a view of 600 by 200 becomes 300 by 100, and one of 20 by 10 becomes 30 by 15. The
    // empty size was replaced above, so the width isn't 0 when it divides.
    const double width = std::clamp(size.width(), std::min(narrowest, widest), widest);
    size = {width, std::round(size.height() * width / size.width())};
    // The box stops at the slider's ends while the bar stays over the thumb, so near an end the
    // bar is off the middle of the box.
    const double x =
        std::max(0.0, std::min(thumb.center().x() - size.width() / 2, bounds.width() - size.width()));
    const QRectF bar(
        {thumb.center().x() - connector.width() / 2, thumb.top() - connector.height()}, connector);
    m_valueBox->place({QPointF(x, bar.top() - size.height() + radius), size}, bar, radius);
}
