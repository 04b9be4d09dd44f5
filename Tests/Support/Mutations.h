#pragma once

#include <QByteArray>

#include <random>

/// Hands `use` damaged copies of `data`: bytes changed, cut, repeated and moved. The same ones in every run.
template <typename Use>
void forEachMutation(const QByteArray &data, int count, const Use &use) {
    std::mt19937 random(1);
    const auto below = [&](qsizetype limit) { return limit > 0 ? qsizetype(random() % quint64(limit)) : 0; };
    for (int i = 0; i < count; ++i) {
        QByteArray damaged = data;
        for (int change = 0; change <= below(4); ++change) {
            const qsizetype place = below(damaged.size());
            switch (below(5)) {
            case 0:
                damaged[place] = char(random());
                break;
            case 1:
                damaged[place] = char(damaged[place] ^ 1 << below(8));
                break;
            case 2:
                damaged.remove(place, below(8));
                break;
            case 3:
                damaged.insert(place, damaged.mid(below(damaged.size()), below(32)));
                break;
            default:
                damaged[place] = "\x00\xff\x7f\x80"[below(4)];
            }
            if (damaged.isEmpty())
                break;
        }
        use(damaged);
    }
}
