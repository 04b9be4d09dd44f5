#include "Sonvera/MemoDetail/EmptyDetailView.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/ObservationAdaptor.h"
#include "Platform/Interface/TextScale.h"
#include "Sonvera/MemoDetail/TextLine.h"
#include "Sonvera/Navigation/RootScreens.h"
#include "Sonvera/PlayBar/RoundButton.h"

namespace {
constexpr int LargestDiameter = 112, RingMargin = 4, Margin = 8, TitleTop = 16, TextTop = TitleTop + 38;
} // namespace

EmptyDetailView::EmptyDetailView(const RecordingList::Pointer &list, QWidget *parent)
    : QWidget(parent)
    , m_list(list)
    , m_record(new RoundButton(this, LargestDiameter))
    , m_title(new TextLine(Theme::TextStyle::MessageTitle, Theme::Color::Label, this))
    , m_text(new TextLine(Theme::TextStyle::MessageText, Theme::Color::SecondaryLabel, this)) {
    m_record->show("mic-fill", localizedText("RecordButtonTitle"), true);
    m_record->addHandler(Control::PrimaryAction, [] {
        if (auto *screens = RootScreens::shared())
            screens->presentNewRecordingAndStartRecording(true);
    });
    m_title->setText(localizedText("Detail-FirstMemo"));
    m_title->setAlignment(Qt::AlignCenter);
    m_text->setAlignment(Qt::AlignCenter);
    if (list)
        observeFor(this, list, KTNSSortedArrayArrayKey, [this](const Change &) { showState(); });
    else
        showState();
}

void EmptyDetailView::showState() {
    const bool hasMemos = m_list && !m_list->isEmpty();
    m_record->setVisible(!hasMemos);
    m_title->setVisible(!hasMemos);
    m_text->setText(localizedText(hasMemos ? "Detail-NoMemo" : "Detail-FirstMemoByFile"));
    resizeEvent(nullptr);
}

void EmptyDetailView::resizeEvent(QResizeEvent *) {
    const int middle = height() / 2, line = Theme::heightFor(24, 20);
    if (m_record->isHidden()) {
        m_text->setGeometry(0, middle - line / 2, width(), line);
        return;
    }
    // On a phone that lies on its side, there's less room above the texts.
    m_record->setDiameter(
        std::clamp(height() - 2 * (Margin + RingMargin) - TextTop - line, Theme::TouchSize, LargestDiameter));
    const QSize button = m_record->sizeHint();
    int top = std::max(middle - 100, Margin);
    m_record->setGeometry((width() - button.width()) / 2, top, button.width(), button.height());
    top += button.height();
    m_title->setGeometry(0, top + TitleTop, width(), 32);
    m_text->setGeometry(0, top + TextTop, width(), line);
}
