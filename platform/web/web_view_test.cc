#include <gmock/gmock.h>

#include "platform/web/testing/web_user.h"
#include "platform/web/ui_web_view.h"
#include "platform/web/wk_web_view.h"

namespace dulm {
namespace {

std::shared_ptr<NSURLRequest> requestFor(const std::string& url) { return make<NSMutableURLRequest>(NSURL::fromString(url)); }

struct Listener : NSObject, UIWebViewDelegate {
    std::string events;
    std::function<bool(const std::string& url)> allows = [](auto&) { return true; };
    bool shouldStartLoadWithRequest(UIWebView&, const std::shared_ptr<NSURLRequest>& request, UIWebViewNavigationType type) override {
        events += "may " + request->URL.absoluteString() + " " + std::to_string(type) + "\n";
        return allows(request->URL.absoluteString());
    }
    void webViewDidStartLoad(UIWebView&) override { events += "start\n"; }
    void webViewDidFinishLoad(UIWebView&) override { events += "finish\n"; }
    void didFailLoadWithError(UIWebView&, const NSError& error) override { events += "fail " + std::to_string(error.code()) + "\n"; }
    std::string take() { return std::exchange(events, ""); }
};

struct OlderView : WebWorld {
    std::shared_ptr<UIWebView> view = make<UIWebView>(CGRect(0, 0, 320, 480));
    std::shared_ptr<Listener> listener = make<Listener>();
    OlderView() {
        view->setDelegate(listener);
        show(view);
    }
    void open(const std::string& url) {
        view->loadRequest(requestFor(url));
        settle();
    }
    std::string run(const std::string& script) { return view->stringByEvaluatingJavaScriptFromString(script).value_or("(none)"); }
};

TEST(OlderWebView, ShowsPagesFollowsLinksAndGoesBack) {
    OlderView web;
    web.page("https://a.test/one", "<title>One</title><p>Read <a href='two?x=1&amp;y=2#end'>the next page</a>.");
    web.page("https://a.test/two", "<title>Two</title><a href='#here'>Down</a><div style='height:3000px'></div><p id=here>Here");
    web.open("https://a.test/one");
    EXPECT_EQ(web.listener->take(), "may https://a.test/one 5\nstart\nfinish\n");
    EXPECT_TRUE(web.user.find("Read the next page."));

    ASSERT_TRUE(web.user.tap("the next page"));
    web.settle();
    EXPECT_EQ(web.listener->take(), "may https://a.test/two?x=1&y=2#end 0\nstart\nfinish\n");
    EXPECT_EQ(web.run("document.title"), "Two");

    ASSERT_TRUE(web.user.tap("Down"));  // on the same page: nothing is loaded
    web.settle();
    EXPECT_EQ(web.listener->take(), "may https://a.test/two?x=1&y=2#here 0\n");
    EXPECT_GT(web.view->scrollView()->contentOffset().y, 2000);

    web.view->goBack();
    web.settle();
    web.view->goBack();
    web.settle();
    EXPECT_EQ(web.run("document.title"), "One");
    EXPECT_FALSE(web.view->canGoBack());
    EXPECT_TRUE(web.view->canGoForward());
}

}  // namespace
}  // namespace dulm
