/*
 * Fills and paints one row of the memo list. A new memo, a new role, another recorded second and a
 * change of an observed value of the memo lead to show(), which builds the texts, the marks, the
 * spoken name and the ring afresh. paintContent() asks the memo nothing: it draws the marks and
 * lines that show() has left. Because some of what is shown changes with the clock alone, show()
 * also sets a timer that calls it again.
 */
#include "Sonvera/MemoList/MemoCell.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Controls/Progress/KTUICircularProgressView.h"
#include "Platform/Formats/NumberText.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Icon.h"
#include "Platform/Interface/ObservationAdaptor.h"
#include "Platform/Interface/TextScale.h"
#include "Sonvera/MemoActions/MemoText.h"
#include "SonveraShared/Model/TagList.h"

#include <QStyle>

#include <cmath>
#include <limits>

namespace {
// With its gap a mark takes 26 from the width of the lines, so two marks take 52.
constexpr int MarkSize = 16, MarkGap = 10;
// Of the lines, from the row's middle.
constexpr double TitleOffset = -9, DetailOffset = 10.5;
} // namespace

// The same memo isn't observed twice, but the row is still shown anew. Null ends the observation,
// and show() then stops the timer too.
void MemoCell::setRecording(const Recording::Pointer &recording) {
    if (recording != m_recording) {
        // Before the memo is exchanged, so that no change of the former one redraws a row that
        // shows another.
        delete std::exchange(m_follower, nullptr);
        m_recording = recording;
        if (recording) {
            m_follower = new QObject(this);
            // These are the values that show() reads. One that it comes to read besides needs its
            // key here, or the row keeps showing the old value.
            for (const QString &key :
                {Recording::titleKey, Recording::dateKey, Recording::durationKey, Recording::tagsKey,
                    Recording::starKey, Recording::downloadedKey, Recording::reminderDateKey,
                    Recording::reminderActiveKey, Recording::totalProgressKey, Recording::uploadProgressKey})
                observeFor(
                    m_follower, recording, key,
                    [this, isDuration = key == Recording::durationKey](const Change &) {
                        // A take's row counts whole seconds instead.
                        if (!isDuration || m_role != Role::Recording)
                            show();
                    },
                    0);
        }
    }
    show();
}

void MemoCell::setRole(Role role) {
    // The marking and the colour follow from the role alone: going from Loaded to Recording takes
    // the mark off and turns the row red.
    if (std::exchange(m_role, role) == role)
        return;
    setMarked(role == Role::Loaded);
    setRed(role == Role::Recording);
    show();
}

void MemoCell::setRecordedSeconds(double seconds) {
    // Fractions are cut off before comparing: 12.3 and then 12.9 both count as 12 and redraw
    // nothing, 13.0 does.
    if (std::exchange(m_recordedSeconds, qint64(seconds)) != qint64(seconds))
        show();
}

void MemoCell::prepareForReuse() {
    TableViewCell::prepareForReuse();
    setRecording(nullptr);
}

void MemoCell::show() {
    // A timer set for the former memo, or for a date it no longer has, must not fire. At most one
    // is set again below.
    m_change.invalidate();
    if (!m_recording) {
        if (m_ring)
            m_ring->setProgress(nullptr);
        return;
    }
    const auto reminder = m_recording->reminderDate();
    const auto date = m_recording->date();
    const auto newDay = date ? MemoText::endOfDayText(*date) : std::nullopt;
    // Infinity stands for no moment to wait for; moments that have passed are skipped. With a
    // reminder in 90 seconds and a new day in 3600 the timer takes 90, and the show() it calls
    // finds the reminder past and waits for the day.
    double wait = std::numeric_limits<double>::infinity();
    for (const auto &change : {reminder, newDay})
        if (change && change->secondsSinceNow() > 0)
            wait = std::min(wait, change->secondsSinceNow());
    if (std::isfinite(wait))
        m_change = MainLoop::shared().after(wait, [this] { show(); });
    const bool isRecording = m_role == Role::Recording;
    const QString tags = TagList::descriptionForStringWithTags(m_recording->tags());
    QStringList details = isRecording ? QStringList{localizedText(u"MemoRow-Recording"_s),
                                            NumberText::playingTime(double(m_recordedSeconds))}
                                      : MemoText::details(*m_recording);
    if (!isRecording && !tags.isEmpty())
        details << tags;
    setText(m_recording->title());
    setDetailText(MemoText::joined(details));

    m_marks.clear();
    // Marks are merely painted, so their words are gathered here for the accessible name. A take's
    // microphone needs none, as the details already say it.
    QStringList spoken{m_recording->title()};
    spoken << details;
    if (isRecording) {
        m_marks << Mark{u"mic-fill"_s, Theme::Color::RedText};
    } else {
        const auto add = [&](bool has, const char *icon, Theme::Color color, const QString &words) {
            if (!has)
                return;
            m_marks << Mark{QString::fromLatin1(icon), color};
            spoken << localizedText(words);
        };
        add(m_recording->star() != 0, "star-fill", Theme::Color::Star, u"MemoRow-Starred"_s);
        add(m_recording->isReminderActive(), "bell-fill", Theme::Color::SecondaryLabel,
            u"MemoRow-ReminderDue"_s);
        add(m_recording->downloaded(), "send-check", Theme::Color::SecondaryLabel, u"MemoRow-Sent"_s);
    }
    setAccessibleName(spoken.join(u", "_s));

    const auto total = m_recording->totalProgress();
    // The total progress goes before that of the upload when the memo has both.
    const auto progress = total ? total : m_recording->uploadProgress();
    // Made when a memo first has progress, then kept and hidden while there is none.
    if (progress && !m_ring) {
        m_ring = new KTUICircularProgressView;
        setAccessoryView(m_ring);
    }
    if (m_ring) {
        m_ring->setProgress(progress);
        m_ring->setVisible(bool(progress));
        // The lines may be longer without it.
        update();
    }
}

void MemoCell::paintContent(QPainter &painter, const QRect &content) {
    QRectF rest = content;
    const bool isMirrored = layoutDirection() == Qt::RightToLeft;
    for (auto mark = m_marks.crbegin(); mark != m_marks.crend(); ++mark) {
        const double x = isMirrored ? rest.left() : rest.right() - MarkSize;
        Icon::draw(painter, mark->icon, {x, rest.center().y() - MarkSize / 2.0, MarkSize, MarkSize},
            Theme::color(mark->color));
        isMirrored ? rest.setLeft(x + MarkSize + MarkGap) : rest.setRight(x - MarkGap);
    }
    const Qt::Alignment side = QStyle::visualAlignment(layoutDirection(), Qt::AlignLeft) | Qt::AlignVCenter;
    const bool isRecording = m_role == Role::Recording;
    // The whole remaining area is moved, and the line is centred in it. The offsets grow with the
    // text scale, which keeps larger lines apart.
    drawText(painter, rest.translated(0, TitleOffset * Theme::textScale()), text(),
        Theme::font(Theme::TextStyle::Value), textColor(), side);
    drawText(painter, rest.translated(0, DetailOffset * Theme::textScale()), detailText(),
        isRecording ? Theme::font(13, QFont::DemiBold) : Theme::font(Theme::TextStyle::Footnote),
        Theme::color(isRecording ? Theme::Color::RedText : Theme::Color::SecondaryLabel), side);
}
