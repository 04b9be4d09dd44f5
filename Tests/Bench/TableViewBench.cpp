#include "Platform/Interface/Slider.h"
#include "Platform/Interface/TableView.h"
#include "Platform/Interface/Theme.h"
#include "Platform/Interface/Window.h"

#include "Tests/Bench/Memory.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QScrollBar>

#include <cstdio>

// A phone-sized list of 10,000 memos at double density, a slider in every seventh row: one frame of
// scrolling, one insertion, and the memory for it all.

namespace {

class Memos : public TableViewDataSource {
public:
    QStringList titles;
    int numberOfRows(TableView *, int) override { return int(titles.size()); }
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override {
        const bool hasSlider = path.row % 7 == 5;
        auto *cell = table->dequeue(hasSlider ? "Slider" : "Memo");
        if (hasSlider && !cell->accessoryView())
            cell->setAccessoryView(new Slider);
        cell->setText(titles[path.row]);
        cell->setDetailText(u"12 Nov 2026 · 48:12 · interview, thesis"_s);
        return cell;
    }
    QVariant elementForRow(TableView *, const IndexPath &path) override { return titles[path.row]; }
};

/// Paints what has changed, which the window would do at the next beat of the display.
void paint(Window &window) {
    QApplication::sendPostedEvents();
    QEvent now(QEvent::UpdateRequest);
    QApplication::sendEvent(&window, &now);
}

template <typename Call>
double millisecondsEach(int rounds, const Call &call) {
    QElapsedTimer timer;
    timer.start();
    for (int round = 0; round < rounds; ++round)
        call();
    return double(timer.nsecsElapsed()) / 1e6 / rounds;
}

} // namespace

int main(int argc, char **argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    qputenv("QT_SCALE_FACTOR", "2");
    QApplication application(argc, argv);
    Theme::Appearance still;
    still.animates = false;
    Theme::setAppearance(still);
    Window window;
    window.resize(390, 844);
    window.show();
    QApplication::processEvents();

    const qint64 before = memoryInKilobytes();
    auto memos = std::make_shared<Memos>();
    for (int i = 0; i < 10'000; ++i)
        memos->titles << u"Memo %1"_s.arg(i);
    const qint64 filled = memoryInKilobytes();
    auto *table = new TableView(TableView::Style::Plain, &window);
    table->setRowHeight(64);
    table->setDataSource(memos);
    table->resize(window.size());
    table->show();
    QApplication::processEvents();
    std::printf("memory: list %lld KB, of the rows' own texts %lld KB\n", (memoryInKilobytes() - filled),
        filled - before);

    auto *bar = table->verticalScrollBar();
    for (int speed : {12, 64, 844}) {
        bar->setValue(0);
        const double frame = millisecondsEach(400, [&] {
            bar->setValue(bar->value() + speed);
            paint(window);
        });
        std::printf("scroll frame, %3d pixels on: %.2f ms\n", speed, frame);
    }
    const double insertion = millisecondsEach(100, [&] {
        memos->titles.insert(5000, u"New"_s);
        table->insertRows({{0, 5000}});
        paint(window);
    });
    std::printf("one insertion: %.2f ms\n", insertion);
    const double reload = millisecondsEach(20, [&] {
        table->reloadData();
        paint(window);
    });
    std::printf("reload: %.2f ms\n", reload);
    return 0;
}
