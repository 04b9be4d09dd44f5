#include "Sonvera/Recording/LevelMeters.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/Control.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/ObservationAdaptor.h"
#include "Platform/Interface/Theme.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/Format.h"
#include "SonveraShared/Audio/MeterTable.h"

#include <QStyle>

#include <cmath>

namespace {
constexpr double UpdateInterval = 1.0 / 30;
constexpr double Loud = 0.9;
constexpr double MarkWidth = 3;

struct Measures {
    int stroke, strokeGap, rowHeight, rowGap, margin, width;
    /// What it lies on.
    Theme::Color ground;
};
constexpr Measures measuresOf(LevelMeters::Size size) {
    return size == LevelMeters::Size::Large
               ? Measures{5, 3, 44, 10, 6, 200, Theme::Color::SecondaryBackground}
               : Measures{3, 1, 8, 5, 0, 95, Theme::Color::Background};
}

QString rowName(qsizetype row, qsizetype count) {
    if (count == 1)
        return localizedText("Level");
    return row == 0   ? localizedText("Level, left")
           : row == 1 ? localizedText("Level, right")
                      : format("%@ %ld", localizedText("Level"), qint64(row + 1));
}
} // namespace

class LevelMeters::Row : public Control {
public:
    Row(const Measures &measures, QWidget *parent)
        : Control(parent)
        , m_measures(measures) {
        setFocusPolicy(Qt::NoFocus);
        setAttribute(Qt::WA_TransparentForMouseEvents);
        // It paints its ground itself, so that nothing beneath is painted 30 times a second.
        setAttribute(Qt::WA_OpaquePaintEvent);
    }
    void setLevel(const Level &level) {
        const Strokes before = strokes();
        m_average = DBConverter::convert(level.average);
        m_peak = DBConverter::convert(level.peak);
        const Strokes now = strokes();
        if (now == before)
            return;
        QRegion changed =
            placeOf(std::min(before.average, now.average), std::max(before.average, now.average));
        if (now.peak != before.peak)
            changed += QRegion(placeOf(before.peak - 1, before.peak)) + placeOf(now.peak - 1, now.peak);
        update(changed);
    }
    void setMark(std::optional<double> place) {
        m_mark = place;
        update();
    }

    QAccessible::Role accessibleRole() const override { return QAccessible::Indicator; }
    QString accessibleValue() const override { return format("%d%%", int(std::lround(m_average * 100))); }

protected:
    void paintEvent(QPaintEvent *event) override {
        QPainter painter(this);
        painter.fillRect(event->rect(), Theme::color(m_measures.ground));
        painter.setRenderHint(QPainter::Antialiasing);
        if (layoutDirection() == Qt::RightToLeft) {
            painter.translate(width(), 0);
            painter.scale(-1, 1);
        }
        if (m_mark) {
            // The mark stands free.
            const QRectF around(*m_mark * width() - MarkWidth / 2 - 2, 0, MarkWidth + 4, height());
            painter.setClipRegion(QRegion(rect()) - QRegion(around.toAlignedRect()));
        }
        const Strokes lit = strokes();
        const int count = strokeCount();
        for (int i = 0; i < count; ++i) {
            if (!event->region().intersects(placeOf(i, i + 1)))
                continue;
            const bool isLit = i < lit.average || i == lit.peak - 1;
            const Theme::Color color = !isLit                 ? Theme::Color::QuaternaryLabel
                                       : i + 1 > Loud * count ? Theme::Color::LoudLevel
                                                              : Theme::Color::Label;
            fillRounded(painter,
                QRectF(i * (m_measures.stroke + m_measures.strokeGap), 0, m_measures.stroke, height()),
                m_measures.stroke * 0.3, Theme::color(color));
        }
    }

private:
    struct Strokes {
        int average, peak;
        bool operator==(const Strokes &) const = default;
    };
    int strokeCount() const {
        return (width() + m_measures.strokeGap) / (m_measures.stroke + m_measures.strokeGap);
    }
    Strokes strokes() const {
        const int count = strokeCount();
        return {int(std::lround(m_average * count)), int(std::lround(m_peak * count))};
    }

    /// Of the strokes from `first` to before `end`.
    QRect placeOf(int first, int end) const {
        const int step = m_measures.stroke + m_measures.strokeGap;
        const QRect place(first * step, 0, (end - first) * step, height());
        return QStyle::visualRect(layoutDirection(), rect(), place);
    }

    const Measures m_measures;
    float m_average = 0, m_peak = 0;
    std::optional<double> m_mark;
};

