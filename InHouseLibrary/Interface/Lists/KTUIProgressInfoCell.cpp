/*
 * Shows one operation in a row: a symbol for its state, its name, and below that a bar or the
 * reason for an error. The follower calls updateContent(), which copies the state into members and
 * child widgets and then has the row laid out and painted. Layout and painting both ask
 * nameLines() how many lines the name takes, so that the bar and the texts make room by the same
 * amount.
 */
#include "InHouseLibrary/Interface/Lists/KTUIProgressInfoCell.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Platform/Interface/Button.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Icon.h"
#include "Platform/Interface/ProgressBar.h"
#include "Platform/Interface/TextLines.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Kernel/Format.h"

#include <QFontMetricsF>
#include <QStyle>

#include <cmath>

namespace {
constexpr int SymbolSize = 26, SymbolGap = 12, BarHeight = 4;
// From the row's middle to that of each line.
constexpr int NameOffset = -9, ErrorOffset = 11, BarOffset = 12;

double lineHeight() {
    return QFontMetricsF(Theme::font(Theme::TextStyle::Value)).height();
}
} // namespace

KTUIProgressInfoCell::KTUIProgressInfoCell(QWidget *parent)
    : TableViewCell(parent)
    , m_bar(new ProgressBar(this)) {
    // Mouse events over the bar go to the row beneath it.
    m_bar->setAttribute(Qt::WA_TransparentForMouseEvents);
}

void KTUIProgressInfoCell::setProgress(const KTNSProgress::Pointer &progress) {
    // The same progress set again is only shown anew, while the follower stays as it is.
    if (progress != this->progress()) {
        m_follower.follow(progress, [this] { updateContent(); });
        // A progress that is just being made hasn't got its name yet.
        m_secondLook = MainLoop::shared().after(0, [this] { updateContent(); });
    }
    updateContent();
}

void KTUIProgressInfoCell::setUserInfoKeyForName(const QString &key) {
    m_userInfoKeyForName = key;
    updateContent();
}

void KTUIProgressInfoCell::setShowsCancel(bool shows) {
    m_showsCancel = shows;
    updateContent();
}

void KTUIProgressInfoCell::prepareForReuse() {
    TableViewCell::prepareForReuse();
    // A cell that waits for reuse must no longer be changed by its old progress.
    m_follower.follow(nullptr, {});
}

// Runs after each setter and each notice of the follower, so it must bear being repeated. Without
// a progress it leaves everything as it was, which lets the key and the cancel setting come first.
void KTUIProgressInfoCell::updateContent() {
    const auto progress = this->progress();
    if (!progress)
        return;
    m_name = m_userInfoKeyForName.isEmpty() ? progress->name()
                                            : progress->userInfo().value(m_userInfoKeyForName).toString();
    const Error error = progress->error();
    m_errorText = error ? UserAlert::reasonOf(error) : QString();
    const double part = progress->currentProgressPercentage();
    m_bar->setAccessibleName(m_name);
    m_bar->setProgress(part);
    // The error's text takes the place of the bar.
    m_bar->setVisible(!error);
    setAccessory(error ? Accessory::Disclosure : Accessory::None);

    // The button is made or removed only when this answer changes. In between it stays, even while
    // the progress moves on.
    const bool canCancel = m_showsCancel && progress->isCancelable() && !progress->isStopped();
    if (canCancel && !m_cancelButton) {
        m_cancelButton = new Button(localizedText(u"CancelButtonTitle"_s));
        // The progress is looked up when the button is pressed, as the cell may follow another one
        // by then.
        m_cancelButton->addHandler(Control::PrimaryAction, [this] {
            if (const auto running = this->progress())
                running->cancel();
        });
        setAccessoryView(m_cancelButton);
    } else if (!canCancel && m_cancelButton) {
        m_cancelButton = nullptr;
        setAccessoryView(nullptr);
    }
    // A cancelled progress stops when its work has heard of it.
    if (m_cancelButton) {
        m_cancelButton->setEnabled(!progress->isCanceled());
        m_cancelButton->setAccessibleDescription(m_name);
    }

    // A part of 0.426 is read out as 43%. Steps that don't change the rounded number don't set the
    // accessible name again.
    const QString state = error ? m_errorText : format("%d%%", std::lround(part * 100));
    if (const QString name = m_name + u", "_s + state; name != accessibleName())
        setAccessibleName(name);
    // A new name may take another number of lines, which moves the bar.
    layoutContent(contentRect());
    update();
}

// The width is what the symbol and its gap leave over, the same that paintContent() draws the text
// in.
QStringList KTUIProgressInfoCell::nameLines(const QRect &content) const {
    return linesOf(m_name, Theme::font(Theme::TextStyle::Value), content.width() - SymbolSize - SymbolGap,
        Theme::textScale() > 1 ? 2 : 1);
}

void KTUIProgressInfoCell::layoutContent(const QRect &content) {
    const int indentation = SymbolSize + SymbolGap;
    const double below = nameLines(content).size() > 1 ? lineHeight() / 2 : 0;
    // The 1 makes up for center() rounding down. In a content from 0 to 59, the centre is 29. At
    // normal size the bar then starts at 29 + 12 - 2 + 1 = 40, so its middle is 42, which is 12
    // below the true middle of 30.
    m_bar->setGeometry(QStyle::visualRect(layoutDirection(), content,
        {content.left() + indentation,
            content.center().y() + int(BarOffset * Theme::textScale() + below) - BarHeight / 2 + 1,
            std::max(0, content.width() - indentation), BarHeight}));
}

void KTUIProgressInfoCell::paintContent(QPainter &painter, const QRect &content) {
    const auto progress = this->progress();
    if (!progress)
        return;
    const auto place = [&](const QRect &rect) {
        return QRectF(QStyle::visualRect(layoutDirection(), content, rect));
    };
    const QRectF symbol =
        place({content.left(), content.center().y() - SymbolSize / 2 + 1, SymbolSize, SymbolSize});
    // Completion is asked first, so a progress that is both complete and stopped gets the check
    // mark.
    if (progress->isComplete())
        Icon::draw(painter, u"check-circle-fill"_s, symbol, Theme::color(Theme::Color::Bookmark));
    else if (progress->isStopped())
        Icon::draw(painter, u"x-octagon-fill"_s, symbol, Theme::color(Theme::Color::Record));
    else
        Icon::draw(painter, u"info-circle-fill"_s, symbol, Theme::color(Theme::Color::Accent));

    const QRectF text = place(content.adjusted(SymbolSize + SymbolGap, 0, 0, 0));
    const auto alignment = QStyle::visualAlignment(layoutDirection(), Qt::AlignLeft) | Qt::AlignVCenter;
    const QStringList lines = nameLines(content);
    // Two lines take half a line more above and below.
    const double more = lines.size() > 1 ? lineHeight() / 2 : 0;
    double offset = NameOffset * Theme::textScale() - more;
    for (const QString &line : lines) {
        drawText(painter, text.translated(0, offset), line, Theme::font(Theme::TextStyle::Value),
            Theme::color(Theme::Color::Label), alignment);
        offset += lineHeight();
    }
    // Without an error the text is empty, and nothing is drawn over the bar.
    drawText(painter, text.translated(0, ErrorOffset * Theme::textScale() + more), m_errorText,
        fittingFont(Theme::font(Theme::TextStyle::Footnote), m_errorText, text.width()),
        Theme::color(Theme::Color::RedText), alignment);
}
