#include "Platform/Interface/ObservationAdaptor.h"

#include <thread>

TEST(ObservationAdaptor, CallsOnTheMainThreadWhileTheReceiverLives) {
    struct Light : Object {
        bool isOn = false;
        QVariant valueForKey(const QString &) const override { return isOn; }
        void setOn(bool value) {
            ChangeScope change(this, u"on"_s);
            isOn = value;
        }
    };
    auto &loop = MainLoop::shared();
    const auto light = make<Light>();
    auto receiver = std::make_unique<QObject>();
    QList<bool> heard;
    observeFor(receiver.get(), light, u"on"_s, [&](const Change &change) {
        EXPECT_TRUE(loop.isMainThread());
        heard << change.newValue.toBool();
    });
    light->setOn(true);
    std::thread([&] { light->setOn(false); }).join();
    EXPECT_EQ(heard, (QList<bool>{false, true}));
    loop.runPending();
    EXPECT_EQ(heard, (QList<bool>{false, true, false}));

    std::thread([&] { light->setOn(true); }).join();
    receiver.reset(); // With a call on its way.
    loop.runPending();
    light->setOn(false);
    EXPECT_EQ(heard.size(), 3);
}
