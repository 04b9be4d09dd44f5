/*
 * Checks which links the settings allow: store links need a store address and either an id or a
 * name, and service links need a base that is encrypted or local.
 */
#include "InHouseLibrary/Usage/StoreLinks.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Usage/MakerServices.h"
#include "Tests/Support/QtPrinters.h"

#include <gtest/gtest.h>

TEST(StoreLinks, ExistOnlyForWhatIsOffered) {
    auto &settings = KTLibrarySettings::sharedSettings();
    settings.setObject(u"47"_s, u"AppiTunesID"_s);
    // An id alone isn't enough while no store address is set.
    EXPECT_TRUE(KT_appStoreReviewURL().isNull());
    settings.setObject(u"https://store.example"_s, u"StoreURL"_s);
    // The ampersand must become %26, or it would end the ct parameter early.
    settings.setObject(u"a&b"_s, u"AppInternalID"_s);
    EXPECT_EQ(KT_appStoreReviewURL().toString(),
        u"https://store.example/app/appName/id47?mt=8&action=write-review"_s);
    EXPECT_EQ(KT_appStoreURLWithAffiliate(true).toString(),
        u"https://store.example/app/id47?mt=8&uo=4&at=47q81Z&ct=app-a%26b"_s);
    settings.setObject({}, u"AppiTunesID"_s);
    EXPECT_TRUE(KT_appStoreReviewURL().isNull());
    // Without an id, the name becomes the path.
    settings.setObject(u"sonvera"_s, u"AppiTunesName"_s);
    EXPECT_EQ(KT_appStoreReviewURL().toString(), u"https://store.example/sonvera"_s);
}

TEST(MakerServices, AreReachedOnlyWhereNobodyCanListen) {
    // Plain HTTP is accepted only for the machine itself. The whole host is compared:
    // 127.0.0.1.example merely begins like a local address and gives no link.
    const std::pair<QString, QString> cases[] = {
        {{}, {}},
        {u"http://maker.example"_s, {}},
        {u"ftp://localhost"_s, {}},
        {u"https://maker.example/base/"_s, u"https://maker.example/base/ip/login.php?a=1"_s},
        {u"http://127.0.0.1:80"_s, u"http://127.0.0.1:80/ip/login.php?a=1"_s},
        {u"http://127.0.0.1.example"_s, {}},
        {u"http://[::1]"_s, u"http://[::1]/ip/login.php?a=1"_s},
    };
    for (const auto &[base, url] : cases) {
        KTLibrarySettings::sharedSettings().setObject(base, u"ServicesURL"_s);
        EXPECT_EQ(KT_servicesURLWithPath(u"/ip/login.php"_s, u"a=1"_s).toString(), url);
    }
}
