#include "SonveraShared/Model/RecordingList.h"
#include "Tests/Bench/Times.h"

#include <cstdio>
#include <map>

// Memos into the sorted list, at once and one by one, and found again by name, against std::multimap.

namespace {
void measure(int count) {
    QList<Recording::Pointer> recordings[2];
    std::multimap<double, QString> known;
    const auto list = make<RecordingList>(), other = make<RecordingList>();
    const double made = milliseconds([&] {
        for (int i = 0; i < count; ++i)
            for (const auto &owner : {list, other}) {
                const QString name = QString::number(i);
                const RecordingRow row{
                    .uid = name, .title = name, .fileName = name, .date = Date(i * 7919 % count)};
                recordings[owner == other].append(make<Recording>(row, RecordingDatabase::Pointer(), owner));
            }
    });
    const double atOnce = milliseconds([&] { list->addRecordings(recordings[0]); });
    const double oneByOne = milliseconds([&] {
        for (const auto &recording : std::as_const(recordings[1]))
            other->addRecording(recording);
    });
    const double found = milliseconds([&] {
        for (int i = 0; i < count; ++i)
            if (!list->recordingForFileName(QString::number(i)))
                std::abort();
    });
    const double rival = milliseconds([&] {
        for (int i = 0; i < count; ++i)
            known.emplace(i * 7919 % count, QString::number(i));
    });
    std::printf(
        "%d memos: made in %.1f ms, added at once in %.1f ms, one by one in %.1f ms, found by name in "
        "%.1f ms; std::multimap: %.1f ms\n",
        count, made / 2, atOnce, oneByOne, found, rival);
}
} // namespace

int main() {
    for (const int count : {2'500, 5'000, 10'000, 20'000})
        measure(count);
}
