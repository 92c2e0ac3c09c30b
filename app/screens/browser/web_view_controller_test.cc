/*
 * Drives the controller in a window against simulated servers and a simulated user, once for each
 * kind of web view. The tests load a page, let the world settle, and then check three things: the
 * events the delegate wrote down, the links that left the application, and what is on the screen.
 * They cover prompts before calls, retry after failure, saving pictures and restoring a page.
 */
#include "app/screens/browser/web_view_controller.h"

#include <gmock/gmock.h>

#include "platform/graphics/photo_album.h"
#include "platform/storage/keyed_archive.h"
#include "platform/system/application_delegate.h"
#include "platform/system/phone_user.h"
#include "platform/web/testing/web_user.h"
#include "ui/framework/base/window.h"
#include "ui/framework/links/external_application_launcher.h"
#include "ui/framework/links/external_url_prompter.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Writes each callback as one line of text, so a test can look for single events without fixing
// their order or number.
struct Screen : NSObject, JEUWebViewControllerDelegate {
    std::string events;
    void didStartLoadingDistinctPageWithURLString(JEUWebViewController&, const std::string& url) override {
        events += "page " + url + "\n";
    }
    void didUpdateTitle(JEUWebViewController&, const Text& title, const std::string&) override {
        events += "title " + title.value_or("-") + "\n";
    }
    void didUpdateThemeColor(JEUWebViewController&, const Text& color, const std::string&) override {
        events += "color " + color.value_or("-") + "\n";
    }
    void webViewControllerDidFinishLoad(JEUWebViewController&) override { events += "finished\n"; }
    void didFailLoadWithError(JEUWebViewController&, const NSError&) override { events += "failed\n"; }
    void webViewControllerWillShowRedirectPromptWithoutContent(JEUWebViewController&) override { events += "empty\n"; }
    std::string take() { return std::exchange(events, ""); }
};

// Passes a link back to the shared application, whose openedURLs the tests read through left().
struct Delegate : NSObject, UIApplicationDelegate, VRNOpenInAppControllerDelegate {
    std::optional<bool> openURL(const NSURL& link) override { return UIApplication::sharedApplication().openURL(link.absoluteString()); }
};

struct Browser : testing::TestWithParam<uint64_t>, WebWorld {
    Browser() {
        UIApplication::sharedApplication().setDelegate(application);
        controller = make<JEUWebViewController>(screen, GetParam());
        window = make<JEUWindow>();
        window->setRootViewController(controller);
        // Showing the controller runs viewWillAppear(), which puts in the theme color script of
        // the newer kind. So this comes before a page is opened.
        window->makeKeyAndVisible();
    }
    void open(const std::string& url) {
        controller->loadURL(NSURL::fromString(url));
        settle();
    }
    // Empties the list as it hands it over, so a second call reports only what has left since.
    std::vector<std::string> left() { return std::exchange(UIApplication::sharedApplication().openedURLs, {}); }
    bool isAsked() { return JEUExternalURLPrompter::sharedPrompter().isPromptOnScreen; }

    const std::shared_ptr<Delegate> application = make<Delegate>();
    // Held here because the controller keeps its delegate weakly; without an owner the events
    // would go nowhere.
    const std::shared_ptr<Screen> screen = make<Screen>();
    std::shared_ptr<JEUWebViewController> controller;
};
INSTANTIATE_TEST_SUITE_P(Kinds, Browser, testing::Values(JEUWebViewController::Older, JEUWebViewController::Newer));

TEST_P(Browser, TellsItsScreenAboutThePage) {
    page("https://a.test", "<title>One</title><meta name=theme-color content='#ff0000'>");
    open("https://a.test");
    const std::string events = screen->take();
    for (const char* event : {"page https://a.test", "title One", "color #ff0000", "finished"}) EXPECT_THAT(events, HasSubstr(event));
    // The delegate hears the address as it was given, while currentURL() has gained the slash.
    EXPECT_EQ(controller->currentURL().absoluteString(), "https://a.test/");
    EXPECT_EQ(controller->currentPageTitle(), "One");
}

TEST_P(Browser, DialsUnaskedOnlyFromTheMakersOwnPage) {
    struct Case {
        const char *page, *thenTapped;
        bool isAsked;
    };
    page("https://www.quemba.test/", "<a href='tel:117'>Call</a> <a href='https://a.test/redirect'>Shop</a>");
    page("https://a.test/", "<a href='tel:117'>Call</a>");
    page("https://a.test/redirect", "", {.status = 302, .fields = {{"Location", "tel:0900"}}});
    // The first case then shows a stranger's page after the maker's, and its call must still be
    // asked about.
    open("https://www.quemba.test/");  // a page before must not speak for the next
    for (const Case& c : {Case{"https://a.test/", "Call", true}, Case{"https://www.quemba.test/", "Call", false},
                          Case{"https://www.quemba.test/", "Shop", true}}) {
        open(c.page);
        // Drops what opening the page may have sent out, so the count below belongs to the tap
        // alone.
        left();
        ASSERT_TRUE(user.tap(c.thenTapped)) << c.page;
        settle();
        EXPECT_EQ(isAsked(), c.isAsked) << c.page << c.thenTapped;
        EXPECT_EQ(left().size(), c.isAsked ? 0U : 1U) << c.page << c.thenTapped;
        if (c.isAsked) { EXPECT_TRUE(user.tap("Cancel")); }
        settle();
    }
}

