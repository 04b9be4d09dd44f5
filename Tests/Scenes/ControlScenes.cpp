#include "Tests/Scenes/Scene.h"

#include "InHouseLibrary/Interface/Controls/KTUIAdvancedSearchBar.h"
#include "InHouseLibrary/Interface/Controls/KTUIButton.h"
#include "InHouseLibrary/Interface/Controls/KTUIImageView.h"
#include "InHouseLibrary/Interface/Controls/KTUIItemsTextField.h"
#include "InHouseLibrary/Interface/Controls/KTUIKeyboardKeyButton.h"
#include "InHouseLibrary/Interface/Controls/KTUIPageControl.h"
#include "InHouseLibrary/Interface/Controls/Progress/KTUICircularProgressView.h"
#include "InHouseLibrary/Interface/Controls/Sliders/KTUISelectionSlider.h"
#include "InHouseLibrary/Interface/Controls/Sliders/KTUISliderWithMarks.h"

#include "InHouseLibrary/Interface/Controls/KTUITipOverlay.h"
#include "InHouseLibrary/Interface/Controls/KTUIViewWithBadge.h"
#include "InHouseLibrary/Interface/Controls/KTUIViewWithPopup.h"
#include "InHouseLibrary/Interface/Controls/Sliders/KTUISplitTrackSlider.h"
#include "InHouseLibrary/Interface/Images/KTUIChartGenerator.h"
#include "Platform/Interface/Button.h"

#include <QBoxLayout>
#include <QLabel>
#include <QMouseEvent>
#include <QPainter>

