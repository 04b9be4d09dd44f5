#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"

#include <QObject>

#include <chrono>
#include <cstdio>

// A million updates of a progress with two listeners, against a Qt signal with two slots.

namespace {

class Listener : public KTNSProgressListeningDelegate {
public:
    qint64 count = 0;
    void progressDidFinish(const KTNSProgress::Pointer &) override {}
    void progressDidIncreaseBy(const KTNSProgress::Pointer &, float) override { ++count; }
};

template <typename Call>
double seconds(const Call &call) {
    const auto start = std::chrono::steady_clock::now();
    call();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

} // namespace

int main() {
    constexpr int updates = 1'000'000;
    auto progress = KTNSProgress::progress();
    auto first = std::make_shared<Listener>(), second = std::make_shared<Listener>();
    progress->setMaxProgress(updates);
    progress->addProgressListeningDelegate(first);
    progress->addProgressListeningDelegate(second);
    const double ours = seconds([&] {
        for (int update = 1; update <= updates; ++update)
            progress->setCurrentProgress(float(update));
    });
    progress->setProgressFinishedWithError();

    QObject sender;
    qint64 count = 0;
    for (int listener = 0; listener < 2; ++listener)
        QObject::connect(&sender, &QObject::objectNameChanged, &sender, [&] { ++count; });
    const QString names[] = {u"a"_s, u"b"_s};
    const double qt = seconds([&] {
        for (int update = 0; update < updates; ++update)
            sender.setObjectName(names[update % 2]);
    });

    std::printf("1,000,000 progress updates, 2 listeners: %.3f s; Qt signal, 2 slots: %.3f s; ratio %.2f\n",
        ours, qt, ours / qt);
    return first->count + second->count + count == 4ll * updates ? 0 : 1;
}
