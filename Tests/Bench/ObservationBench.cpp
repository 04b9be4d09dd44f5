#include "Platform/Kernel/Object.h"

#include <QObject>

#include <chrono>
#include <cstdio>

// One observed change with two observers, against the cost of Qt's own notification of two listeners.

namespace {

class Listener : public Observer {
public:
    qint64 count = 0;
    void observeValueForKey(const QString &, Object *, const Change &, void *) override { ++count; }
};

template <typename Call>
double nanosecondsEach(int rounds, const Call &call) {
    const auto start = std::chrono::steady_clock::now();
    for (int round = 0; round < rounds; ++round)
        call();
    return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count() /
           rounds;
}

} // namespace

int main() {
    constexpr int rounds = 2'000'000;
    const QString key = u"position"_s;
    auto object = make<Object>();
    auto first = std::make_shared<Listener>(), second = std::make_shared<Listener>();
    object->addObserver(first, key);
    object->addObserver(second, key);
    const double ours = nanosecondsEach(rounds, [&] { ChangeScope change(object.get(), key); });

    QObject sender;
    qint64 count = 0;
    for (int listener = 0; listener < 2; ++listener)
        QObject::connect(&sender, &QObject::objectNameChanged, &sender, [&] { ++count; });
    bool flip = false;
    const QString names[] = {u"a"_s, u"b"_s};
    const double qt = nanosecondsEach(rounds, [&] { sender.setObjectName(names[flip = !flip]); });

    std::printf("observed change, 2 observers: %.0f ns; Qt signal, 2 slots: %.0f ns; ratio %.2f\n", ours, qt,
        ours / qt);
    return first->count + second->count + count == 4ll * rounds ? 0 : 1;
}