namespace {

/// One below the other.
QWidget *column(std::initializer_list<QWidget *> widgets) {
    auto *all = new QWidget;
    auto *layout = new QVBoxLayout(all);
    layout->setSpacing(16);
    for (auto *widget : widgets)
        layout->addWidget(widget);
    return all;
}

KTUISliderWithMarks *timeSlider(double value, const QList<unsigned> &labels) {
    auto *slider = new KTUISliderWithMarks;
    slider->setRange(0, 2892);
    slider->setValueFormatterType(KTUIScrubbingSlider::Duration);
    slider->setLabelOffsetFromTrack(-2);
    slider->setLabelConfigurations(labels);
    slider->setMarks(make<KTNSSortedArray>(QVariantList{120.0, 500.0, 900.0, 1500.0, 1950.0, 2500.0}));
    slider->setValue(value);
    return slider;
}

const Scene sliders("controls-sliders", [](Stage &stage) {
    auto *recording = timeSlider(2892, {SliderLabelValue | SliderLabelBeside | SliderLabelLeading});
    recording->setColor(Theme::Color::Record);
    recording->setMovable(false);
    auto *speed = new KTUISliderWithMarks;
    speed->setRange(0.5, 3);
    speed->setValue(1.5);
    speed->setMarkStyle(KTUISliderWithMarks::MarkStyle::Tick);
    speed->setMarks(make<KTNSSortedArray>(QVariantList{1.0, 2.0}));
    speed->setValueFormatterType(KTUIScrubbingSlider::Decimal);
    speed->setLabelFont(Theme::font(Theme::TextStyle::Caption));
    speed->setLabelConfigurations({SliderLabelValue | SliderLabelBelow | SliderLabelOnThumb,
        SliderLabelMaximum | SliderLabelBelow | SliderLabelTrailing});
    auto *disabled = timeSlider(300, {73, 90});
    disabled->setEnabled(false);
    stage.show(column({timeSlider(1106, {73, 91}), recording, speed, disabled}));
});

KTUIAdvancedSearchBar *searchBar(bool isSearching) {
    auto *bar = new KTUIAdvancedSearchBar;
    bar->setPlaceholder("Search");
    bar->setRightButton(Button::withIcon("funnel", "Filter"));
    bar->setShowsRightButton(true);
    bar->setScopeTitles({"All", "Titles", "Texts"});
    if (isSearching)
        bar->setText("[thesis] gravel");
    bar->setShowsScopes(isSearching);
    return bar;
}

const Scene fields("controls-fields", [](Stage &stage) {
    auto *tags = new KTUIItemsTextField;
    tags->setItems({"interview", "thesis"});
    auto *many = new KTUIItemsTextField;
    many->setItems({"interview", "thesis", "fieldwork", "hydrology", "work", "choir", "family", "music",
        "sediment transport in rivers of the north"});
    stage.show(column({searchBar(false), searchBar(true), many, tags}));
    many->beginEditing();
    many->setSelectedItemView(many->viewForItem("choir"));
});

const Scene tags("controls-tags", [](Stage &stage) {
    auto *tags = new KTUIItemsTextField;
    tags->setItems({"interview", "thesis"});
    stage.show(column({tags}));
    tags->beginEditing();
    tags->insert("riv");
});

const Scene views("controls-views", [](Stage &stage) {
    auto *row = new QWidget;
    auto *buttons = new QHBoxLayout(row);
    using Style = KTUIButton::Style;
    const std::pair<const char *, Style> styles[] = {{"Plain", Style::Plain}, {"Outline", Style::Outline},
        {"Filled", Style::Filled}, {"Frame", Style::Frame}, {"Quiet", Style::Translucent}};
    for (const auto &[title, style] : styles)
        buttons->addWidget(KTUIButton::buttonWithTitle(title, {}, {}, {style}));
    auto *ring = new KTUICircularProgressView;
    ring->setPercentProgress(0.6);
    auto *pages = new KTUIPageControl;
    pages->setNumberOfPages(4);
    pages->setCurrentPage(1);
    stage.show(column({row, ring, pages}));
});

const Scene image("controls-image", [](Stage &stage) {
    QImage picture(3000, 2000, QImage::Format_RGB32);
    picture.fill(QColor(0xcfd8dc));
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    for (int ring = 900; ring > 0; ring -= 100) {
        painter.setBrush(QColor::fromHsv(ring * 359 / 900, 160, 220));
        painter.drawEllipse(QPoint(1500, 1000), ring, ring);
    }
    painter.end();
    auto *whole = new KTUIImageView(picture), *part = new KTUIImageView(picture);
    for (auto *view : {whole, part})
        view->setFixedHeight(300);
    stage.show(column({whole, part}));
    part->setRealZoomScale(0.5);
    MainLoop::shared().runUntil([&] { return whole->isLoaded() && part->isLoaded(); }, 60);
});

KTUITimeSelectionSlider *rangeSlider() {
    auto *slider = new KTUITimeSelectionSlider;
    slider->setMaximumValue(2892);
    slider->setRightValue(2045);
    slider->setLeftValue(463);
    return slider;
}

const Scene ranges("controls-range", [](Stage &stage) {
    auto *dragged = rangeSlider(), *focused = rangeSlider(), *disabled = rangeSlider();
    disabled->setEnabled(false);
    auto *choices = new QWidget;
    auto *row = new QHBoxLayout(choices);
    row->setContentsMargins(0, 0, 0, 0);
    for (const char *title : {"5 seconds back", "15 seconds back"})
        row->addWidget(new Button(title));
    auto *held = new KTUIViewWithPopup(Button::withIcon("bookmark-plus-fill", "Add bookmark"));
    held->popupView()->setContentView(choices);
    stage.show(column({new QWidget, dragged, focused, disabled, new QWidget, held}));
    stage.wait();
    const QPointF end(dragged->currentThumbRect().right() - 10, 22);
    QMouseEvent press(QEvent::MouseButtonPress, end, dragged->mapToGlobal(end), Qt::LeftButton,
        Qt::LeftButton, Qt::NoModifier);
    QCoreApplication::sendEvent(dragged, &press);
    focused->leftElement()->setFocus(Qt::TabFocusReason);
    held->setPopupHidden(false);
});

const Scene tips("controls-tips", [](Stage &stage) {
    auto *above = new QWidget, *below = new QWidget;
    for (auto *bar : {above, below})
        bar->setFixedHeight(100);
    stage.show(column({above, below}));
    stage.wait();
    auto *tip = new KTUITipOverlay;
    tip->setTip("Tip:", "Hold the bookmark button to set a mark 5 or 15 seconds back.");
    tip->presentWithStyle(KTUITipOverlay::Style::InsideBottom, above, false);
});

const Scene bands("controls-bands", [](Stage &stage) {
    auto *plain = new KTUIMultiSlider;
    auto *split = new KTUISplitTrackMultiSlider;
    for (auto *sliders : {plain, static_cast<KTUIMultiSlider *>(split)}) {
        sliders->setSliderCount(8);
        sliders->setRange(-12, 12);
        sliders->setSliderLabelTexts({"63", "125", "250", "500", "1k", "2k", "4k", "8k"});
        sliders->setValueDescriptions({6, 6, "%.0f", {}, Theme::color(Theme::Color::Label), 0});
        sliders->setValues({-3, 2, 5, 8, 4, 0, -6, -9});
        sliders->setFixedHeight(240);
    }
    stage.show(column({plain, split}));
});

const Scene rest("controls-rest", [](Stage &stage) {
    auto *badged = new KTUIViewWithBadge(new Button("Inbox"));
    badged->setBadgeText("12");
    badged->setBadgeAlignment(Qt::AlignRight | Qt::AlignTop);
    badged->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    auto *keys = new QWidget;
    KTUIKeyboardKeyButton *held = nullptr;
    auto *row = new QHBoxLayout(keys);
    for (const char *text : {"a", "b", "c"}) {
        auto *key = new KTUIKeyboardKeyButton(QRect(0, 0, 35, 43), text, DeviceIdiom::Phone);
        row->addWidget(key);
        if (*text == 'b')
            held = key;
    }
    row->addStretch();
    auto *charts = new QWidget;
    auto *chartRow = new QHBoxLayout(charts);
    const QList<KTUIChartItem> items{{QColor(0x2a62c6), QColor(0x52c68a), QColor(0xc3c7ce), 0.5},
        {QColor(0xc2272e), {}, QColor(0xc3c7ce), 0.25}};
    for (const bool isSeparate : {true, false}) {
        KTUIPieChartGenerator pie;
        KTUIChartGenerator bars;
        pie.oneBandPerItem = bars.oneBandPerItem = isSeparate;
        pie.imageWidth = bars.imageWidth = 80;
        for (const QImage &image : {pie.pieChartWithItems(items), bars.chartWithItems(items)}) {
            auto *label = new QLabel;
            label->setPixmap(QPixmap::fromImage(image));
            chartRow->addWidget(label);
        }
    }
    stage.show(column({new QWidget, badged, new QWidget, keys, charts}));
    stage.wait();
    held->setPopupHidden(false);
});

} // namespace
