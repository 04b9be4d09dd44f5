#include "InHouseLibrary/Usage/StoreLinks.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Usage/MakerServices.h"
#include "Tests/Support/QtPrinters.h"

#include <gtest/gtest.h>

TEST(StoreLinks, ExistOnlyForWhatIsOffered) {
    auto &settings = KTLibrarySettings::sharedSettings();
    settings.setObject(u"47"_qs, u"AppiTunesID"_qs);
    EXPECT_TRUE(KT_appStoreReviewURL().isNull());
    settings.setObject(u"https://store.example"_qs, u"StoreURL"_qs);
    settings.setObject(u"a&b"_qs, u"AppInternalID"_qs);
    EXPECT_EQ(KT_appStoreReviewURL().toString(),
        u"https://store.example/app/appName/id47?mt=8&action=write-review"_qs);
    EXPECT_EQ(KT_appStoreURLWithAffiliate(true).toString(),
        u"https://store.example/app/id47?mt=8&uo=4&at=47q81Z&ct=app-a%26b"_qs);
    settings.setObject({}, u"AppiTunesID"_qs);
    EXPECT_TRUE(KT_appStoreReviewURL().isNull());
    settings.setObject(u"sonvera"_qs, u"AppiTunesName"_qs);
    EXPECT_EQ(KT_appStoreReviewURL().toString(), u"https://store.example/sonvera"_qs);
}

TEST(MakerServices, AreReachedOnlyWhereNobodyCanListen) {
    const std::pair<QString, QString> cases[] = {
        {{}, {}},
        {u"http://maker.example"_qs, {}},
        {u"ftp://localhost"_qs, {}},
        {u"https://maker.example/base/"_qs, u"https://maker.example/base/ip/login.php?a=1"_qs},
        {u"http://127.0.0.1:80"_qs, u"http://127.0.0.1:80/ip/login.php?a=1"_qs},
        {u"http://127.0.0.1.example"_qs, {}},
        {u"http://[::1]"_qs, u"http://[::1]/ip/login.php?a=1"_qs},
    };
    for (const auto &[base, url] : cases) {
        KTLibrarySettings::sharedSettings().setObject(base, u"ServicesURL"_qs);
        EXPECT_EQ(KT_servicesURLWithPath(u"/ip/login.php"_qs, u"a=1"_qs).toString(), url);
    }
}
