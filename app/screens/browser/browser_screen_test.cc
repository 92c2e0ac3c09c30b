/*
 * Drives the whole browser screen as a user would, by taps and by the texts in sight, against
 * servers that the tests set up. The fixture puts the screen in a window under its navigation
 * header, and settle() lets loads and animations come to rest before anything is checked. Where a
 * notice depends on time, the tests let the world's clock run on.
 */
#include "app/screens/browser/browser_screen.h"

#include <gtest/gtest.h>

#include "analytics/gateway/network_monitor.h"
#include "platform/web/testing/web_user.h"
#include "ui/framework/base/window.h"
#include "ui/framework/web/header_colors.h"

namespace dulm {
namespace {

struct BrowserScreen : testing::Test, WebWorld {
    void present(const std::string& url) {
        screen = make<JEUBrowserScreen>(NSURL::fromString(url));
        window = make<JEUWindow>();
        window->setRootViewController(JEUBrowserScreen::inNavigation(screen, NSURL::fromString(url)));
        window->makeKeyAndVisible();
        settle();
    }
    // Loads in the screen that is already there, so the page before it is still in sight when the
    // load begins.
    void open(const std::string& url) {
        screen->page()->loadURL(NSURL::fromString(url));
        settle();
    }
    // Both taps must hit something. An entry that the menu leaves out makes this false, just as a
    // missing menu button does.
    bool choose(const char* entry) {
        const bool isOpen = user.tap("More");
        settle();
        const bool chosen = user.tap(entry);
        settle();
        return isOpen && chosen;
    }
    std::shared_ptr<JEUBrowserScreen> screen;
};

TEST_F(BrowserScreen, FindsTextsOnEachPage) {
    for (const char* url : {"https://a.test/", "https://b.test/"}) page(url, "<p>one two two");
    present("https://a.test/");
    // Each round searches the page in sight and then opens the next. The empty string ends the
    // second round on b.test without another load.
    for (const char* next : {"https://b.test/", ""}) {
        ASSERT_TRUE(choose("Find in page"));
        ASSERT_TRUE(user.type("two\n"));
        settle();
        EXPECT_TRUE(user.find("Next match"));
        ASSERT_TRUE(user.tap("Done"));
        settle();
        if (*next) open(next);
    }
}

TEST_F(BrowserScreen, WearsTheNameAndTheColourOfThePageInSight) {
    page("https://a.test/", "<p>Untitled");
    page("https://b.test/", "<meta name=theme-color content='rgb(255, 0, 0)'><p>Untitled, too");
    present("https://a.test/");
    EXPECT_TRUE(user.find("a.test"));
    open("https://b.test/");
    EXPECT_TRUE(user.find("b.test"));
    // The page has no title, so the screen's own stays empty while the header shows the host.
    EXPECT_EQ(screen->title(), "");
    // The 255 of the CSS colour is 1 here, as components run from 0 to 1.
    EXPECT_EQ(webHeaderColorForURL(NSURL::fromString("https://b.test/")), UIColor::colorWithRed(1, 0, 0));
}

// The same file fails twice. With no page below, the reason stays in the label; above a page it is
// a message that has gone five seconds later, with the page still there.
TEST_F(BrowserScreen, SaysWhyThereIsNoPageAndBelowAnotherOnlyForAWhile) {
    const std::string reason = "This kind of file can't be shown here.";
    servers.on("https://a.test/paper", [](auto&) { return ServerAnswer{.fields = {{"Content-Type", "application/pdf"}}, .body = "%PDF"}; });
    page("https://a.test/", "<p>Untitled");
    present("https://a.test/paper");
    EXPECT_TRUE(user.find(reason));
    open("https://a.test/");
    EXPECT_FALSE(user.find(reason));
    open("https://a.test/paper");
    EXPECT_TRUE(user.find(reason));
    world.run(5s);
    EXPECT_FALSE(user.find(reason));
    EXPECT_TRUE(user.find("Untitled"));
}

TEST_F(BrowserScreen, OffersAnotherTryWhereTheNetworkHasFailed) {
    servers.failOn("https://a.test/", NSURLErrorNotConnectedToInternet);
    present("https://a.test/");
    ASSERT_TRUE(user.tap("Try again"));
    settle();
    // The second try fails as well, and the error must still be there afterwards.
    EXPECT_TRUE(user.find("You are not connected to the internet."));
    page("https://a.test/", "<p>Here at last<img src=/slow>");
    // The picture gets no answer, so the load can't finish. The error has to go as soon as the
    // text is in sight.
    page("https://a.test/slow", "", {.staysSilent = true});
    // Nobody taps this time: news of the network is enough to load the page again.
    NSNotificationCenter::defaultCenter().post(kJEUNotificationNetworkConnected);
    settle();
    EXPECT_TRUE(user.find("Here at last"));
    EXPECT_FALSE(user.find("Try again"));
}

// Status 204 means that there is no content to go to, so text, title and address stay and the load
// counts as over.
TEST_F(BrowserScreen, StaysAsItIsAfterALinkWithoutAPage) {
    page("https://a.test/", "<title>Shop</title><p><a href=/add>Add</a>");
    page("https://a.test/add", "", {.status = 204});
    present("https://a.test/");
    ASSERT_TRUE(user.tap("Add"));
    settle();
    EXPECT_TRUE(user.find("Add"));
    EXPECT_EQ(screen->title(), "Shop");
    EXPECT_EQ(screen->page()->currentURL().absoluteString(), "https://a.test/");
    EXPECT_FALSE(screen->page()->isLoadingDistinctPage());
}

TEST_F(BrowserScreen, SaysThatItWaitsForTheServerOnlyWhileItDoes) {
    struct Case {
        const char* link;
        bool waits;
    };
    page("https://a.test/",
         "<p id=top><a href='mailto:a@a.test' target=_blank>Write</a> <a href='odd:a' target=_blank>Odd</a> <a href=/add>Add</a>"
         "<form method=post action=/><button>Send</button></form><a href=#top>Up</a>");
    page("https://a.test/add", "", {.status = 204});
    present("https://a.test/");
    // The page is already shown, so this silence meets only the form, which posts to the same
    // address.
    page("https://a.test/", "", {.staysSilent = true});
    // Up follows Send on purpose: the notice that Send has left must be gone after a jump within
    // the page.
    for (const Case& c : {Case{"Write", false}, {"Odd", false}, {"Add", false}, {"Send", true}, {"Up", false}}) {
        ASSERT_TRUE(user.tap(c.link));
        settle();
        // Some links may ask before they leave the application. The result is ignored because
        // others don't.
        user.tap("Cancel");
        world.run(10s);
        EXPECT_EQ(user.find("Still waiting for the server.") != nullptr, c.waits) << c.link;
    }
}

}  // namespace
}  // namespace dulm
