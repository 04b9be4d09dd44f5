/*
 * Draws a frameless button on the desktop that opens its edition's address when clicked. The form
 * follows from the window's size alone: frame() finds the square, isRound() picks the form, and
 * outline() serves the painting, the window's mask and the focus line. The colours start from the
 * palette and then follow the desktop portal, whose answers and signals both end in
 * desktopSettingDidChange(). A press becomes either a click or, once the pointer has moved far
 * enough, a move of the window by the system.
 */
#include "SonveraWidgetExtension/RecordWidget.h"

#include <QApplication>
#include <QContextMenuEvent>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDBusVariant>
#include <QDesktopServices>
#include <QMenu>
#include <QMessageBox>
#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>
#include <QProcess>
#include <QWindow>

using namespace Qt::StringLiterals;

namespace {
// In points.
constexpr int LargeSize = 160, SmallSize = 72;
/// Smaller ones take the round form.
constexpr int SmallestWithRing = 90;
/// From this, the ring and the disc are measured.
constexpr double ReferenceWidth = 8;
constexpr double CornerRadius = 14;
constexpr double MicrophoneInRing = 0.4, MicrophoneInCircle = 0.6;

struct Colors {
    QColor background, red;
};
// The red is the microphone in the round form and the disc in the large one, where the microphone
// takes the background's colour.
const Colors light{0xffffff, 0xc2272e}, dark{0x1e2024, 0xcf3138};

const QString portal = u"org.freedesktop.portal.Desktop"_s;
const QString portalPath = u"/org/freedesktop/portal/desktop"_s;
const QString portalSettings = u"org.freedesktop.portal.Settings"_s;
const QString appearance = u"org.freedesktop.appearance"_s;
const QString colorScheme = u"color-scheme"_s;

// Only 1 counts as dark. Other numbers, and a value that doesn't convert and so reads as 0, give
// light.
bool isDark(QVariant value) {
    constexpr uint PrefersDark = 1;
    // Older portals put the value into one box more.
    while (value.canConvert<QDBusVariant>())
        value = value.value<QDBusVariant>().variant();
    return value.toUInt() == PrefersDark;
}

/// In a square of 128 units.
void drawMicrophone(QPainter &painter, const QRectF &square, const QColor &color) {
    painter.save();
    painter.translate(square.topLeft());
    painter.scale(square.width() / 128, square.height() / 128);
    painter.setPen(Qt::NoPen);
    painter.setBrush(color);
    painter.drawRoundedRect(QRectF(40, 0, 48, 88), 24, 24);
    painter.drawRect(QRectF(60, 100, 8, 24));
    painter.drawRoundedRect(QRectF(32, 120, 64, 8), 4, 4);
    QPainterPath holder(QPointF(28, 56));
    holder.lineTo(28, 64);
    // Runs from the left end at (28, 64) counterclockwise through the bottom to (100, 64). Its
    // lowest point is (64, 100), just where the stem begins.
    holder.arcTo(QRectF(28, 28, 72, 72), 180, 180);
    holder.lineTo(100, 56);
    painter.strokePath(holder, QPen(color, 8, Qt::SolidLine, Qt::RoundCap));
    painter.restore();
}

QRectF scaled(const QRectF &square, double factor) {
    // A square of 160 with the factor 0.4 gets a margin of 48 on each side, which leaves 64 in the
    // middle.
    const double margin = square.width() * (1 - factor) / 2;
    return square.adjusted(margin, margin, -margin, -margin);
}
} // namespace

Edition Edition::of(const QString &identifier) {
    const auto opens = [](const char *scheme) { return QUrl(QLatin1String(scheme) + u":///create"_s); };
    if (identifier.isNull())
        return {opens("rozudodediz"), QGuiApplication::palette().color(QPalette::WindowText)};
    if (identifier.startsWith(u"com.vexmora.RozudodEdiz"_s))
        return {opens("rozudodediz"), QColor(119, 199, 107)};
    if (identifier.startsWith(u"com.vexmora.Sonvera2"_s))
        return {opens("sonvera"), QColor(236, 190, 71)};
    return {opens("rarezuruzi"), QColor(236, 70, 70)};
}

RecordWidget::RecordWidget(const Edition &edition)
    : m_edition(edition) {
    setWindowFlags(Qt::FramelessWindowHint);
    setAttribute(Qt::WA_TranslucentBackground);
    setWindowTitle(tr("Record"));
    setAccessibleName(tr("Record"));
    setToolTip(tr("Start a new memo with one tap."));
    setMinimumSize(SmallSize / 2, SmallSize / 2);
    connect(this, &QAbstractButton::clicked, this, &RecordWidget::startRecording);
    followColorScheme();
}

QSize RecordWidget::sizeHint() const {
    return {LargeSize, LargeSize};
}

void RecordWidget::followColorScheme() {
    // A first guess, which stands when no portal answers.
    m_isDark = palette().color(QPalette::Window).lightness() < 128;
    auto bus = QDBusConnection::sessionBus();
    // Connected before the question is sent, so that a change in between isn't missed. The
    // signature in SLOT is looked up by its text at run time and has to match the slot's
    // declaration.
    bus.connect(portal, portalPath, portalSettings, u"SettingChanged"_s, this,
        SLOT(desktopSettingDidChange(QString, QString, QDBusVariant)));
    auto question = QDBusMessage::createMethodCall(portal, portalPath, portalSettings, u"Read"_s);
    question << appearance << colorScheme;
    // Asked without waiting, so the widget can show before the portal replies. As a child of the
    // widget, the watcher goes with it if the reply comes too late.
    auto *answer = new QDBusPendingCallWatcher(bus.asyncCall(question), this);
    connect(answer, &QDBusPendingCallWatcher::finished, this, [this, answer] {
        const QDBusPendingReply<QDBusVariant> reply = *answer;
        if (reply.isValid())
            desktopSettingDidChange(appearance, colorScheme, reply.value());
        answer->deleteLater();
    });
}