class LevelMeters::Mark : public QWidget {
public:
    explicit Mark(QWidget *parent)
        : QWidget(parent) {
        setAttribute(Qt::WA_TransparentForMouseEvents);
    }

protected:
    void paintEvent(QPaintEvent *) override {
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        fillRounded(painter, rect(), MarkWidth / 2, Theme::color(Theme::Color::Accent));
    }
};

LevelMeters::LevelMeters(Size size, QWidget *parent)
    : QWidget(parent)
    , m_size(size)
    , m_mark(new Mark(this)) {
    m_mark->hide();
    observeFor(this, AppLifecycle::shared(), u"state"_s, [this](const Change &) { follow(); });
    setSizePolicy(size == Size::Large ? QSizePolicy::Expanding : QSizePolicy::Fixed, QSizePolicy::Fixed);
    setRowCount(1);
}

LevelMeters::~LevelMeters() = default;

void LevelMeters::setSource(Source source) {
    m_source = std::move(source);
    follow();
}

LevelMeters::Source LevelMeters::sourceOf(const RecordingAudioManager::Pointer &coordinator) {
    return [coordinator] {
        coordinator->updateMeters();
        // What a microphone with fewer channels hears is recorded into all of the memo's.
        const int heard = coordinator->inputNumberOfChannels();
        QList<Level> levels;
        for (unsigned channel = 0; channel < coordinator->numberOfChannels(); ++channel) {
            const unsigned source = std::min(channel, unsigned(std::max(heard, 1) - 1));
            levels.append(
                {coordinator->averagePowerForChannel(source), coordinator->peakPowerForChannel(source)});
        }
        return levels;
    };
}

void LevelMeters::follow() {
    m_timer = Timer();
    if (!isVisible() || AppLifecycle::shared()->state() != AppLifecycle::State::Active)
        return;
    showLevels();
    if (!m_source)
        return;
    // All meters at the same moments: the window is drawn once for them.
    const double now = MainLoop::shared().uptime();
    const double next = (std::round(now / UpdateInterval) + 1) * UpdateInterval;
    m_timer = MainLoop::shared().after(next - now, [this] { follow(); });
}

void LevelMeters::showLevels() {
    const QList<Level> levels = m_source ? m_source() : QList<Level>();
    if (!levels.isEmpty())
        setRowCount(levels.size());
    for (size_t row = 0; row < m_rows.size(); ++row)
        m_rows[row]->setLevel(levels.value(qsizetype(row), {-INFINITY, -INFINITY}));
}

void LevelMeters::setRowCount(qsizetype count) {
    if (count == qsizetype(m_rows.size()))
        return;
    while (qsizetype(m_rows.size()) > count) {
        delete m_rows.back();
        m_rows.pop_back();
    }
    while (qsizetype(m_rows.size()) < count) {
        auto *row = new Row(measuresOf(m_size), this);
        row->setMark(m_markPlace);
        row->show();
        m_rows.push_back(row);
    }
    for (qsizetype row = 0; row < count; ++row)
        m_rows[size_t(row)]->setAccessibleName(rowName(row, count));
    m_mark->raise();
    updateGeometry();
    layOut();
}

void LevelMeters::setMark(std::optional<double> place) {
    m_markPlace = place;
    for (auto *row : m_rows)
        row->setMark(place);
    m_mark->setVisible(place.has_value());
    layOut();
}

void LevelMeters::layOut() {
    const Measures measures = measuresOf(m_size);
    const int count = int(m_rows.size());
    const int rowHeight =
        std::max((height() - 2 * measures.margin - (count - 1) * measures.rowGap) / count, 1);
    int top = measures.margin;
    for (auto *row : m_rows) {
        row->setGeometry(0, top, width(), rowHeight);
        top += rowHeight + measures.rowGap;
    }
    if (m_markPlace) {
        const double place = layoutDirection() == Qt::RightToLeft ? 1 - *m_markPlace : *m_markPlace;
        m_mark->setGeometry(int(std::lround(place * width() - MarkWidth / 2)), 0, int(MarkWidth), height());
    }
}

QSize LevelMeters::sizeHint() const {
    const Measures measures = measuresOf(m_size);
    const int count = int(m_rows.size());
    return {measures.width, count * measures.rowHeight + (count - 1) * measures.rowGap + 2 * measures.margin};
}

void LevelMeters::showEvent(QShowEvent *event) {
    QWidget::showEvent(event);
    follow();
}

void LevelMeters::hideEvent(QHideEvent *event) {
    QWidget::hideEvent(event);
    m_timer = Timer();
}

void LevelMeters::resizeEvent(QResizeEvent *event) {
    QWidget::resizeEvent(event);
    layOut();
}
