#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"

#include <QElapsedTimer>
#include <QLoggingCategory>

#include <cstdio>

// A log line that is switched off, against one of Qt's that is.

namespace {
constexpr int lines = 50'000'000;

double nanosecondsPerLine(const auto &line) {
    QElapsedTimer timer;
    timer.start();
    for (int index = 0; index < lines; ++index)
        line(index);
    return double(timer.nsecsElapsed()) / lines;
}
} // namespace

int main() {
    const auto logger = make<KTNSLogger>(u"Bench"_s)->loggerWithSubCategory(u"Part"_s);
    const QLoggingCategory category("bench", QtCriticalMsg);
    const QString name = u"name"_s;
    const double ours = nanosecondsPerLine([&](int index) { logger->debug("%@: %d", name, index); });
    const double qt = nanosecondsPerLine([&](int index) { qCDebug(category) << name << index; });
    std::printf("A switched-off log line: %.2f ns; Qt's: %.2f ns; ratio %.2f\n", ours, qt, ours / qt);
    return 0;
}
