// A picture of 100 megapixels is zoomed from the whole to its own resolution and back, and moved there. Each
// frame has 16 ms.
#include "InHouseLibrary/Interface/Controls/KTUIImageView.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QPainter>

#include <cstdio>

int main(int argc, char **argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    QImage image(10000, 10000, QImage::Format_RGB32);
    for (int y = 0; y < image.height(); ++y) {
        auto *line = reinterpret_cast<QRgb *>(image.scanLine(y));
        for (int x = 0; x < image.width(); ++x)
            line[x] = qRgb(x, y, x * y >> 8);
    }
    KTUIImageView view;
    view.resize(1920, 1080);
    view.show();
    QImage screen(view.size(), QImage::Format_RGB32);
    QElapsedTimer timer;
    const auto frame = [&] {
        timer.restart();
        view.render(&screen);
        return double(timer.nsecsElapsed()) / 1e6;
    };

    timer.start();
    view.setImage(image);
    std::printf("set in %.1f ms, ", double(timer.nsecsElapsed()) / 1e6);
    std::printf("first frame %.1f ms, ", frame());
    timer.restart();
    if (!MainLoop::shared().runUntil([&] { return view.isLoaded(); }, 60))
        return 1;
    std::printf("loaded after %.0f ms\n", double(timer.nsecsElapsed()) / 1e6);
    double slowest = 0, sum = 0;
    int count = 0;
    for (double scale = view.minimumZoomScale(); scale < 1; scale *= 1.02) {
        view.setRealZoomScale(scale);
        const double time = frame();
        slowest = std::max(slowest, time);
        sum += time;
        ++count;
    }
    std::printf("%d frames, %.1f ms each, the slowest %.1f ms\n", count, sum / count, slowest);
    return 0;
}