// Shop goes from a.test straight to a call. Detour passes through the maker's host first, which
// must not clear the stranger before it.
TEST_P(Browser, AsksWhenAStrangerOnTheWayLeadsToACall) {
    const auto leadsTo = [](const char* url) { return ServerAnswer{.status = 302, .fields = {{"Location", url}}, .delay = 500ms}; };
    page("https://www.quemba.test/", "<a href='https://a.test/shop'>Shop</a> <a href='https://a.test/detour'>Detour</a>");
    page("https://a.test/shop", "", leadsTo("tel:0900"));
    page("https://a.test/detour", "", leadsTo("https://www.quemba.test/url"));
    page("https://www.quemba.test/url", "", leadsTo("tel:0900"));
    open("https://www.quemba.test/");
    for (const char* link : {"Shop", "Detour"}) {
        ASSERT_TRUE(user.tap(link));
        world.run(200ms);
        // At 200 ms the first answer, due after 500 ms, is still out. Its cancellation arrives
        // while the second load is under way and must leave that load's flag alone.
        ASSERT_TRUE(user.tap(link));  // the first load ends as cancelled
        settle();
        EXPECT_TRUE(isAsked()) << link;
        EXPECT_THAT(left(), IsEmpty()) << link;
        user.tap("Cancel");
        settle();
    }
}

// The only answer is a redirect to a call, so no page ever arrives and pageInSight() is empty when
// the prompt comes up.
TEST_P(Browser, TellsThatALinkLeavesBeforeThereIsAPage) {
    page("https://a.test/", "", {.status = 302, .fields = {{"Location", "tel:117"}}});
    open("https://a.test/");
    EXPECT_TRUE(isAsked());
    EXPECT_THAT(screen->take(), HasSubstr("empty\n"));
}

TEST_P(Browser, TriesAgainWhenTheFirstPageHasFailed) {
    servers.failOn("https://a.test/", NSURLErrorNotConnectedToInternet);
    open("https://a.test/");
    EXPECT_THAT(screen->take(), HasSubstr("failed"));
    page("https://a.test/", "<title>Back again</title>");
    // The web view has no page to reload, so this passes only if the controller loads currentURL_
    // again.
    controller->reload();
    settle();
    EXPECT_EQ(controller->currentPageTitle(), "Back again");
    // Loading the same address twice is no move, so there is still no page before it.
    EXPECT_FALSE(controller->previousURL());
}

TEST_P(Browser, SavesThePictureThatIsPressedLong) {
    const std::string picture = make<UIImage>(std::make_shared<Bitmap>(2, 2))->pngRepresentation()->string();
    // no-store keeps the page's copy from being reused, and the delay of 1 s leaves the fetch
    // unfinished at the check after 500 ms.
    servers.on("https://a.test/cat.png",
               always({.fields = {{"Content-Type", "image/png"}, {"Cache-Control", "no-store"}}, .body = picture, .delay = 1s}));
    page("https://a.test/", "<p>Text</p><img src=cat.png style='width: 200px; height: 100px; display: block'>");
    open("https://a.test/");
    user.press({100, 20}, 1s);
    EXPECT_FALSE(user.find("Save image")) << "a text";
    user.press({100, 100}, 1s);
    settle();
    const bool isOlder = GetParam() == JEUWebViewController::Older;
    // The long press is set up for the older kind alone, so the newer one must show no sheet and
    // save nothing.
    EXPECT_EQ(user.tap("Save image"), isOlder);
    world.run(500ms);
    EXPECT_EQ(user.find("Fetching…") != nullptr, isOlder);
    settle();
    EXPECT_EQ(PhotoAlbum::current().photos.size(), isOlder ? 1U : 0U);
}

TEST_P(Browser, SavesNoPictureOfTheLastOneForTheNext) {
    if (GetParam() != JEUWebViewController::Older) return;
    PhoneUser::current().becomes("ada");
    page("https://a.test/", "<img src=adas.png style='width: 200px; height: 100px; display: block'>");
    open("https://a.test/");
    user.press({100, 50}, 1s);
    settle();
    ASSERT_TRUE(user.find("Save image"));
    // Counted before the user changes, so the loop below sees just the requests made from then on.
    const size_t before = servers.heard().size();
    PhoneUser::current().becomes("ben");
    user.tap("Save image");
    settle();
    // The page itself may be loaded again for the new user, but the picture chosen by the last one
    // must not be fetched.
    for (size_t i = before; i < servers.heard().size(); ++i) EXPECT_EQ(servers.heard()[i].url, "https://a.test/");
}

TEST_P(Browser, KeepsTheAddressAsItWasWhenItComesBack) {
    // Decoding would split q at %26 and start a fragment at %23, and %FF alone is not valid UTF-8.
    // So the address survives only if it is saved as written.
    const std::string url = "https://a.test/find?q=a%26b%2Fc%23d&x=%FF";
    page("https://a.test/find", "<title>Found</title>");
    open(url);
    NSKeyedArchiver coder;
    controller->encodeRestorableStateWithCoder(coder);
    const auto again = make<JEUWebViewController>(screen, GetParam());
    NSKeyedUnarchiver saved(*coder.finishEncoding());
    again->decodeRestorableStateWithCoder(saved);
    // Decoding has loaded nothing yet; the page comes when the window shows the controller.
    window->setRootViewController(again);
    settle();
    EXPECT_EQ(again->currentURL().absoluteString(), url);
    EXPECT_EQ(again->currentPageTitle(), "Found");
}

}  // namespace
}  // namespace dulm
