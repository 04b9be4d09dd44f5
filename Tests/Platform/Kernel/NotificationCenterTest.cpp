// Labels: threads
#include "Platform/Kernel/NotificationCenter.h"

TEST(NotificationCenter, ReachesThoseWhoAskedForTheNameAndTheObject) {
    auto &center = NotificationCenter::defaultCenter();
    const QString name = u"changed"_s;
    auto mine = make<Object>(), other = make<Object>();
    QStringList heard;
    auto any = center.addObserver(
        name, [&](const Notification &notice) { heard << "any " + notice.userInfo["n"].toString(); });
    auto one = center.addObserver(
        name, [&](const Notification &notice) { heard << "mine " + notice.userInfo["n"].toString(); }, mine);
    center.post(name, mine, {{"n", 1}});
    center.post(name, other, {{"n", 2}});
    center.post(name, nullptr, {{"n", 3}});
    center.post(u"else"_s, mine);
    any.end();
    center.post(name, mine, {{"n", 4}});
    EXPECT_EQ(heard, (QStringList{"any 1", "mine 1", "any 2", "any 3", "mine 4"}));
}
