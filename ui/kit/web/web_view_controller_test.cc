/*
 * Uses the web screen as a person would, with pages and failures set up by the tests themselves.
 * Each test presents the screen, finds texts and buttons by what they say, taps, and lets the
 * world settle before it looks again. Together they follow links and the ways back, the host shown
 * below the title, a jump within a page, and failures with another try.
 */
#include "ui/kit/web/web_view_controller.h"

#include <gmock/gmock.h>

#include "platform/system/application.h"
#include "platform/web/testing/web_user.h"
#include "ui/kit/navigation/navigation_controller.h"

namespace dulm {
namespace {

struct KitWebScreen : WebWorld {
    std::shared_ptr<FUEWebViewController> screen;
    KitWebScreen() {
        page("https://a.test/", "<p>First <a href=/next>Next</a> <a href=mailto:help@a.test>Write</a>");
        page("https://a.test/next", "<p>Second");
    }
    void present(const std::string& url) {
        screen = make<FUEWebViewController>(NSURL::fromString(url));
        // The screen is first in its navigation controller and presented over another one, the two
        // conditions for its close button.
        const auto below = make<UIViewController>();
        show(below);
        below->presentViewController(make<FUENavigationController>(screen), true);
        settle();
    }
};

TEST(KitWebScreen, ReadsFollowsGoesBackAndCloses) {
    KitWebScreen web;
    web.present("https://a.test/");
    const auto header =
        std::static_pointer_cast<FUENavigationController>(web.screen->navigationController())->headerViewForViewController(*web.screen);
    const auto text = web.user.find("First Next Write");
    ASSERT_TRUE(text && header);
    // Both are converted to the same coordinates; the page reaches up under the header, so its
    // text has to start at the header's lower edge or below.
    EXPECT_GE(text->convertRectToView(text->bounds(), nullptr).y, header->convertRectToView(header->bounds(), nullptr).maxY());
    ASSERT_TRUE(web.user.tap("Next"));
    web.settle();
    EXPECT_TRUE(web.user.find("Second"));
    ASSERT_TRUE(web.user.tap("Previous page"));
    web.settle();
    EXPECT_TRUE(web.user.find("First Next Write"));
    // Forward once more, so that the escape gesture also has a page to go back to.
    ASSERT_TRUE(web.user.tap("Next"));
    web.settle();
    EXPECT_TRUE(UIScreenReader::current().performEscape());
    web.settle();
    EXPECT_TRUE(web.user.find("First Next Write"));
    ASSERT_TRUE(web.user.tap("Write"));
    web.settle();
    // Just the mail link was handed to the system; the pages visited before it stayed in the
    // screen.
    EXPECT_THAT(UIApplication::sharedApplication().openedURLs, testing::ElementsAre("mailto:help@a.test"));
    ASSERT_TRUE(web.user.tap("Close"));
    web.settle();
    EXPECT_FALSE(web.screen->presentingViewController());
}

TEST(KitWebScreen, SaysWhosePageShowsWhateverItsTitle) {
    // 143 characters, too long for the header, with the telling part at the end. Each run of 60
    // letters stays within the 63 that a host name allows between dots.
    const std::string longHost = "quemba.test." + std::string(60, 'a') + "." + std::string(60, 'b') + ".evil.test";
    KitWebScreen web;
    // The familiar name stands in the title and before the @ of the address, yet neither is the
    // host, which begins after the @.
    web.page("https://quemba.test@xn--qmba-1xa.test/", "<title>quemba.test</title><a href='https://" + longHost + "/'>Next</a>");
    // The delay leaves a time after the tap in which the old page still shows, and so must its
    // host; the 10 seconds run later are enough for the new one.
    web.page("https://" + longHost + "/", "<p>Long", {.delay = 5s});
    web.present("https://quemba.test@xn--qmba-1xa.test/");
    web.screen->setTitle("quemba.test");
    const auto label = [&](const std::string& text) { return std::dynamic_pointer_cast<UILabel>(web.user.find(text)); };
    for (const char* name : {"quemba.test", "xn--qmba-1xa.test"}) ASSERT_TRUE(label(name)) << name;
    EXPECT_LT(label("xn--qmba-1xa.test")->font().pointSize(), label("quemba.test")->font().pointSize());
    ASSERT_TRUE(web.user.tap("Next"));
    web.settle();
    EXPECT_TRUE(label("xn--qmba-1xa.test")) << "the next page is still on its way";
    web.world.run(10s);
    ASSERT_TRUE(label(longHost));
    EXPECT_EQ(label(longHost)->lineBreakMode(), NSLineBreakByTruncatingHead);
    // Loaded without a base address, this text has no host, so the title view leaves the header
    // while the screen's own title remains.
    web.screen->loadHTMLString("<p>Licences");
    web.settle();
    EXPECT_FALSE(label(longHost));
    EXPECT_TRUE(label("quemba.test"));
}

TEST(KitWebScreen, GoesBackAfterAJumpOnItsPage) {
    KitWebScreen web;
    // The first tall paragraph puts the target more than 2000 down, and the second leaves enough
    // below it to scroll that far.
    web.page("https://a.test/", "<a href=#end>Down</a><p style='height: 3000px'><p id=end>End<p style='height: 3000px'>");
    web.present("https://a.test/");
    ASSERT_TRUE(web.user.tap("Down"));
    web.settle();
    const double there = web.screen->webView()->scrollView()->contentOffset().y;
    EXPECT_GT(there, 2000);
    ASSERT_TRUE(web.user.tap("Previous page"));
    web.settle();
    // At the top the offset may be below 0, by as much as the bars cover.
    EXPECT_LE(web.screen->webView()->scrollView()->contentOffset().y, 0);
    // One request in all: the jump and the way back load nothing, yet both have to reach the
    // toolbar's buttons.
    EXPECT_EQ(web.servers.heard().size(), 1U);
}

TEST(KitWebScreen, SaysWhyThereIsNoPageAndTriesAgain) {
    struct Case {
        NSURLError error;  // or else the page's
        int status;
        const char *page, *reason;
    };
    // The first two cases fail before any answer comes; the other two get an answer with an error
    // status and no text to read, where a blank page would explain nothing.
    for (const Case& c : {
             Case{NSURLErrorNotConnectedToInternet, 0, "", "wants it so"},
             Case{NSURLErrorCancelled, 0, "", "can't prove"},  // as the network stack calls a certificate that it doesn't trust
             Case{{}, 404, "", "no such page"},
             Case{{}, 500, "<title>Error</title><style>p {}</style> ", "has failed (500)"},
         }) {
        // A world of its own for each case, so that no page or history is left from the one
        // before.
        KitWebScreen web;
        if (c.error)
            web.servers.failOn("https://b.test/", c.error);
        else
            web.page("https://b.test/", c.page, {.status = c.status});
        web.present("https://b.test/");
        const auto failure = std::dynamic_pointer_cast<UILabel>(web.user.find("web page failure"));
        ASSERT_TRUE(failure) << c.reason;
        EXPECT_THAT(failure->text(), testing::HasSubstr(c.reason));
        // The same address now has a page. None was shown before, so Reload has to start from the
        // address that the screen kept.
        web.page("https://b.test/", "<p>Back again");
        ASSERT_TRUE(web.user.tap("Reload"));
        web.settle();
        EXPECT_TRUE(web.user.find("Back again"));
        EXPECT_FALSE(web.user.find("web page failure"));
    }
}

}  // namespace
}  // namespace dulm