void RecordWidget::desktopSettingDidChange(
    const QString &group, const QString &key, const QDBusVariant &value) {
    // The signal comes for every setting of the portal, not just for this one.
    if (group != appearance || key != colorScheme)
        return;
    m_isDark = isDark(value.variant());
    update();
}

// Form

QRectF RecordWidget::frame() const {
    // A window of 200 by 160 gives a square of 160 that starts 20 from the left.
    const double size = std::min(width(), height());
    return {(width() - size) / 2, (height() - size) / 2, size, size};
}

bool RecordWidget::isRound() const {
    return frame().width() < SmallestWithRing;
}

QPainterPath RecordWidget::outline(double margin) const {
    const QRectF frame = this->frame().adjusted(-margin, -margin, margin, margin);
    // Half the widened width keeps the small form a circle at any margin: 72 with a margin of 1
    // gives 74 and a radius of 37. A negative margin lies inside the frame.
    const double radius = isRound() ? frame.width() / 2 : CornerRadius;
    QPainterPath path;
    path.addRoundedRect(frame, radius, radius);
    return path;
}

void RecordWidget::resizeEvent(QResizeEvent *event) {
    QAbstractButton::resizeEvent(event);
    // Where nothing shines through windows, the corners would be black. Beyond the outline its smooth edge
    // has room.
    setMask(QRegion(outline(1).toFillPolygon().toPolygon()));
}

void RecordWidget::paintEvent(QPaintEvent *) {
    const Colors &colors = m_isDark ? dark : light;
    const QRectF frame = this->frame();
    const auto inset = [&](double width) { return frame.adjusted(width, width, -width, -width); };
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.fillPath(outline(), colors.background);
    if (isRound()) {
        drawMicrophone(painter, scaled(frame, MicrophoneInCircle), colors.red);
    } else {
        painter.setPen(QPen(m_edition.accentColor, ReferenceWidth));
        // The pen is centred on its path, so a width of 8 on an inset of 12 covers 8 to 16 from
        // the edge. The disc starts at 24, which leaves a gap of 8. In a widget of 160, the ring
        // is 144 across and the disc 112.
        painter.drawEllipse(inset(1.5 * ReferenceWidth));
        painter.setPen(Qt::NoPen);
        painter.setBrush(isDown() ? colors.red.darker(115) : colors.red);
        painter.drawEllipse(inset(3 * ReferenceWidth));
        drawMicrophone(painter, scaled(frame, MicrophoneInRing), colors.background);
    }
    // Qt sets this attribute when the focus was moved by keyboard, so a mere click draws no line.
    if (hasFocus() && isActiveWindow() && window()->testAttribute(Qt::WA_KeyboardFocusChange)) {
        painter.setBrush(Qt::NoBrush);
        painter.setPen(QPen(palette().highlight(), 2));
        painter.drawPath(outline(-1));
    }
}

// Use

void RecordWidget::mousePressEvent(QMouseEvent *event) {
    m_pressed = event->position().toPoint();
    QAbstractButton::mousePressEvent(event);
}

void RecordWidget::mouseMoveEvent(QMouseEvent *event) {
    const QPoint moved = event->position().toPoint() - m_pressed;
    // The base class isn't called, so the button stays down when the pointer leaves it. With a
    // drag distance of 10, a move by 6 and 4 is enough. Once setDown(false) has run, further moves
    // end here, and one press starts one system move.
    if (!isDown() || moved.manhattanLength() < QApplication::startDragDistance())
        return;
    // No click follows.
    setDown(false);
    windowHandle()->startSystemMove();
}

void RecordWidget::contextMenuEvent(QContextMenuEvent *event) {
    QMenu menu;
    // The two sizes lie on either side of SmallestWithRing, so each choice changes the form and
    // the entry offered next time.
    const int size = isRound() ? LargeSize : SmallSize;
    menu.addAction(isRound() ? tr("Larger") : tr("Smaller"), this, [this, size] { resize(size, size); });
    menu.addAction(tr("Close"), this, &QWidget::close);
    menu.exec(event->globalPos());
}

void RecordWidget::startRecording() {
    // Opening an address answers "done" also when no program knows it.
    auto *question = new QProcess(this);
    const auto open = [this, question](bool isKnown) {
        question->deleteLater();
        if (isKnown)
            QDesktopServices::openUrl(m_edition.recordURL);
        else
            QMessageBox::information(
                this, windowTitle(), tr("Sonvera isn't installed, or hasn't been started yet."));
    };
    // The command prints the program registered for the scheme, or nothing when there is none.
    connect(question, &QProcess::finished, this,
        [question, open] { open(!question->readAll().trimmed().isEmpty()); });
    // A process that failed to start doesn't emit finished(), so the answer comes from here;
    // without the command nothing is known, and opening is tried anyway. Other errors are passed
    // over, since finished() follows a crash and would run the block twice.
    connect(question, &QProcess::errorOccurred, this, [open](QProcess::ProcessError error) {
        if (error == QProcess::FailedToStart)
            open(true);
    });
    question->start(
        u"xdg-mime"_s, {u"query"_s, u"default"_s, "x-scheme-handler/" + m_edition.recordURL.scheme()});
}
