#include <gmock/gmock.h>
#include <malloc.h>

#include <ctime>
#include <filesystem>
#include <fstream>
#include <random>

#include "platform/dispatch/testing/patience.h"
#include "platform/system/notification_center.h"
#include "platform/system/phone_user.h"
#include "platform/ui/keyboard.h"
#include "platform/ui/text_field.h"
#include "platform/ui/view_controller.h"
#include "platform/url/url_cache.h"
#include "platform/web/engine/document.h"
#include "platform/web/testing/web_user.h"
#include "platform/web/ui_web_view.h"
#include "platform/web/wk_web_view.h"

namespace dulm {
namespace {

std::shared_ptr<NSURLRequest> requestFor(const std::string& url) { return make<NSMutableURLRequest>(NSURL::fromString(url)); }

std::string repeated(const std::string& text, size_t times) {
    std::string all;
    while (times--) all += text;
    return all;
}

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

TEST(OlderWebView, HasNothingToGoBackToWhenOneTextTookAnothersPlace) {
    OlderView web;
    for (const char* text : {"Loading", "Licences"}) {
        web.view->loadHTMLString(text);
        web.settle();
    }
    EXPECT_TRUE(web.user.find("Licences"));
    EXPECT_FALSE(web.view->canGoBack());
}

TEST(OlderWebView, GoesBackPastAPageThatLedOnByItself) {
    OlderView web;
    web.page("https://a.test/", "<p><a href=/old>Guide</a>");
    web.page("https://a.test/old", "<meta http-equiv=refresh content='0;url=/new'><p>It has moved.");
    web.page("https://a.test/new", "<p>Here it is.");
    web.open("https://a.test/");
    ASSERT_TRUE(web.user.tap("Guide"));
    web.settle();
    EXPECT_TRUE(web.user.find("Here it is."));
    web.view->goBack();
    web.settle();
    EXPECT_TRUE(web.user.find("Guide"));
}

TEST(OlderWebView, ShowsPagesFollowsLinksAndGoesBack) {
    OlderView web;
    web.page("https://a.test/one", "<title>One</title><p>Read<br><a href='two?x=1&amp;y=2#end'>the next page</a>.");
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

TEST(OlderWebView, JumpsOnItsPageWithoutLoadingIt) {
    struct Case {
        const char *link, *address;
        bool isDown;
    };
    OlderView web;
    web.page("https://a.test/",
             "<p style='height:200px'></p><input placeholder=Name><a href='#end'>End</a> <a href='#%C3%BCbersicht'>Coded</a> <a "
             "href='#übersicht'>Plain</a> "
             "<a href='#two words'>Two</a> <a href='#Top'>Top</a> <a href='#'>Nowhere</a> <a href='#empty'>Empty</a>"
             "<div style='height:3000px'></div><p id=end>1<p id='übersicht'>2<a name='two words'>3</a><a name=empty></a><p>4");
    web.open("https://a.test/");
    ASSERT_TRUE(web.fill("Name", "Ada"));
    web.settle();
    web.listener->take();
    const auto offset = [&] { return web.view->scrollView()->contentOffset().y; };
    for (const Case& c : {Case{"End", "end", true},
                          {"Coded", "%C3%BCbersicht", true},
                          {"Plain", "%C3%BCbersicht", true},
                          {"Two", "two%20words", true},
                          {"Top", "Top", false},
                          {"Nowhere", "", false},
                          {"Empty", "empty", true}}) {
        web.view->scrollView()->setContentOffset({0, 100});
        ASSERT_TRUE(web.user.tap(c.link));
        web.settle();
        EXPECT_EQ(web.listener->take(), std::string("may https://a.test/#") + c.address + " 0\n");
        EXPECT_EQ(offset() > 2000, c.isDown) << c.link;
        if (!c.isDown) { EXPECT_EQ(offset(), 0) << c.link; }
        web.view->goBack();
        web.settle();
        EXPECT_EQ(offset(), 100) << c.link;
        EXPECT_EQ(web.listener->take(), "may https://a.test/ 2\n");
    }
    EXPECT_EQ(std::dynamic_pointer_cast<UITextField>(web.user.find("Name"))->text(), "Ada");
    web.page("https://a.test/other", "<p>Other");
    web.view->goForward();
    web.settle();
    web.open("https://a.test/other");
    web.view->goBack();
    web.settle();
    EXPECT_GT(offset(), 2000);
    web.listener->take();
    web.view->goBack();
    web.settle();
    EXPECT_EQ(web.listener->take(), "may https://a.test/ 2\n") << "also where the page has been loaded anew since";

    web.page("https://a.test/old", "", {.status = 301, .fields = {{"Location", "/"}}});
    web.open("https://a.test/old#end");
    EXPECT_EQ(web.run("document.URL"), "https://a.test/#end");
    EXPECT_GT(offset(), 2000);
}

TEST(OlderWebView, EndsWithTheTurnOfWhoseThePhoneIs) {
    OlderView web;
    PhoneUser::current().becomes("ada");
    web.page("https://a.test/",
             "<p>Places<form method=post action=/delete><input name=which placeholder=Which><button>Delete</button></form>");
    web.page("https://a.test/delete", "<p>Where Ada has been<meta http-equiv=refresh content='9;url=/signs-in'>");
    web.open("https://a.test/");
    ASSERT_TRUE(web.fill("Which", "home"));
    ASSERT_TRUE(web.user.tap("Delete"));
    web.settle();
    ASSERT_TRUE(web.user.find("Where Ada has been"));
    web.page("https://a.test/delete", "<p>Where Ben has been", {.delay = 1s});
    web.listener->take();
    PhoneUser::current().becomes("");
    PhoneUser::current().becomes("ben");
    EXPECT_FALSE(web.user.find("Where Ada has been"));
    EXPECT_FALSE(web.view->canGoBack());
    web.world.run(20s);
    EXPECT_EQ(web.listener->take(), "may https://a.test/delete 3\nstart\nfinish\n");
    EXPECT_TRUE(web.user.find("Where Ben has been"));
    EXPECT_EQ(web.servers.heard().back().request.method, "GET");
    EXPECT_FALSE(web.view->canGoBack());

    web.servers.failOn("https://a.test/delete", NSURLErrorNotConnectedToInternet);
    PhoneUser::current().becomes("ada");
    web.settle();
    EXPECT_FALSE(web.view->request()) << "so that the screen says why it is white";
    EXPECT_FALSE(web.view->webScrollView()->pageInSight.get()) << "nor whose page it was";
}

TEST(OlderWebView, NeverShowsTheNextOneWhatWasForTheLastWhateverTheyDo) {
    for (int seed = 0; seed < seeds(50); ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random{unsigned(seed)};
        const auto chance = [&](unsigned of) { return random() % of; };
        OlderView web;
        std::string user = "Ada";
        const auto answer = [&](auto&) {
            const std::string page = "<p>For " + user +
                                     "<a href=#end>Jump</a> <a href=two>Link</a><form method=post action=three><input name=a><button>Send"
                                     "</button></form><img src=late.gif alt='Of " +
                                     user + "'><p style='height: 2000px'><p id=end>End";
            return ServerAnswer{.status = chance(8) ? 200 : 404,
                                .fields = {{"Content-Type", "text/html"}, {"Cache-Control", "max-age=999"}},
                                .body = page + (chance(4) ? "" : "<meta http-equiv=refresh content='1;url=two'>"),
                                .delay = chance(4) * 200ms};
        };
        for (const char* page : {"one", "two", "three", "late.gif"}) web.servers.on(std::string("https://a.test/") + page, answer);
        PhoneUser::current().becomes(user);
        web.open("https://a.test/one");
        for (int deed = 0; deed < 30; ++deed) {
            switch (chance(10)) {
                case 0:
                    web.view->goBack();
                    break;
                case 1:
                    web.view->goForward();
                    break;
                case 2:
                    web.view->reload();
                    break;
                case 3:
                    web.view->stopLoading();
                    break;
                case 4:
                    web.run("document.querySelector('form').submit()");
                    break;
                case 5:
                    web.run("document.querySelectorAll('a')[1].click()");
                    break;
                case 6:
                    web.run("document.querySelectorAll('a')[0].click()");
                    break;
                case 7:
                    web.view->setFrame({0, 0, web.view->frame().height, web.view->frame().width});
                    web.view->layoutIfNeeded();
                    break;
                default:
                    user = user == "Ada" ? "Ben" : "Ada";
                    PhoneUser::current().becomes(user);
                    NSHTTPCookieStorage::sharedHTTPCookieStorage()->deleteAllCookies();
                    NSURLCache::sharedURLCache()->removeAllCachedResponses();
            }
            web.world.run(chance(3) * 150ms);
            ASSERT_FALSE(web.user.find(user == "Ada" ? "For Ben" : "For Ada")) << deed;
            ASSERT_EQ(web.run("document.body.textContent").find(user == "Ada" ? "For Ben" : "For Ada"), std::string::npos) << deed;
        }
        web.world.run(20s);
        const std::string width = web.run("document.body.offsetWidth");
        const bool isStopped = width == "(none)";
        if (!isStopped) { EXPECT_EQ(width, std::to_string(int(web.view->frame().width) - 16)); }
    }
}

TEST(OlderWebView, TakesTheListsOfItsPageAlong) {
    OlderView web;
    PhoneUser::current().becomes("ada");
    web.page("https://a.test/", "<select aria-label=Place><option>Ada's home<option>Ada's work</select>");
    web.open("https://a.test/");
    ASSERT_TRUE(web.user.tap("Place"));
    web.settle();
    ASSERT_TRUE(web.user.find("Ada's work"));
    web.page("https://a.test/", "<p>Ben");
    PhoneUser::current().becomes("ben");
    web.settle();
    EXPECT_FALSE(web.user.find("Ada's work"));
    EXPECT_TRUE(web.user.find("Ben"));
}

TEST(OlderWebView, AsksTheNextOneForNothingThatTheLastHasTyped) {
    OlderView web;
    PhoneUser::current().becomes("ada");
    web.page("https://a.test/", "<form action=/find><input name=q placeholder=Search></form>");
    web.page("https://a.test/find", "<p>Found <a href='?q=secret&amp;page=2'>More</a>");
    web.open("https://a.test/");
    ASSERT_TRUE(web.fill("Search", "secret\n"));
    web.settle();
    ASSERT_EQ(web.view->request()->URL.absoluteString(), "https://a.test/find?q=secret");
    ASSERT_TRUE(web.user.tap("More"));
    web.settle();
    ASSERT_EQ(web.view->request()->URL.absoluteString(), "https://a.test/find?q=secret&page=2");
    PhoneUser::current().becomes("ben");
    web.settle();
    EXPECT_EQ(web.servers.heard().back().url, "https://a.test/find");
}

TEST(OlderWebView, LeadsAGuestWhoSignsInToThePageThatAskedForIt) {
    OlderView web;
    PhoneUser::current().becomes("");
    web.page("https://a.test/", "<a href=/mine>Mine</a>");
    web.page("https://a.test/mine", "<p>Late", {.delay = 1min});
    web.open("https://a.test/");
    ASSERT_TRUE(web.user.tap("Mine"));
    web.settle();
    web.page("https://a.test/mine", "<p>Hello, Ada");
    PhoneUser::current().becomes("ada");
    web.world.run(2min);
    EXPECT_TRUE(web.user.find("Hello, Ada"));
    EXPECT_FALSE(web.view->canGoBack());
}

TEST(OlderWebView, KeepsWhatTheApplicationItselfSays) {
    OlderView web;
    PhoneUser::current().becomes("ada");
    web.page("https://a.test/", "<p>Ada's");
    web.open("https://a.test/");
    web.view->loadHTMLString("<p>Licences");
    web.settle();
    PhoneUser::current().becomes("ben");
    EXPECT_TRUE(web.user.find("Licences"));
    EXPECT_FALSE(web.view->canGoBack());
    web.view->loadHTMLString("<p>Loading");
    PhoneUser::current().becomes("ada");
    web.settle();
    EXPECT_TRUE(web.user.find("Loading"));
}

TEST(OlderWebView, SendsForms) {
    constexpr const char* fields =
        "<input type=hidden name=token value='a&b'><input name=who id=who placeholder=Name value=Eve><input type=password name=word "
        "aria-label=Password>"
        "<label><input type=checkbox name=stay checked>Stay</label><input type=checkbox name=no>"
        "<label><input type=radio name=kind value=1 checked>One</label><label><input type=radio name=kind value=2>Two</label>"
        "<select name=town><option value=b>Bern<option selected value=p>Paris</select><textarea name=note>Hi\nthere</textarea>"
        "<input name=off value=x disabled><input type=file name=file><button name=go value=1>Next</button><button "
        "name=stop>Stop</button></form>";
    struct Case {
        std::string form, url;
        std::vector<std::string> body;
    };
    const std::string sent = "token=a%26b&who=Ada+L.&word=s%C3%A9cret&kind=2&town=p&note=Hi%0D%0Athere&go=1";
    for (const Case& c : {Case{"<form action='/get?old=1#x'>", "https://a.test/get?" + sent, {}},
                          Case{"<form action=/post method=POST>", "https://a.test/post", {sent}},
                          Case{"<form action=/post method=post enctype=multipart/form-data>",
                               "https://a.test/post",
                               {"form-data; name=\"who\"\r\n\r\nAda L.\r\n--", "name=\"note\"\r\n\r\nHi\r\nthere\r\n", "--\r\n"}}}) {
        OlderView web;
        web.page("https://a.test/", "<p>Thanks");
        web.page("https://a.test/form", c.form + fields);
        web.open("https://a.test/form");
        ASSERT_TRUE(web.fill("Name", "Ada L."));
        ASSERT_TRUE(web.fill("Password", "s\u00E9cret"));
        ASSERT_TRUE(web.user.tap("Stay"));
        ASSERT_TRUE(web.user.tap("Two"));
        web.listener->take();
        ASSERT_TRUE(web.user.tap("Next"));
        web.settle();
        EXPECT_TRUE(web.user.find("Thanks"));
        EXPECT_EQ(web.listener->take(), "may " + c.url + " 1\nstart\nfinish\n");
        for (const std::string& part : c.body) EXPECT_THAT(web.lastBodySentTo("https://a.test/post"), testing::HasSubstr(part));
    }
}

TEST(OlderWebView, ATapOpensWhatStandsThere) {
    OlderView web;
    std::string list;
    const char* icons[] = {"<svg><path d='M0 0'/></svg>", "<img src=lost.gif>", "<i style='display:inline-block;width:16px'></i>",
                           "<b></b>"};
    for (const char* icon : icons) list += format("<div><a href=/%d>%@ Entry %d</a></div>", int(list.size()), icon, int(list.size()));
    web.page("https://a.test/", list +
                                    "<p><label><i style='display:inline-block'></i><input type=radio name=a value=yes>Yes</label><br>"
                                    "<label><i style='display:inline-block'></i><input type=radio name=a value=no>No</label>");
    web.open("https://a.test/");
    const auto linesOf = [&](const char* kind) {
        return web.run(
            format("[].map.call(document.querySelectorAll('%@'), function (one) {"
                   "  var place = one.getBoundingClientRect(), around = one.parentNode.getBoundingClientRect();"
                   "  return place.top >= around.top && place.bottom <= around.bottom && place.height > 10;"
                   "}).join()",
                   kind));
    };
    EXPECT_EQ(linesOf("a"), "true,true,true,true");
    ASSERT_TRUE(web.user.tap("No"));
    EXPECT_EQ(web.run("document.querySelectorAll('input')[1].checked"), "true");
}

TEST(OlderWebView, SendsOddFormsAsOtherBrowsersDo) {
    struct Case {
        std::string form, sent;
    };
    const std::string button = "<button name=go value=1>Go</button>";
    for (const Case& c : {
             // One that begins in a cell of a table and ends in another
             Case{"<table><tr><td><form action=/to><input name=a value=1></td><td><input type=hidden name=b value=2>" + button +
                      "</form></td></tr></table>",
                  "/to?a=1&b=2&go=1"},
             Case{"<table><form action=/to><tr><td><input name=a value=1></td></tr><tr><td>" + button + "</td></tr></form></table>",
                  "/to?a=1&go=1"},
             Case{"<form action=/no></form><input name=a value=1><form action=/to>" + button + "</form>", "/to?go=1"},
             Case{"<table><tr><form action=/to><td>" + button + "</td></form></tr></table><input name=a value=1>", "/to?go=1"},
             Case{"<table><form action=/to><input name=a value=1><tr><td>" + button + "</td></tr></form></table>", "/to?a=1&go=1"},
             Case{
                 "<form action=/to><input type=radio name=a value=1 checked><input type=radio name=a value=2 checked>" + button + "</form>",
                 "/to?a=2&go=1"},
             Case{"<form action=/to><select name=a><option selected>1<option selected>2</select>" + button + "</form>", "/to?a=2&go=1"},
             Case{"<form action=/to><select name=a><option disabled>1<option>2</select>" + button + "</form>", "/to?a=2&go=1"},
             Case{"<form action=/to><input name=a value='1\n 2'><input type=hidden name=b value='1\n2'>" + button + "</form>",
                  "/to?a=1+2&b=1%0D%0A2&go=1"},
             Case{"<form action=/to><input type=email name=a value=' a@b '><input name=b value=' 1 '>" + button + "</form>",
                  "/to?a=a%40b&b=+1+&go=1"},
             Case{"<form action=/to><input type=email multiple name=a value='a@b , c@d '>"
                  "<input type=url multiple name=b value='e.f , g\t'>" +
                      button + "</form>",
                  "/to?a=a%40b%2Cc%40d&b=e.f+%2C+g&go=1"},
             Case{"<base href=/elsewhere/><form>" + button + "</form>", "/form?go=1"},
         }) {
        OlderView web;
        web.page("https://a.test/form", c.form);
        web.open("https://a.test/form");
        ASSERT_TRUE(web.user.tap("Go")) << c.form;
        web.settle();
        EXPECT_EQ(web.servers.heard().back().url, "https://a.test" + c.sent) << c.form;
    }
}

TEST(OlderWebView, TellsAServerWhereSomebodyComesFrom) {
    struct Case {
        const char *tapped, *referer, *origin;
    };
    const std::string forms =
        "<form action='%@/get'><button>Ask %@</button></form>"
        "<form method=post action='%@/post'><button>Send %@</button></form><a href='%@/link'>Open %@</a>";
    for (const Case& c : {
             Case{"Open here", "https://a.test/in?x=1", ""}, Case{"Ask here", "https://a.test/in?x=1", ""},
             Case{"Send here", "https://a.test/in?x=1", "https://a.test"}, Case{"Open there", "", ""}, Case{"Ask there", "", ""},
             Case{"Send there", "", "https://a.test"},
             Case{"Send round", "", "null"},  // another site sends it back here, as if it came from here
         }) {
        OlderView web;
        std::string page;
        for (const auto& [site, name] : std::map<std::string, std::string>{{"", "here"}, {"https://b.test", "there"}})
            page += format(forms, site, name, site, name, site, name);
        web.page("https://Ada:secret@a.test/in",
                 page + "<form method=post action='https://b.test/back'><button>Send round</button></form>");
        web.page("https://b.test/back", "", {.status = 307, .fields = {{"Location", "https://a.test/post"}}});
        web.open("https://Ada:secret@a.test/in?x=1#there");
        ASSERT_TRUE(web.user.tap(c.tapped)) << c.tapped;
        web.settle();
        const auto fields = web.servers.heard().back().request.fields;
        EXPECT_EQ(fields.value("Referer").value_or(""), c.referer) << c.tapped;
        EXPECT_EQ(fields.value("Origin").value_or(""), c.origin) << c.tapped;
    }
}

TEST(OlderWebView, BringsBackWhatSomebodyHasTypedButNoPassword) {
    OlderView web;
    PhoneUser::current().becomes("ada");
    int visits = 0;
    web.servers.on("https://a.test/join", [&](auto&) {
        const std::string notice = visits++ ? "<form><input name=who placeholder=Search></form>" : "";
        return ServerAnswer{
            .fields = {{"Content-Type", "text/html"}, {"Cache-Control", "no-store"}},
            .body = notice + format("<form method=post action=/taken><input type=hidden name=token value=%d><input name=name "
                                    "placeholder=Name><input type=password name=word placeholder=Password>"
                                    "<label><input type=checkbox name=yes>Agreed</label><select name=land aria-label=Country>"
                                    "<option>Austria<option>Switzerland</select><textarea name=note>Hello</textarea>"
                                    "<button>Join</button></form><a href=/terms>Terms</a>",
                                    visits)};
    });
    web.page("https://a.test/terms", "<p>Terms");
    web.page("https://a.test/taken", "<p>This name is taken.");
    web.open("https://a.test/join");
    ASSERT_TRUE(web.fill("Name", "Ada"));
    ASSERT_TRUE(web.fill("Password", "secret"));
    ASSERT_TRUE(web.user.tap("Agreed"));
    ASSERT_TRUE(web.user.tap("Country"));
    web.settle();
    ASSERT_TRUE(web.user.tap("Switzerland"));
    web.settle();
    for (const char* away : {"Terms", "Join"}) {
        ASSERT_TRUE(web.user.tap(away));
        web.settle();
        web.view->goBack();
        web.settle();
    }
    ASSERT_TRUE(web.user.tap("Join"));
    web.settle();
    EXPECT_EQ(web.lastBodySentTo("https://a.test/taken"), "token=3&name=Ada&word=&yes=on&land=Switzerland&note=Hello");

    web.view->outlivesPhoneUser = true;  // so its history stays
    PhoneUser::current().becomes("ben");
    web.view->goBack();
    web.settle();
    EXPECT_EQ(web.run("document.querySelector('[name=name]').value"), "");
}

TEST(OlderWebView, OffersAllChoicesOfALongList) {
    OlderView web;
    std::string countries;
    for (int i = 1; i <= 241; ++i) countries += format("<option%@>Country %d", i == 150 ? " selected" : "", i);
    web.page("https://a.test/", "<label>Where do you live? <select name=land>" + countries + "</select></label>");
    web.open("https://a.test/");
    const std::string field = "Where do you live?";
    ASSERT_TRUE(web.user.tap(field));
    web.settle();
    EXPECT_TRUE(web.user.canReach("Country 150"));
    EXPECT_TRUE(web.user.canReach("Cancel"));
    ASSERT_TRUE(web.user.tap("Country 241"));
    web.settle();
    EXPECT_EQ(web.run("document.querySelector('select').value"), "Country 241");
}

TEST(OlderWebView, ATapPlacesTheCaretInAField) {
    OlderView web;
    web.page("https://a.test/", "<form><label>Name <input value=abcdef></label></form>");
    web.open("https://a.test/");
    const auto field = std::dynamic_pointer_cast<UITextField>(web.user.find("Name"));
    ASSERT_TRUE(field);
    for (int taps = 1; taps <= 2; ++taps) {
        web.user.tap(field->convertPointToView({12, field->bounds().height / 2}, nullptr));
        web.settle();
        EXPECT_TRUE(field->isEditing());
        EXPECT_LT(field->selectedRange().location, 3u) << taps;
    }
}

TEST(OlderWebView, APageThatFitsBelowABarStaysThere) {
    OlderView web;
    web.view->scrollView()->setContentInset({.top = 75});
    web.view->loadHTMLString("<p>Short");
    web.settle();
    web.user.drag({100, 400}, {100, 200});
    web.settle();
    EXPECT_EQ(web.view->scrollView()->contentOffset().y, -75);
}

TEST(OlderWebView, KeepsWhatIsTypedAboveTheKeyboardHoweverThePhoneTurns) {
    OlderView web;
    web.page("https://quemba.test/", "<p style='height:200px'>Sign in<p><input placeholder=Name>");
    web.open("https://quemba.test/");
    ASSERT_TRUE(web.fill("Name", "Ada"));
    for (const auto turned : {UIInterfaceOrientationLandscapeLeft, UIInterfaceOrientationPortrait, UIInterfaceOrientationLandscapeLeft}) {
        web.user.rotate(turned);
        web.settle();
        const auto field = std::dynamic_pointer_cast<UITextField>(UIResponder::firstResponder());
        ASSERT_TRUE(field);
        const CGRect place = field->convertRectToView(field->bounds(), nullptr);
        EXPECT_GE(place.y, 0);
        EXPECT_LE(place.maxY(), UIKeyboard::current().frame().y);
    }
}

TEST(OlderWebView, ShowsTheSameTextWhenThePhoneTurnsAndWhenSomebodyComesBack) {
    OlderView web;
    std::string page;
    for (int i = 0; i < 200; ++i) page += format("<h2 id=c%d>Chapter %d</h2><p>%@</p>", i, i, repeated("some words ", size_t(i % 7) * 20));
    web.page("https://a.test/", page);
    web.page("https://a.test/next", "<p>Next");
    web.open("https://a.test/");
    const auto top = [&] { return integerFromText(web.run("document.getElementById('c150').getBoundingClientRect().top")); };
    const auto turnTo = [&](double width, double height) {
        web.view->setFrame({0, 0, width, height});
        web.view->layoutIfNeeded();
        web.settle();
    };
    web.run("document.getElementById('c150').scrollIntoView()");
    ASSERT_EQ(top(), 0);
    turnTo(480, 320);
    EXPECT_EQ(top(), 0);
    web.open("https://a.test/next");
    turnTo(320, 480);
    web.view->goBack();
    web.settle();
    EXPECT_EQ(top(), 0);
    const std::string before = web.run("window.pageYOffset");
    web.run("document.getElementById('c150').remove()");
    web.settle();
    EXPECT_EQ(web.run("window.pageYOffset"), before);
}

TEST(OlderWebView, FillsTheScreenWhenThePhoneTurnsWhileAPageComes) {
    struct Turning : Listener {
        void webViewDidStartLoad(UIWebView& view) override {
            mainQueue()->async([&view] { view.setFrame({0, 0, 480, 320}), view.layoutIfNeeded(); });
        }
    };
    OlderView web;
    web.page("https://a.test/", "<p>One");
    web.open("https://a.test/");
    const auto turning = make<Turning>();
    web.view->setDelegate(turning);
    web.view->loadHTMLString("<p>Two");
    web.settle();
    EXPECT_GT(integerFromText(web.run("document.querySelector('p').offsetWidth")), 400);
}

TEST(OlderWebView, TriesAPageThatAsksForTooMuchOnceWhenThePhoneTurns) {
    OlderView web;
    web.page("https://a.test/", "<style>b~i~i~i~i~i{color:red}</style>" + repeated("<i>x</i>", 3000));
    web.open("https://a.test/");
    const auto timeToLayOut = [&](const CGRect& frame) {
        const std::clock_t begin = std::clock();
        web.view->setFrame(frame);
        web.view->setNeedsLayout();
        web.view->layoutIfNeeded();
        web.settle();
        return std::clock() - begin;
    };
    const auto turning = timeToLayOut({0, 0, 480, 320});
    EXPECT_LT(timeToLayOut({0, 0, 480, 320}), turning / 4);
}

TEST(OlderWebView, SendsAFormOnceHoweverOftenItsButtonIsTapped) {
    OlderView web;
    web.page("https://a.test/", "<form action=/pay method=post><input name=sum placeholder=Sum><button>Pay</button></form>");
    web.page("https://a.test/pay", "<p>Thanks", {.delay = 10s});
    web.open("https://a.test/");
    const auto times = [&] {
        const auto heard = web.servers.heard();
        return std::count_if(heard.begin(), heard.end(), [](auto& one) { return one.url.ends_with("pay"); });
    };
    for (int i = 0; i < 3; ++i) {
        ASSERT_TRUE(web.user.tap("Pay"));
        web.world.run(1s);
    }
    EXPECT_EQ(times(), 1);
    ASSERT_TRUE(web.fill("Sum", "7"));  // something else is meant now
    ASSERT_TRUE(web.user.tap("Pay"));
    web.world.run(20s);
    EXPECT_EQ(times(), 2);
    EXPECT_TRUE(web.user.find("Thanks"));
}

TEST(OlderWebView, QuickTapsOpenOnePage) {
    OlderView web;
    web.page("https://a.test/one", "<a href=two>Forward</a>");
    web.page("https://a.test/two", "<a href=three>Forward</a>");
    web.page("https://a.test/three", "Too far");
    web.open("https://a.test/one");
    const CGPoint link = User::middleOf(*web.user.find("Forward"));
    for (int tap = 0; tap < 4; ++tap) {
        web.user.tap(link);
        web.world.run(100ms);
        EXPECT_EQ(web.run("document.URL"), "https://a.test/two");
    }
    web.settle();
    web.user.tap(CGPoint{link.x, link.y + 25});  // beside it, and at once again
    web.user.tap(link);
    web.settle();
    EXPECT_TRUE(web.user.find("Too far"));
}

TEST(OlderWebView, ADoubleTapInAListOfContentsOpensNothingThere) {
    OlderView web;
    web.page("https://a.test/",
             "<p><a href=#end>Contents</a><p style='height: 3000px'><p id=end><a href=else>Elsewhere<br>Elsewhere<br>Elsewhere</a><p "
             "style='height: 3000px'>");
    web.page("https://a.test/else", "Too far");
    web.open("https://a.test/");
    const CGPoint link = User::middleOf(*web.user.find("Contents"));
    for (int tap = 0; tap < 2; ++tap) {
        web.user.tap(link);
        web.world.run(100ms);
    }
    web.settle();
    EXPECT_EQ(web.run("document.URL"), "https://a.test/#end");
    web.user.tap(link);
    web.settle();
    EXPECT_TRUE(web.user.find("Too far"));
}

TEST(OlderWebView, BreaksLinesWhereReadersOfEachLanguageDo) {
    OlderView web;
    web.page("https://a.test/",
             "<p id=one>A<p id=two>A<br>B<p id=four>A<br><br>B<br>C"
             "<p>https://www.a.test/an/address/that-is-longer/than/any/line/of/a/phone-may/ever-be/"
             "<p id=chinese>" +
                 repeated("\u624b\u8868\uff0c", 60) + "<p id=kana>" + repeated("\u3068\u3051\u3044\u306f", 60) + "<p id=thai>" +
                 repeated("\u0e19\u0e32\u0e2c\u0e34\u0e01\u0e32", 60));
    web.open("https://a.test/");
    const auto height = [&](const std::string& id) {
        return integerFromText(web.run("document.getElementById('" + id + "').offsetHeight"));
    };
    const auto line = height("one");
    EXPECT_EQ(height("two"), 2 * line);
    EXPECT_EQ(height("four"), 4 * line);
    for (const char* language : {"chinese", "kana", "thai"}) EXPECT_GT(height(language), 5 * line) << language;
    EXPECT_LE(web.view->scrollView()->contentSize().width, web.view->bounds().width);
}

TEST(OlderWebView, PutsWordsInTheirReadingOrder) {
    for (const char* style : {"", "float: right"}) {  // the latter is laid out twice, for it is as wide as its words
        OlderView web;
        web.page("https://a.test/",
                 std::string("<div dir=rtl style='") + style +
                     "'><b id=a>\u05e9\u05e2\u05d5\u05df</b> <b id=b>\u05d7\u05db\u05dd</b> <b id=c>New</b> <b id=d>Watch</b>"
                     " <a id=link href=/next>\u05e2\u05d6\u05e8\u05d4 \u05e0\u05d5\u05e1\u05e4\u05ea</a></div>");
        web.page("https://a.test/next", "<title>Next</title>");
        web.open("https://a.test/");
        EXPECT_EQ(web.run("['a', 'b', 'c', 'd', 'link'].sort(function(one, other) {"
                          "  function left(id) { return document.getElementById(id).getBoundingClientRect().left; }"
                          "  return left(one) - left(other); }).join(' ')"),
                  "link c d b a")
            << style;
        EXPECT_GT(integerFromText(web.run("document.getElementById('a').getBoundingClientRect().right")), web.view->bounds().width - 20);
        ASSERT_TRUE(web.user.tap("\u05e2\u05d6\u05e8\u05d4 \u05e0\u05d5\u05e1\u05e4\u05ea"));
        web.settle();
        EXPECT_EQ(web.run("document.title"), "Next");
    }
}

TEST(OlderWebView, ALinkOverTwoLinesIsWhereItIsAlsoOnAPageWithWordsFromTheRight) {
    OlderView web;
    const std::string page = "<p style='width:160px'>Some <a href=/next>link that <b>runs</b> over two lines</a>";
    const auto places = [&](const std::string& html) {
        web.page("https://a.test/", html);
        web.open("https://a.test/");
        return web.run("JSON.stringify(document.querySelector('a').getClientRects())");
    };
    EXPECT_EQ(places(page + "<p>\u05e9\u05e2\u05d5\u05df"), places(page));
}

TEST(OlderWebView, PutsTheDotsOfListsWhereTheirLinesBegin) {
    OlderView web;
    const auto darkestIn = [&](int from, int to) {
        CGContext context(web.view->bounds().size());
        web.view->layer()->renderInContext(context);
        const auto shown = context.image();
        uint32_t darkest = 0xff;
        for (int x = from; x < to; ++x)
            for (int y = 0; y < 60; ++y) darkest = std::min(darkest, shown->bitmap()->at(x, y) & 0xff);
        return darkest;
    };
    for (const bool fromRight : {false, true}) {
        web.page("https://a.test/",
                 format("<ul style='list-style-type: square' dir=%@><li>\u05e9\u05e2\u05d5\u05df", fromRight ? "rtl" : "ltr"));
        web.open("https://a.test/");
        EXPECT_EQ(darkestIn(10, 38), fromRight ? 0xff : 0);
        const int width = int(web.view->bounds().width);
        EXPECT_EQ(darkestIn(width - 38, width - 10), fromRight ? 0 : 0xff);
    }
}

TEST(OlderWebView, MayGoWithTheKeyboardOfThePageBefore) {
    OlderView web;
    web.page("https://a.test/", "<input placeholder=Name>");
    web.page("https://a.test/next", "<p>Next");
    web.open("https://a.test/");
    ASSERT_TRUE(web.fill("Name", "Ada"));
    web.settle();
    NSNotificationCenter::defaultCenter().addObserver(web.listener.get(), UIKeyboardWillHideNotification, nullptr, [&](auto&) {
        web.view = nullptr;
        web.window->setRootViewController(make<UIViewController>());
    });
    web.open("https://a.test/next");
    EXPECT_FALSE(web.view);
}

TEST(OlderWebView, TheReturnKeySendsAForm) {
    OlderView web;
    web.page("https://a.test/", "<form action=/found><input type=search name=q placeholder=Search></form>");
    web.open("https://a.test/");
    ASSERT_TRUE(web.fill("Search", "cats\n"));
    web.settle();
    EXPECT_EQ(web.view->request()->URL.absoluteString(), "https://a.test/found?q=cats");
}

TEST(OlderWebView, RunsTheApplicationsScripts) {
    OlderView web;
    EXPECT_EQ(web.run("1"), "(none)");  // no page yet
    web.page("https://a.test/",
             "<title> A  page </title><meta name=theme-color content='#123456'><body><script>document.title = 'No'</script>"
             "<p id=one class='x y'>Some <b>bold</b> text</p><img src=cat.png style='width:50px;height:40px;display:block'>"
             "<input type=checkbox checked><p>End");
    web.open("https://a.test/");
    struct Case {
        const char *script, *answer;
    };
    for (const Case& c : {
             Case{"document.title", "A page"},
             Case{"JSON.stringify({  'url': window.location.href,  'title': document.querySelector('title').textContent,  'theme-color': "
                  "document.querySelector('meta[name=theme-color]') &&    document.querySelector('meta[name=theme-color]').content,});",
                  R"({"url":"https://a.test/","title":" A  page ","theme-color":"#123456"})"},
             Case{"document.body.childNodes.length", "5"},
             Case{"Array.prototype.forEach.call(document.querySelectorAll('video, audio'), function(media) { media.pause(); })", ""},
             Case{"var all = document.querySelectorAll('b, .x.y, #one'); all.length + all[0].tagName", "2P"},
             Case{"document.querySelector('b').parentNode === document.getElementById('one')", "true"},
             Case{"(function() { var r = document.querySelector('img').getBoundingClientRect();"
                  "  var e = document.elementFromPoint(r.left + 5, r.top + 5); return e.tagName + e.src; })()",
                  "IMGhttps://a.test/cat.png"},
             Case{"var b = document.querySelector('b'), s = document.createElement('span'); s.style.backgroundColor = 'yellow';"
                  "s.appendChild(b.firstChild.splitText(2)); b.appendChild(s); document.querySelector('p').innerHTML",
                  "Some <b>bo<span style=\"background-color: yellow\">ld</span></b> text"},
             Case{"s.getBoundingClientRect().width > 5 && s.offsetHeight > 5", "true"},
             Case{"document.querySelector('input').checked = false; document.querySelector('input').checked", "false"},
             Case{"b.appendChild(document.body)", "(none)"},  // into itself
             Case{"for (;;) ;", "(none)"},
             Case{"document.nothing.here", "(none)"},
             Case{"document.body.innerHTML = ''; document.body.style.background = '#eeeeee';", "#eeeeee"},
         })
        EXPECT_EQ(web.run(c.script), c.answer) << c.script;
    EXPECT_FALSE(web.user.find("End"));
}

TEST(OlderWebView, RefusesWhatNoPageMayDo) {
    OlderView web;
    web.page("https://a.test/",
             "<p>Before <a href='file:///etc/passwd'>file</a> <a href='data:text/html,x'>data</a> <a href='javascript:1'>script</a>"
             "<img src='file:///etc/logo.png'>");
    web.open("https://a.test/");
    web.listener->take();
    struct Case {
        const char *link, *events;
    };
    for (const Case& c : {Case{"file", "may file:///etc/passwd 0\nstart\nfail -1002\n"},
                          Case{"data", "may data:text/html,x 0\nstart\nfail -1002\n"}, Case{"script", ""}}) {
        ASSERT_TRUE(web.user.tap(c.link));
        web.settle();
        EXPECT_EQ(web.listener->take(), c.events);
    }
    EXPECT_TRUE(web.user.find("Before file data script"));
    web.open("file:///etc/passwd");
    EXPECT_EQ(web.listener->take(), "may file:///etc/passwd 5\nstart\nfail -1002\n");
    web.page("https://a.test/lead", "<p>Real<meta http-equiv=refresh content='0;url=data:text/html,<p>Faked'>");
    web.open("https://a.test/lead");
    EXPECT_TRUE(web.user.find("Real"));
}

TEST(OlderWebView, StaysOnThePageWhereAnAnswerHasNone) {
    OlderView web;
    web.page("https://a.test/", "<p>Shop <a href=/add>Add</a>");
    web.page("https://a.test/add", "", {.status = 204});
    web.open("https://a.test/");
    web.listener->take();
    ASSERT_TRUE(web.user.tap("Add"));
    web.settle();
    EXPECT_EQ(web.listener->take(), "may https://a.test/add 0\nstart\nfail 102\n");
    EXPECT_TRUE(web.user.find("Shop Add"));
    EXPECT_EQ(web.view->request()->URL.absoluteString(), "https://a.test/");
}

TEST(OlderWebView, SaysThatAFileCanNotBeShown) {
    OlderView web;
    web.servers.on("https://a.test/", [](auto&) { return ServerAnswer{.fields = {{"Content-Type", "application/pdf"}}, .body = "%PDF"}; });
    web.open("https://a.test/");
    EXPECT_EQ(web.listener->take(), "may https://a.test/ 5\nstart\nfail " + std::to_string(NSURLErrorCannotDecodeContentData) + "\n");
}

TEST(OlderWebView, ShowsAfterAMinuteWhatHasCome) {
    OlderView web;
    web.page("https://a.test/", "<p>Here <p>never", {.breaksOffAfter = 8, .staysSilent = true});
    web.view->loadRequest(make<NSMutableURLRequest>(NSURL::fromString("https://a.test/"), 10min));
    web.world.run(50s);
    EXPECT_FALSE(web.user.find("Here"));
    web.world.run(20s);
    EXPECT_TRUE(web.user.find("Here"));
    EXPECT_TRUE(web.user.find("The rest of this page is missing…"));
    EXPECT_FALSE(web.view->isLoading());
}

TEST(OlderWebView, SaysWhereAPageIsCut) {
    SimulatedWorld world;
    for (const auto& [html, isCut] :
         {std::pair(repeated("some word ", 150'000), false), std::pair(repeated("some word ", 250'000), true),
          std::pair(repeated("<div>x</div>", 200'000), true), std::pair(repeated("muchlongerword", 250'000), true)}) {
        WebDocument page("<p>Begin<div><table><tr><td>" + html);
        EXPECT_EQ(page.body()->textContent().find("The rest of this page is missing") != std::string::npos, isCut) << html.substr(0, 20);
    }
}

TEST(OlderWebView, ShowsAllOfWhatWouldScrollByItself) {
    const std::string lines = repeated("<p>line", 100) + "<p><b id=last>\u2588\u2588\u2588</b>";
    for (const std::string& page : {
             "<div style='height:100px;overflow:auto'>" + lines + "</div><p id=after>After",
             "<body style='overflow:hidden;height:100%'><div style='position:fixed;top:40px;bottom:0;overflow-y:scroll'>" + lines +
                 "</div>",
             "<div style='overflow:hidden'><pre style='max-height:50px;overflow:scroll'>" + repeated("code ", 50) + lines + "</pre></div>",
             "<pre style='overflow:auto'>" + repeated("code ", 50) + "<b id=last>\u2588\u2588\u2588</b></pre>",
             repeated("<p>line", 50) + "<p><a style='overflow:hidden'><b id=last>\u2588\u2588\u2588</b></a>",
         }) {
        OlderView web;
        web.page("https://a.test/", page);
        web.open("https://a.test/");
        const auto placeOf = [&](const std::string& id, const std::string& side) {
            return double(integerFromText(web.run("document.getElementById('" + id + "').getBoundingClientRect()." + side)));
        };
        EXPECT_TRUE(!page.ends_with("After") || placeOf("after", "top") >= placeOf("last", "bottom"));
        const CGSize all = web.view->scrollView()->contentSize();
        EXPECT_GE(all.width, placeOf("last", "right"));
        EXPECT_GE(all.height, placeOf("last", "bottom"));
        web.view->scrollView()->setContentOffset({placeOf("last", "left") - 10, placeOf("last", "top") - 10});
        CGContext context(web.view->bounds().size());
        web.view->layer()->renderInContext(context);
        EXPECT_EQ(context.image()->bitmap()->at(20, 20) & 0xff, 0u) << page.substr(0, 80);
    }
}

TEST(OlderWebView, HasLiveLinksAndFieldsAllAlongALongPage) {
    OlderView web;
    web.page("https://a.test/", "<form><input placeholder=Name></form>" + repeated("<p><a href=/other>Chapter</a>", 8000) +
                                    "<p><a href=/next>Last</a><p><input type=checkbox id=box><label for=box>Agreed</label>");
    web.page("https://a.test/next", "<title>Next</title>");
    web.open("https://a.test/");
    ASSERT_TRUE(web.fill("Name", "Ada"));
    const auto scroll = web.view->scrollView();
    scroll->setContentOffset({0, scroll->contentSize().height - scroll->bounds().height});
    EXPECT_TRUE(web.user.type(" L."));  // the keyboard is still there
    UIResponder::firstResponder()->resignFirstResponder();
    web.settle();
    EXPECT_TRUE(web.user.tap("Agreed"));
    scroll->setContentOffset({});
    EXPECT_EQ(std::dynamic_pointer_cast<UITextField>(web.user.find("Name"))->text(), "Ada L.");
    EXPECT_EQ(web.run("document.getElementById('box').checked"), "true");
    scroll->setContentOffset({0, scroll->contentSize().height - scroll->bounds().height});
    ASSERT_TRUE(web.user.tap("Last"));
    web.settle();
    EXPECT_EQ(web.run("document.title"), "Next");
}

TEST(OlderWebView, TellsSchemesInSmallLetters) {  // by which others judge where a link leads
    OlderView web;
    web.listener->allows = [](auto& url) { return url == "https://a.test/"; };
    web.page("https://a.test/", "<a href='TEL:117'>Call</a> <a href='HTTPS://b.test/'>Shop</a>");
    web.open("https://a.test/");
    web.listener->take();
    for (const char* link : {"Call", "Shop"}) {
        ASSERT_TRUE(web.user.tap(link));
        web.settle();
    }
    EXPECT_EQ(web.listener->take(), "may tel:117 0\nmay https://b.test/ 0\n");
}

TEST(OlderWebView, AsksBeforeRedirectsAndSharesCookies) {
    OlderView web;
    web.page("https://a.test/old", "", {.status = 302, .fields = {{"Location", "/new"}, {"Set-Cookie", "who=ada"}}});
    web.page("https://a.test/new", "<p>New");
    web.open("https://a.test/old");
    EXPECT_EQ(web.listener->take(), "may https://a.test/old 5\nstart\nmay https://a.test/new 5\nfinish\n");
    EXPECT_EQ(web.servers.heard().back().request.fields.value("Cookie"), "who=ada");
    EXPECT_EQ(NSHTTPCookieStorage::sharedHTTPCookieStorage()->cookies().size(), 1U);

    web.listener->allows = [](auto& url) { return !url.ends_with("new"); };
    web.open("https://a.test/old");
    EXPECT_EQ(web.listener->take(), "may https://a.test/old 5\nstart\nmay https://a.test/new 5\nfail 102\n");
    web.open("https://a.test/new");
    EXPECT_EQ(web.listener->take(), "may https://a.test/new 5\n");
}

TEST(OlderWebView, TellsOtherSitesNothingOfItsReaderButWhereALinkLeads) {
    const std::string picture = "https://img.a.co.uk/p", shop = "https://shop.co.uk/";
    const std::vector<std::pair<std::string, bool>> areKnown{
        {picture, true},
        {"https://img.a.co.uk/style", true},
        {shop + "p", false},
        {shop + "style", false},
        {"https://img.a.co.uk/away", true},  // which leads to the next
        {shop + "led", false},
        {shop + "back", false},  // which leads to the next
        {"https://img.a.co.uk/led", false},
        {shop, true},
    };
    OlderView web;
    for (const char* host : {"a.co.uk", "shop.co.uk"}) {
        web.page(format("https://%@/in", host), "", {.fields = {{"Set-Cookie", format("who=ada; Domain=%@", host)}}});
        web.open(format("https://%@/in", host));
    }
    std::string page;
    for (const auto& [url, isKnown] : areKnown) {
        const bool isSheet = url.ends_with("style");
        if (!url.ends_with("/led") && url != shop) page += format(isSheet ? "<link rel=stylesheet href='%@'>" : "<img src='%@'>", url);
        web.page(url, "", {.fields = {{"Set-Cookie", "seen=1"}}});
    }
    const auto leadTo = [](const std::string& url) { return ServerAnswer{.status = 302, .fields = {{"Location", url}}}; };
    web.page("https://img.a.co.uk/away", "", leadTo(shop + "led"));
    web.page(shop + "back", "", leadTo("https://img.a.co.uk/led"));
    web.page("https://www.a.co.uk/", page + "<a href='" + shop + "'>Shop</a>");
    web.open("https://www.a.co.uk/");
    for (const auto& cookie : NSHTTPCookieStorage::sharedHTTPCookieStorage()->cookies())
        EXPECT_FALSE(cookie.name() == "seen" && cookie.domain().ends_with("shop.co.uk"));
    ASSERT_TRUE(web.user.tap("Shop"));
    web.settle();
    for (const auto& [url, isKnown] : areKnown) {
        const auto heard = web.servers.heard();
        const auto found = std::find_if(heard.begin(), heard.end(), [&, url = url](auto& one) { return one.url == url; });
        ASSERT_NE(found, heard.end()) << url;
        EXPECT_EQ(found->request.fields.value("Cookie").value_or("").find("who=ada") != std::string::npos, isKnown) << url;
    }
}

TEST(OlderWebView, ActsInNobodysNameForAPageThatAnybodyMayHaveMade) {
    OlderView web;
    web.page("https://www.a.test/in", "", {.fields = {{"Set-Cookie", "who=ada; Domain=a.test; Secure"}}});
    web.open("https://www.a.test/in");
    web.page("https://www.a.test/confirm", "");
    web.page("http://img.a.test/away", "", {.status = 302, .fields = {{"Location", "https://www.a.test/confirm?2"}}});
    web.page("http://www.a.test/", "<img src='https://www.a.test/confirm?1'><img src='http://img.a.test/away'>");
    web.open("http://www.a.test/");
    int asked = 0;
    for (const auto& heard : web.servers.heard()) {
        if (!heard.url.starts_with("https://www.a.test/confirm")) continue;
        ++asked;
        EXPECT_FALSE(heard.request.fields.contains("Cookie")) << heard.url;
    }
    EXPECT_EQ(asked, 2);
}

TEST(OlderWebView, EndsWhatIsStoppedOrReplacedAsCancelled) {
    OlderView web;
    web.page("https://a.test/slow", "<p>Slow", {.delay = 30s});
    web.page("https://a.test/fast", "<p>Fast");
    web.open("https://a.test/slow");
    web.open("https://a.test/fast");
    EXPECT_EQ(web.listener->take(), "may https://a.test/slow 5\nstart\nmay https://a.test/fast 5\nfail -999\nstart\nfinish\n");
    web.open("https://a.test/slow");
    web.view->stopLoading();
    web.settle();
    EXPECT_EQ(web.listener->take(), "may https://a.test/slow 5\nstart\nfail -999\n");
    EXPECT_TRUE(web.user.find("Fast"));
}

const std::string dot("GIF89a\1\0\1\0\x80\0\0\0\0\0\xff\xff\xff,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 35);

/// In a few bytes.
std::string pictureOf(int width, int height) {
    const char size[] = {char(width), char(width >> 8), char(height), char(height >> 8)};
    return dot.substr(0, 6) + std::string(size, 4) + dot.substr(10);
}

/// A phone whose time is real: it tries its pages first.
struct RealView : RealWorld {
    ScriptedServer& servers = ScriptedServer::install();
    std::shared_ptr<UIWebView> view = make<UIWebView>(CGRect(0, 0, 320, 480));
    std::shared_ptr<UIWindow> window = make<UIWindow>(UIScreen::mainScreen().bounds());
    RealView() {
        window->addSubview(view);
        window->makeKeyAndVisible();
    }
    /// For how many seconds the phone answers no touch, at most. Others' work doesn't count.
    double open(const std::string& html) {
        timespec last{};
        double longest = 0;
        const auto turn = [&] {
            timespec now{};
            clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
            longest = std::max(longest, double(now.tv_sec - last.tv_sec) + double(now.tv_nsec - last.tv_nsec) / 1e9);
            last = now;
        };
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &last);
        view->loadHTMLString(html);
        for (const bool isLoading : {true, false}) EXPECT_TRUE(runUntil([&] { return turn(), view->isLoading() == isLoading; }));
        for (double y = 0; y < 3000; y += 500) {  // it is also drawn
            view->scrollView()->setContentOffset({0, y});
            CGContext context(view->bounds().size());
            view->layer()->renderInContext(context);
            turn();
        }
        run("document.body.appendChild(document.createElement('p'))");
        turn();
        return longest;
    }
    using RealWorld::run;
    std::string run(const std::string& script) { return view->stringByEvaluatingJavaScriptFromString(script).value_or("(none)"); }
};

TEST(OlderWebView, ShowsSomethingOfPagesThatAskForTooMuch) {
    std::string floats;
    for (int i = 0; i < 4000; ++i)
        floats +=
            format("<div style='float:%@;width:%dpx;height:%dpx'></div>x ", i % 2 ? "left" : "right", i * 37 % 150 + 20, i * 91 % 200);
    RealView web;
    web.servers.on("https://a.test/huge.css", always({.body = repeated("p b{color:red}\n", 600'000)}));
    web.servers.on("https://a.test/photo.gif", always({.fields = {{"Content-Type", "image/gif"}}, .body = pictureOf(5000, 4000)}));
    const std::vector<std::string> pages{
        repeated("<div>", 500'000),
        repeated("<b></x>", 250'000),
        repeated("<p a='' b='' c='' d=''>", 80'000),
        repeated("<b>", 3000) + repeated("<p>x", 3000),
        repeated("<table><tr><td>", 90),  // each is laid out several times for the one around it
        repeated("<div style='display:inline-block'>x", 90),
        "<style>" + repeated("div p b i{color:red}", 20'000) + "</style>" + repeated("<i>x</i>", 20'000),
        "<style>b div div div div div div x{color:red}</style>" + repeated("<div>", 90) + "<x>x",
        "<style>b~i~i~i~i~i{color:red}</style>" + repeated("<i>x</i>", 3000),
        "<style>" + repeated("i:nth-child(2n+1){color:red}", 50) + "</style>" + repeated("<i>x</i>", 29'000),
        "<style>" + repeated("a,", 1'000'000),
        std::string("<link rel=stylesheet href=https://a.test/huge.css>"),
        repeated("word ", 400'000),
        repeated("a ", 1'000'000),
        repeated("x", 2'000'000),
        std::string("<table><tr><td colspan=50000000>x"),
        "<table>" + repeated("<tr><td rowspan=1000000 colspan=1000>x", 1000),
        "<table><tr>" + repeated("<td>", 5000) + repeated("<tr><td>", 5000),
        floats,
        repeated("<div style='position:absolute;top:0;width:4000px;height:500px;background:rgba(1,2,3,0.01)'></div>", 3000),
        repeated("<img style='position:absolute;top:0' width=300 height=300 src=https://a.test/photo.gif>", 100),
        repeated("<div>x<b>y</b>", 95) + repeated("some words ", 90'000),
        repeated("<label for=a><input id=x>", 10'000),
        "<form>" + repeated("<input type=radio name=a>", 10'000),
        "<select>" + repeated("<option>a", 30'000),
    };
    const auto memoryInUse = [] {
        const auto all = mallinfo2();
        return all.uordblks + all.hblkhd;
    };
    web.open("<p>Begin");
    const size_t memory = memoryInUse();
    int number = 10'000;  // by which it is known from the page before
    for (const std::string& page : pages) {
        const std::string begin = std::to_string(++number);
        const Duration asked = web.engine.now();
        EXPECT_LT(web.open("<p>" + begin + page), patienceWithCheckers) << page.substr(0, 80);
        const bool isRefused = web.engine.now() - asked > 29s;  // a busy phone gives such a page up then
        // The page before may still be going.
        EXPECT_TRUE(web.runUntil([&] { return memoryInUse() < memory + 230'000'000; })) << page.substr(0, 80);
        if (!isRefused) { EXPECT_EQ(web.run("document.body.firstChild.textContent.slice(0, 5)"), begin) << page.substr(0, 80); }
        EXPECT_GT(web.view->scrollView()->contentSize().height, 10);
    }
}

TEST(OlderWebView, SearchesAPageOnlyForAWhile) {
    OlderView web;
    web.page("https://a.test/", repeated("<div>", 90) + "<i>x");
    web.open("https://a.test/");
    EXPECT_EQ(web.run("document.querySelectorAll('b div div div div div div div i').length"), "0");
    EXPECT_EQ(web.run("document.querySelectorAll('div div i').length"), "1");
}

TEST(OlderWebView, HasABodyHoweverLongTheHead) {
    SimulatedWorld world;
    WebDocument page(repeated("<meta>", 300'000) + "<p>x");
    EXPECT_TRUE(page.head() && page.body());
}

TEST(OlderWebView, LetsThePhoneGoOnWhileItLaysOut) {
    RealView web;
    int turns = 0;
    const auto timer = mainQueue()->after(
        1ms, [&] { ++turns; }, 1ms);
    constexpr size_t paragraphs = patienceWithCheckers > 1 ? 100 : 1000;  // which take as long
    web.view->loadHTMLString("<title>Long</title>" + repeated("<p>Some <b>bold</b> words, and <a href=x>links</a>.", paragraphs));
    EXPECT_TRUE(web.runUntil([&] { return web.view->isLoading(); }));
    turns = 0;
    EXPECT_TRUE(web.runUntil([&] { return web.view->stringByEvaluatingJavaScriptFromString("document.title") == "Long"; }));
    EXPECT_GT(turns, 5);
    EXPECT_TRUE(web.runUntil([&] { return !web.view->isLoading(); }));
    timer->invalidate();
}

/// How many programs try pages for this one.
size_t trialsUnderWay() {
    size_t count = 0;
    for (const auto& process : std::filesystem::directory_iterator("/proc")) {
        std::string number, name, state, parent;
        std::ifstream(process.path() / "stat") >> number >> name >> state >> parent;
        count += name == "(page-trial)" && state != "Z" && parent == std::to_string(getpid());
    }
    return count;
}

TEST(OlderWebView, LetsThePhoneGoOnAfterAScriptHasChangedALongPage) {
    RealView web;
    web.open("<style>" + repeated("i:nth-child(2n+1){color:red}", 40) + "</style>" + repeated("<i>x</i> ", 1000));
    EXPECT_EQ(web.run("document.querySelectorAll('i').length"), "1000");
    const auto height = [&] { return web.view->scrollView()->contentSize().height; };
    const double before = height();
    for (int i = 0; i < 10; ++i) {
        web.run("var added = document.createElement('div'); added.style.height = '500px'; document.body.appendChild(added)");
        web.run(20ms);
    }
    EXPECT_TRUE(web.runUntil([] { return trialsUnderWay() <= 1; }, 1s * patienceWithCheckers));  // of what it looked like meanwhile
    EXPECT_TRUE(web.runUntil([&] { return height() > before + 4000; }));
}

TEST(OlderWebView, ShowsWhatComesAfterALotThatIsNoNesting) {
    for (const std::string& lot : {
             "<script>" + repeated("if (a <b) c += '<i>';", 3000) + "</script>",
             "<svg><desc>x</desc>" + repeated("<path d='M0 0'/>", 3000) + "</svg>",
             "<!--" + repeated("<div>", 3000) + "-->",
             "<p title='" + repeated("<div>", 3000) + "'>",
             repeated("<td><font color=red>x", 3000),
             repeated("<div>", 3000),
         }) {
        OlderView web;
        web.page("https://a.test/", lot + "<form action=/in><input name=who placeholder=Name><button>Next</button></form>");
        web.page("https://a.test/in", "<p>Welcome");
        web.open("https://a.test/");
        EXPECT_TRUE(web.fill("Name", "Ada")) << lot.substr(0, 30);
        EXPECT_TRUE(web.user.tap("Next"));
        web.settle();
        EXPECT_EQ(web.view->request()->URL.absoluteString(), "https://a.test/in?who=Ada") << lot.substr(0, 30);
    }
}

TEST(OlderWebView, ReadsPagesInTheirLetterSets) {
    struct Case {
        std::string type, page, shown;
    };
    const std::string long8 = "x" + repeated("\u00e9", 1 << 20);  // is cut in the middle of a letter
    for (const Case& c : {
             Case{"text/html; charset=windows-1251", "<p>\xd7\xe0\xf1\xfb", "\u0427\u0430\u0441\u044b"},
             Case{"text/html", "<meta charset=Shift_JIS><p>\x8e\x9e\x8c\x76", "\u6642\u8a08"},
             Case{"text/html",
                  "<META http-equiv=Content-Type content='text/html; charset=iso-8859-1'><p>\x93"
                  "Caf\xe9\x94",
                  "\u201cCaf\u00e9\u201d"},
             Case{"text/html; charset=gb2312", "<meta charset=utf-8><p>\xca\xd6\xb1\xed", "\u624b\u8868"},  // the server knows better
             Case{"text/html; charset=X-GBK", "<p>\xca\xd6\xb1\xed", "\u624b\u8868"},
             Case{"text/html; charset=koi8-r", "\xef\xbb\xbf<p>Caf\u00e9", "Caf\u00e9"},  // and the mark best
             Case{"text/html; charset=nonsense", "<meta charset=utf-16><p>Caf\u00e9", "Caf\u00e9"},
             Case{"text/html; charset=us-ascii", "<p>Caf\u00e9", "Caf\u00e9"},  // as of what an address holds
             Case{"text/html", "<p>Caf\xe9", "Caf\u00e9"},
             Case{"text/html", "<p>Caf\u00e9, th\u00e9 \xff", "Caf\u00e9, th\u00e9 \ufffd"},
             Case{"text/html", "<b>Caf\u00e9</b><script>" + long8, "Caf\u00e9"},
         }) {
        OlderView web;
        web.servers.on("https://a.test/", [&](auto&) { return ServerAnswer{.fields = {{"Content-Type", c.type}}, .body = c.page}; });
        web.open("https://a.test/");
        EXPECT_EQ(web.run("document.querySelector('b, p').textContent"), c.shown) << c.page.substr(0, 80);
    }
}

TEST(OlderWebView, AnswersInTheLetterSetOfItsPage) {
    struct Case {
        const char *type, *form, *answer;
    };
    for (const Case& c : {
             Case{"text/html; charset=iso-8859-1", "<form action=/found>", "%E9%80%26%231103%3B"},
             Case{"text/html; charset=windows-1251", "<form action=/found>", "%26%23233%3B%88%FF"},
             Case{"text/html; charset=utf-8", "<form action=/found>", "%C3%A9%E2%82%AC%D1%8F"},
             Case{"text/html; charset=iso-8859-1", "<form action=/found accept-charset=UTF-8>", "%C3%A9%E2%82%AC%D1%8F"},
         }) {
        OlderView web;
        web.servers.on("https://a.test/", [&](auto&) {
            return ServerAnswer{.fields = {{"Content-Type", c.type}}, .body = std::string(c.form) + "<input name=q placeholder=Search>"};
        });
        web.page("https://a.test/found", "<p>Found");
        web.open("https://a.test/");
        ASSERT_TRUE(web.fill("Search", "\u00e9\u20ac\u044f\n"));
        web.settle();
        EXPECT_EQ(web.view->request()->URL.absoluteString(), std::string("https://a.test/found?q=") + c.answer) << c.type;
    }
}

TEST(OlderWebView, DecodesNoMorePixelsThanAPageMayHave) {
    OlderView web;
    web.page("https://a.test/dot.gif", dot);
    web.page("https://a.test/huge.gif", pictureOf(6000, 6000));
    web.page("https://a.test/", "<img src=huge.gif><img src=dot.gif>");
    web.open("https://a.test/");
    EXPECT_EQ(web.run("[].map.call(document.querySelectorAll('img'), function(one) { return one.offsetWidth; }).join()"), "0,1");
}

TEST(OlderWebView, SaysWhatAPictureWouldShow) {
    const std::string drawing = "<svg xmlns='http://www.w3.org/2000/svg'><path d='M0 0'/></svg>";
    OlderView web;
    web.page("https://a.test/logo.svg", drawing);
    web.page("https://a.test/dot.gif", dot);
    web.page("https://a.test/",
             "<style>img{display:block}</style><a href=one><img src=logo.svg alt='Home page'></a><img src=gone.gif alt=Map><img "
             "src=dot.gif alt=Dot>"
             "<img alt=Lazy><img src='file:///etc/logo.png' alt=File><img src=gone.gif><p><a href=two aria-label=Search>" +
                 drawing + "</a><a href=three>Three" + drawing + "</a><a href=four title=Four><img src=gone.gif></a>");
    for (const char* link : {"one", "two", "three", "four"}) web.page(format("https://a.test/%@", link), format("<title>%@</title>", link));
    web.open("https://a.test/");
    const auto sizeOf = [&](const std::string& selector) {
        return std::pair(integerFromText(web.run("document.querySelector('" + selector + "').offsetWidth")),
                         integerFromText(web.run("document.querySelector('" + selector + "').offsetHeight")));
    };
    for (const char* alternative : {"Home page", "Map", "Lazy", "File"}) {
        EXPECT_TRUE(web.user.find(alternative)) << alternative;
        EXPECT_GT(sizeOf(format("img[alt=\"%@\"]", alternative)).first, 20) << alternative;
    }
    EXPECT_EQ(sizeOf("img[alt=Dot]").first, 1);
    for (const auto& [name, page] :
         std::map<std::string, std::string>{{"Home page", "one"}, {"Search", "two"}, {"Three", "three"}, {"Four", "four"}}) {
        web.open("https://a.test/");
        ASSERT_TRUE(web.user.tap(name)) << name;
        web.settle();
        EXPECT_EQ(web.run("document.title"), page);
    }
}

TEST(OlderWebView, MakesRoomForWhatComesLater) {
    OlderView web;
    std::string page =
        "<link rel=stylesheet href=late.css><style>img { width: 50px; display: block }</style><a href=#top>Up</a><div></div>";
    for (int i = 1; i <= 40; ++i) {
        page += format("<img src=/picture%d.gif>", i);
        web.page(format("https://a.test/picture%d.gif", i), dot, {.delay = i * 100ms});
    }
    web.page("https://a.test/late.css", "div { height: 1000px }", {.delay = 2s});
    web.page("https://a.test/", page);
    web.view->loadRequest(requestFor("https://a.test/"));
    const auto height = [&] { return web.view->scrollView()->contentSize().height; };
    web.world.run(1500ms);  // some are there, and it doesn't wait for the others
    EXPECT_GT(height(), 5 * 50);
    EXPECT_LT(height(), 15 * 50);
    ASSERT_TRUE(web.user.tap("Up"));  // which ends nothing
    web.world.run(2750ms);
    EXPECT_GT(height(), 1000 + 40 * 50);
    EXPECT_FALSE(web.view->isLoading());
}

TEST(OlderWebView, StaysWhereItHasJumpedToWhileWhatLiesAboveComes) {
    OlderView web;
    web.page("https://a.test/dot.gif", dot, {.delay = 3s});
    web.page("https://a.test/", "<img src=dot.gif width=300><p style='height: 1000px'><p id=here>Here<p style='height: 3000px'>");
    web.open("https://a.test/#here");
    const auto top = [&] { return integerFromText(web.run("document.getElementById('here').getBoundingClientRect().top")); };
    const double before = web.view->scrollView()->contentOffset().y;
    EXPECT_EQ(top(), 0);
    web.settle();
    EXPECT_GT(web.view->scrollView()->contentOffset().y, before + 200);
    EXPECT_EQ(top(), 0);
}

TEST(OlderWebView, MayBeTakenAwayAtAnyMoment) {
    struct Leaving : Listener {
        OlderView* web = nullptr;
        std::string at;
        void leave(const char* event) {
            if (at != event) return;
            web->show(make<UIView>());
            web->view = nullptr;
        }
        bool shouldStartLoadWithRequest(UIWebView&, const std::shared_ptr<NSURLRequest>&, UIWebViewNavigationType) override {
            leave("may");
            return true;
        }
        void webViewDidStartLoad(UIWebView&) override { leave("start"); }
        void webViewDidFinishLoad(UIWebView&) override { leave("finish"); }
        void didFailLoadWithError(UIWebView&, const NSError&) override { leave("fail"); }
    };
    for (const char* event : {"may", "start", "finish", "fail", "picture"}) {
        OlderView web;
        const auto leaving = make<Leaving>();
        leaving->web = &web;
        leaving->at = event;
        web.view->setDelegate(leaving);
        web.page("https://a.test/", "<meta http-equiv=refresh content='1;url=/'><img src=slow.png>");
        web.page("https://a.test/slow.png", "", {.delay = 1s});
        web.page("https://a.test/round", "", {.status = 302, .fields = {{"Location", "/round"}}});
        web.view->loadRequest(requestFor(std::string("https://a.test/") + (leaving->at == "fail" ? "round" : "")));
        web.world.run(500ms);
        leaving->leave("picture");
        web.world.run(30s);
        EXPECT_FALSE(web.view) << event;
    }
}

TEST(OlderWebView, MayBeLeftWhileItsPagesAreTried) {
    RealView web;
    web.servers.on("https://a.test/",
                   always({.fields = {{"Content-Type", "text/html"}}, .body = repeated("<p>word", 500) + "<img src=x.gif>"}));
    web.servers.on("https://a.test/x.gif", always({.body = dot, .delay = 5ms}));
    web.open("<p>First");
    for (int i = 0; i < seeds(60); ++i) {
        web.view->loadRequest(requestFor("https://a.test/"));
        web.run(i % 15 * 5ms);
        if (i % 7 == 6) PhoneUser::current().becomes(std::to_string(i));
        if (i % 4 == 0) web.view->stopLoading();
        if (i % 4 == 1) web.view->loadHTMLString("<p>Other");
        if (i % 4 == 2) web.run("document.body.innerHTML = '<p>Changed'");
        if (i % 4 != 3) continue;
        web.view->removeFromSuperview();
        web.view = make<UIWebView>(CGRect(0, 0, 320, 480));
        web.window->addSubview(web.view);
    }
    web.open("<title>Last</title>");
    EXPECT_EQ(web.run("document.title"), "Last");
}

// The newer kind

struct Delegate : NSObject, WKNavigationDelegate, WKUIDelegate, WKScriptMessageHandler {
    std::string events;
    std::vector<ActionDecision> waiting;
    bool waits = false;
    void decidePolicyForNavigationAction(WKWebView&, const WKNavigationAction& action, const ActionDecision& decide) override {
        events += "may " + std::to_string(action.navigationType) + "\n";
        if (waits)
            waiting.push_back(decide);
        else
            decide(WKNavigationActionPolicyAllow);
    }
    void decidePolicyForNavigationResponse(WKWebView&, const WKNavigationResponse& response, const ResponseDecision& decide) override {
        decide(statusCodeOf(response.response) == 403 ? WKNavigationResponsePolicyCancel : WKNavigationResponsePolicyAllow);
    }
    std::shared_ptr<WKWebView> createWebViewWithConfiguration(WKWebView&, const std::shared_ptr<WKWebViewConfiguration>&,
                                                              const WKNavigationAction& action, const WKWindowFeatures&) override {
        events += "window " + action.request->URL.absoluteString() + (action.targetFrame ? " in a frame\n" : "\n");
        return nullptr;
    }
    void didStartProvisionalNavigation(WKWebView&, const Navigation&) override { events += "start\n"; }
    void didFinishNavigation(WKWebView&, const Navigation&) override { events += "finish\n"; }
    void didFailProvisionalNavigation(WKWebView&, const Navigation&, const NSError& error) override {
        events += "fail " + std::to_string(error.code()) + "\n";
    }
    void didReceiveScriptMessage(WKUserContentController&, const WKScriptMessage& message) override {
        events += message.name + "=" + message.body.string() + "\n";
    }
    std::string take() { return std::exchange(events, ""); }
};

struct NewerView : WebWorld {
    std::shared_ptr<WKWebViewConfiguration> configuration = make<WKWebViewConfiguration>();
    std::shared_ptr<WKWebView> view = make<WKWebView>(CGRect(0, 0, 320, 480), configuration);
    std::shared_ptr<Delegate> delegate = make<Delegate>();
    NewerView() {
        view->navigationDelegate = delegate;
        view->UIDelegate = delegate;
        show(view);
    }
    void open(const std::string& url) {
        view->loadRequest(requestFor(url));
        settle();
    }
};

TEST(NewerWebView, KeepsItsCookiesApartAndTellsOfItsPages) {
    NewerView web;
    std::string seen;
    web.view->title.watch(web.delegate.get(), [&](auto&, const std::string& now) { seen += now + "\n"; });
    web.view->URL.watch(web.delegate.get(), [&](auto&, const NSURL& now) { seen += now.absoluteString() + "\n"; });
    web.page("https://a.test/", "<title>Home</title><a href=/next target=_blank>Open</a>",
             {.fields = {{"Set-Cookie", "who=ada; Max-Age=999"}}});
    web.page("https://a.test/no", "No", {.status = 403});
    web.open("https://a.test/");
    EXPECT_EQ(web.delegate->take(), "may -1\nstart\nfinish\n");
    EXPECT_EQ(seen, "https://a.test/\nHome\n");
    EXPECT_TRUE(NSHTTPCookieStorage::sharedHTTPCookieStorage()->cookies().empty());
    EXPECT_EQ(WKWebsiteDataStore::defaultDataStore()->httpCookieStore->cookies().size(), 1U);
    ASSERT_TRUE(web.user.tap("Open"));
    web.settle();
    EXPECT_EQ(web.delegate->take(), "window https://a.test/next\n");
    web.page("https://a.test/next", "<title>Next</title>");
    web.open("https://a.test/next");
    web.view->allowsBackForwardNavigationGestures = true;
    web.user.drag({1, 200}, {200, 200});
    web.settle();
    EXPECT_EQ(web.delegate->take(), "may -1\nstart\nfinish\nmay 2\nstart\nfinish\n");
    EXPECT_EQ(web.view->backForwardList().forwardItem()->title, "Next");
    web.open("https://a.test/no");
    EXPECT_EQ(web.delegate->take(), "may -1\nstart\nfail 102\n");
    EXPECT_EQ(web.view->URL.get().absoluteString(), "https://a.test/");
}

TEST(NewerWebView, WaitsForDecisionsAndTakesEachOnce) {
    NewerView web;
    web.page("https://a.test/", "<p>Hello");
    web.delegate->waits = true;
    web.open("https://a.test/");
    EXPECT_EQ(web.delegate->take(), "may -1\n");
    web.delegate->waiting[0](WKNavigationActionPolicyAllow);
    web.world.expectComplaint("called twice");
    web.delegate->waiting[0](WKNavigationActionPolicyCancel);
    web.settle();
    EXPECT_EQ(web.delegate->take(), "start\nfinish\n");
    web.open("https://a.test/");
    web.delegate->waiting.clear();  // nobody will ever say yes
    web.settle();
    EXPECT_FALSE(web.view->loading);
}

TEST(NewerWebView, BringsScriptsIntoPagesAndHearsOfThem) {
    NewerView web;
    auto& content = *web.configuration->userContentController;
    content.addScriptMessageHandler(web.delegate, "Colors");
    EXPECT_THROW(content.addScriptMessageHandler(web.delegate, "Colors"), NSException);
    content.addUserScript(
        {"var color = document.querySelector('meta[name=theme-color]'); if (color && color.content) "
         "{window.webkit.messageHandlers.Colors.postMessage(color.content);}"});
    web.page("https://a.test/", "<meta name=theme-color content=red>");
    web.open("https://a.test/");
    EXPECT_EQ(web.delegate->take(), "may -1\nstart\nColors=red\nfinish\n");

    std::string answers;
    const auto note = [&](const Value& value, const NSError& error) {
        answers += error ? std::to_string(error.code()) + " " : describe(value) + " ";
    };
    web.view->evaluateJavaScript("document.body.childNodes.length", note);
    web.view->evaluateJavaScript("[1, 'two']", note);
    web.view->evaluateJavaScript("oops", note);
    EXPECT_EQ(answers, "");
    web.settle();
    EXPECT_EQ(answers, "0 " + describe(Array{1, "two"}) + " 4 ");
}

}  // namespace
}  // namespace dulm
