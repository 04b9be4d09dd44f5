#include "InHouseLibrary/Interface/Controls/KTUITipOverlay.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Usage/Prompts/KTNSURLSessionService.h"
#include "Tests/Support/InterfaceTest.h"

#include <QJsonDocument>

namespace {

class TipOverlayTest : public InterfaceTest, public KTUITipOverlayDelegate {
protected:
    TipOverlayTest() {
        bar = new QWidget;
        // The bar covers the rows 600 to 699, and the places expected below are reckoned from
        // these numbers.
        bar->setGeometry(0, 600, 390, 100);
        show(bar);
        tips = new KTUITipOverlay(window.get());
        tips->setDelegate(this);
    }
    void tipOverlayWillHide(KTUITipOverlay *) override { told << "will hide"; }
    void tipOverlayDidHide(KTUITipOverlay *) override { told << "did hide"; }
    void tipOverlayTouchDownInside(KTUITipOverlay *) override { told << "inside"; }
    static QVariantMap tip(const QString &text, const QVariantMap &more = {}) {
        // Starts from a copy of the further keys, so a "Text" among them would be replaced.
        QVariantMap tip = more;
        tip["Text"] = text;
        return tip;
    }
    QWidget *bar;
    KTUITipOverlay *tips;
    QStringList told;
};

TEST_F(TipOverlayTest, OnlyTipsThatSuitAreShownInTurn) {
    bool isTrue = true;
    // The variable is captured by reference, so changing it later changes the answer while the
    // strip is showing.
    KTUITipOverlay::registerCondition("Trial", "isRunning", [&] { return isTrue; });
    tips->setTipsArray({tip("one"), tip("other", {{"BundleIdentifier", "other"}, {"Condition", "isRunning"}}),
        tip("trial", {{"Class", "Trial"}, {"Condition", "isRunning"}}),
        tip("unknown", {{"Class", "System"}, {"Condition", "halt"}})});
    // An index past the four tips starts again at the first: "one" is shown and the next index is
    // 1.
    tips->setTipsArrayNextIndex(9);
    tips->presentWithStyle(KTUITipOverlay::Style::Above, bar, true);
    settle();
    EXPECT_EQ(tips->displayedText(), "Tip: one");
    EXPECT_EQ(tips->tipsArrayNextIndex(), 1);
    // The second tip names another bundle and is passed over, so the third one follows.
    settle(9.5);
    EXPECT_EQ(tips->displayedText(), "Tip: trial");
    isTrue = false;
    // Now "trial" no longer holds and "halt" was never registered for "System", so the turn wraps
    // round to "one".
    settle(10);
    EXPECT_EQ(tips->displayedText(), "Tip: one");
    // A list without a suitable tip takes the visible strip away at once.
    tips->setTipsArray({tip("other", {{"BundleIdentifier", "other"}})});
    EXPECT_FALSE(tips->isVisible());
}

TEST_F(TipOverlayTest, TheStripIsAsHighAsItsTipAndGoesAtATouch) {
    using Style = KTUITipOverlay::Style;
    tips->setTip("Tip:", "Short");
    for (const Style style : {Style::Above, Style::Below, Style::InsideTop, Style::InsideBottom}) {
        tips->presentWithStyle(style, bar, true);
        settle();
        const int top = tips->mapTo(window.get(), QPoint()).y();
        EXPECT_EQ(tips->size(), QSize(390, 44));
        // For a strip 44 high: 600 - 44 = 556 above, 700 below, 600 at the inner top and 700 - 44
        // = 656 at the inner bottom.
        EXPECT_EQ(top, style == Style::Above       ? 556
                       : style == Style::Below     ? 700
                       : style == Style::InsideTop ? 600
                                                   : 656);
        tips->disappear(true);
        settle();
    }
    told.clear();
    tips->presentWithStyle(Style::Above, bar, false);
    // The strip grows while it is shown and must grow upwards, as its last row has to stay at 599,
    // just above the bar.
    tips->setTip("Tip:", QString("A long text. ").repeated(20));
    EXPECT_GT(tips->height(), 80);
    EXPECT_EQ(tips->geometry().bottom(), 599);

    QTest::mousePress(window.get(), Qt::LeftButton, {}, {5, 5});
    settle();
    EXPECT_FALSE(tips->isVisible());
    // No "inside" is told, because the press fell outside the strip.
    EXPECT_EQ(told, (QStringList{"will hide", "did hide"}));
    tips->presentWithStyle(Style::Above, bar, false);
    QTest::keyClick(window.get(), Qt::Key_Down);
    settle();
    EXPECT_FALSE(tips->isVisible());
    told.clear();
    // Without this setting a press on the strip is told to the delegate and changes nothing else.
    // A time limit set afterwards still applies to the strip already shown.
    tips->setDisappearOnTouch(false);
    tips->presentWithStyle(Style::Above, bar, false);
    QTest::mousePress(tips, Qt::LeftButton);
    EXPECT_TRUE(tips->isVisible());
    EXPECT_EQ(told, (QStringList{"inside"}));
    tips->setDisappearAfter(5);
    settle(6);
    EXPECT_FALSE(tips->isVisible());
}

/// Keeps what is posted, and has no models.
class Service : public KTNSURLSessionService {
public:
    void requestData(const HttpRequest &request, DataCompletion completion) override {
        if (request.method == u"POST")
            told << QJsonDocument::fromJson(request.body)["result"].toBool();
        // Answers before returning and with an error, for posts and other requests alike, so
        // callers have to manage without a reply.
        completion({}, {}, Error::url(UrlError::CannotFindHost));
    }
    QList<bool> told;
};

TEST_F(TipOverlayTest, AskingForAReviewReportsOnce) {
    const auto service = make<Service>();
    KTNSURLSessionService::setSharedSession(service);
    KTLibrarySettings::sharedSettings().setObject("https://maker.example", "ServicesURL");
    const auto ask = [&] {
        KTUITipOverlayAskReview::presentAskForReviewWithStyle(KTUITipOverlay::Style::Below, bar, false);
        KTUITipOverlay *shown = nullptr;
        MainLoop::shared().runUntil(
            [&] {
                // The strip is not handed out by the call above, so it is looked for among the
                // window's children, leaving out the fixture's own.
                for (auto *child : window->findChildren<QWidget *>()) {
                    auto *strip = dynamic_cast<KTUITipOverlay *>(child);
                    if (strip && strip != tips && strip->isVisible())
                        shown = strip;
                }
                return shown != nullptr;
            },
            60);
        return shown;
    };
    QTest::mousePress(ask(), Qt::LeftButton);
    // Long enough for a second report to show up if the strip sent one after the touch.
    settle(20);
    EXPECT_EQ(service->told, QList<bool>{true});
    EXPECT_TRUE(ask());
    // Left untouched, the strip reports false by itself.
    settle(11);
    EXPECT_EQ(service->told, (QList<bool>{true, false}));
}

} // namespace
