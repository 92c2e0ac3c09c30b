/*
 * Runs both kinds of web view, the page monitor, the header colours and the local storage against
 * simulated pages. A test registers pages, shows a view, opens addresses and lets the simulated
 * world settle before it looks at the result. Events are gathered as text, so one comparison
 * checks which came, in what order, and that no others did.
 */
#include <gmock/gmock.h>

#include "foundation/config/file_paths.h"
#include "platform/storage/keyed_archive.h"
#include "platform/storage/user_defaults.h"
#include "platform/web/testing/web_user.h"
#include "ui/framework/web/header_colors.h"
#include "ui/framework/web/local_storage.h"
#include "ui/framework/web/newer_web_view.h"
#include "ui/framework/web/older_web_view.h"
#include "ui/framework/web/page_info_monitor.h"

namespace dulm {
namespace {

std::shared_ptr<NSURLRequest> requestFor(const std::string& url) { return make<NSMutableURLRequest>(NSURL::fromString(url)); }

// Writes down what it is told as words in a string. It must be held by the test, since the views
// keep it weakly.
struct Listener : NSObject, JEUWebViewDelegate {
    std::string events;
    bool allowsNewWindows = true;
    bool shouldStartLoadWithRequest(JEUWebViewProtocol&, const std::shared_ptr<NSURLRequest>&, UIWebViewNavigationType type) override {
        // The navigation type becomes part of the word, so type 5 gives "may5 ".
        events += "may" + std::to_string(type) + " ";
        return true;
    }
    void jeuWebViewDidStartLoad(JEUWebViewProtocol&) override { events += "start "; }
    void jeuWebViewDidFinishLoad(JEUWebViewProtocol&) override { events += "finish "; }
    bool shouldLoadNewWindowRequest(JEUWebViewProtocol&, const std::shared_ptr<NSURLRequest>&) override { return allowsNewWindows; }
    // Empties the record as well, so that the next check sees only newer events.
    std::string take() { return std::exchange(events, ""); }
};

struct WebViews : testing::Test, WebWorld {
    template <class View>
    std::shared_ptr<View> showing() {
        const auto view = make<View>(CGRect(0, 0, 320, 480));
        show(view);
        return view;
    }
    // Returns after the load has settled, so title and events can be checked at once.
    template <class View>
    void open(View& view, const std::string& url) {
        view.jeu_loadRequest(requestFor(url));
        settle();
    }
};

TEST_F(WebViews, TellTheSameOfBothKinds) {
    page("https://a.test/1", "<title>One</title><a href=/2 target=_blank>Another window</a>");
    page("https://a.test/2", "<title>Two</title>");
    const auto listener = make<Listener>();
    // Generic, because the same expectations must hold for both view types.
    const auto visit = [&](auto& view) {
        view.jeu_setDelegate(listener);
        open(view, "https://a.test/1");
        // Type 5 is "other", a load that did not come from a link, a form or the history.
        EXPECT_EQ(listener->take(), "may5 start finish ");
        EXPECT_EQ(view.jeu_title(), "One");
        EXPECT_EQ(view.bxr_stringByEvaluatingJavaScriptFromString("document.title + '!'"), "One!");
        // A script that fails gives none, which differs from an empty string.
        EXPECT_EQ(view.bxr_stringByEvaluatingJavaScriptFromString("no such thing"), std::nullopt);
    };
    visit(*showing<JEUWebView>());
    const auto newer = showing<JEURestorableWKWebView>();
    visit(*newer);
    // With new windows refused, the tap must leave the view on page one. Once they are allowed,
    // the same link opens in this view and the title becomes "Two".
    listener->allowsNewWindows = false;
    ASSERT_TRUE(user.tap("Another window"));
    settle();
    EXPECT_EQ(newer->jeu_title(), "One");
    listener->allowsNewWindows = true;
    ASSERT_TRUE(user.tap("Another window"));
    settle();
    EXPECT_EQ(newer->jeu_title(), "Two");
}

TEST_F(WebViews, TheNewerKindComesBackWithThePagesBefore) {
    for (const char* name : {"a", "b", "c", "d"}) page(std::string("https://a.test/") + name, std::string("<title>") + name + "</title>");
    const auto savedBy = [](const JEURestorableWKWebView& view) {
        NSKeyedArchiver coder;
        // Encoding is not a const method, hence the cast.
        const_cast<JEURestorableWKWebView&>(view).encodeRestorableStateWithCoder(coder);
        return *coder.finishEncoding();
    };
    auto view = showing<JEURestorableWKWebView>();
    // The third address differs from the second only in its fragment, so four loads show three
    // different pages.
    for (const char* url : {"https://a.test/a", "https://a.test/b", "https://a.test/b#x", "https://a.test/c"}) open(*view, url);
    const Data saved = savedBy(*view);

    // A fresh view stands for the one after a relaunch; it has no history but what it decodes.
    view = showing<JEURestorableWKWebView>();
    NSKeyedUnarchiver coder(saved);
    view->decodeRestorableStateWithCoder(coder);
    std::string seen;
    const auto note = [&] {
        settle();
        seen += view->title.get();
    };
    // The first reload after decoding loads the saved page, so the first title noted is "c".
    view->jeu_reload();
    note();
    // Two steps lead from c to b and from b to a. The fragment's address takes no step of its own,
    // or "b" would be noted twice.
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(view->jeu_canGoBack());
        view->jeu_goBack();
        note();
    }
    EXPECT_EQ(seen, "cba");
    EXPECT_FALSE(view->jeu_canGoBack());
    // Nothing is left to go back to, so this must change nothing; the saved state below shows
    // that.
    view->jeu_goBack();
    open(*view, "https://a.test/d");
    NSKeyedUnarchiver again(savedBy(*view));
    EXPECT_EQ(again.decodeObject("_restoredCurrentURL"), Value("https://a.test/d"));
    // Opened from a, page d has only a behind it. Pages b and c, already gone back from, are no
    // longer saved.
    EXPECT_EQ(again.decodeObject("_restoredBackURLs"), Value(Array{"https://a.test/a"}));
}

TEST_F(WebViews, TheMonitorTellsOnlyWhatHasChanged) {
    struct Told : NSObject, VRNWebViewPageInfoMonitorDelegate {
        std::string events;
        void didStartLoadingPageWithURLString(UIWebView&, const std::string& url) override { events += "page " + url + "\n"; }
        void didUpdateTitle(UIWebView&, const std::optional<std::string>& title, const std::string&) override {
            events += "title " + title.value_or("-") + "\n";
        }
        void didUpdateThemeColor(UIWebView&, const std::optional<std::string>& color, const std::string&) override {
            events += "color " + color.value_or("-") + "\n";
        }
        std::string take() { return std::exchange(events, ""); }
    };
    page("https://a.test/1", "<title>Same</title><meta name=theme-color content=red>");
    page("https://a.test/2", "<title>Same</title>");
    const auto view = showing<JEUWebView>();
    const auto told = make<Told>();
    const auto monitor = make<VRNWebViewPageInfoMonitor>(view, told);
    // Started before the first load, so that the monitor itself has to find the page.
    monitor->monitorPageInfoChangesWithInterval(500ms, 30s);
    open(*view, "https://a.test/1");
    EXPECT_EQ(told->take(), "page https://a.test/1\ntitle Same\ncolor red\n");
    open(*view, "https://a.test/1#below");
    // Only the fragment has changed, so it is the same page and nothing is told.
    EXPECT_EQ(told->take(), "");
    open(*view, "https://a.test/2");
    // The title is told again although its text is equal, because the page is another one. The "-"
    // stands for the missing colour.
    EXPECT_EQ(told->take(), "page https://a.test/2\ntitle Same\ncolor -\n");
    // Changes the title without a load, so only polling can notice it.
    view->stringByEvaluatingJavaScriptFromString("document.title = 'New'");
    // The interval is the same, so the timer runs on and only the end moves, to 5 seconds from
    // now.
    monitor->monitorPageInfoChangesWithInterval(500ms, 5s);
    world.run(4s);
    EXPECT_EQ(told->take(), "title New\n");
    EXPECT_TRUE(monitor->isMonitoring());
    // Now 6 seconds have passed since that call, enough for a tick after the end to stop the
    // timer.
    world.run(2s);
    EXPECT_FALSE(monitor->isMonitoring()) << "a later call moves the end, also to an earlier time";
}

TEST_F(WebViews, HeadersWearThePagesOwnColorThenTheDomains) {
    const auto colorOf = [](const char* url) { return stringForCache(webHeaderColorForURL(NSURL::fromString(url))); };
    EXPECT_EQ(colorOf("https://m.support.quemba.test/a"), "15,127,110,255");
    EXPECT_EQ(colorOf("https://a.test/"), "66,133,244,255");
    // An address without a host gets the same colour as a domain without one of its own.
    EXPECT_EQ(colorOf("about:blank"), "66,133,244,255");
    cacheThemeColor(UIColor::colorWithRed(1, 0.5, 0), NSURL::fromString("https://support.quemba.test/"));
    // The colour stored for the parent domain is found from its subdomain "m." and goes before the
    // one seen above. The green part 0.5 becomes 127.5 of 255, rounded to 128.
    EXPECT_EQ(colorOf("https://m.support.quemba.test/a"), "255,128,0,255");
    // Too few parts, too many, a part that is no number and an empty part are each refused.
    for (const char* text : {"", "1,2,3", "1,2,3,4,5", "1,2,3,x", "1,2,,4"}) EXPECT_FALSE(colorFromCachedString(text)) << text;
    // A white header gets a black bar, a dark blue one a white bar.
    EXPECT_EQ(progressBarColor(UIColor::whiteColor()), UIColor::colorWithWhite(0));
    EXPECT_EQ(progressBarColor(UIColor::colorWithRed(0, 0, 0.9)), UIColor::colorWithWhite(1));
}

TEST_F(WebViews, TheirStorageCanBeDeleted) {
    JEULocalStorageController::setup();
    auto& storage = JEULocalStorageController::sharedInstance();
    EXPECT_EQ(NSUserDefaults::standardUserDefaults().objectForKey("WebDatabaseDirectory"), Value(storage.localStoragePath()));
    // Runs before the test has made the folder, so deleting must also cope with having nothing to
    // delete.
    storage.deleteLocalStorage();
    // Makes the folder for certain, so that its absence at the end can only come from the second
    // deletion.
    ASSERT_TRUE(NSFileManager::defaultManager().makeFolder(storage.localStoragePath()));
    storage.deleteLocalStorage();
    EXPECT_FALSE(NSFileManager::defaultManager().exists(storage.localStoragePath()));
}

}  // namespace
}  // namespace dulm
