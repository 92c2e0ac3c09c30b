/*
 * Tries the search on pages that the tests themselves supply, first through the injector alone and
 * then through the bar, as a user who types and taps. Results are read from the page itself, by
 * its marks and scroll offset, as well as from the objects. Scripts and animations finish later,
 * so the tests let time pass with settle or world.run before they look at the outcome.
 */
#include <gmock/gmock.h>

#include "platform/web/testing/web_user.h"
#include "ui/framework/web/find_in_page_bar.h"
#include "ui/framework/web/newer_web_view.h"
#include "ui/framework/web/older_web_view.h"

namespace dulm {
namespace {

using FindResult = JEUWebViewFindInPageInjector::FindResult;

// Runs its tests once for each kind of web view in Kinds. The page holds "needle" three times
// where it counts: plain, split by a b element, and in capitals near the end. The title, the two
// hidden ones and the one broken by a paragraph must not count.
template <class View>
struct FindInPage : testing::Test, WebWorld {
    FindInPage() {
        page("https://a.test/",
             "<title>Needle</title><p>A needle, a <b>nee</b>dle,<p hidden style='display: none'>needle<p>in<i style='display: none'> "
             "needle</i> sight<div style='height: 3000px'></div>"
             "<p>it's the<button>Old</button>\n  last NEEDLE\\ here.<div>nee<p>two paragraphs</p>dle</div>");
        show(view);
        view->jeu_loadRequest(make<NSMutableURLRequest>(NSURL::fromString("https://a.test/")));
        settle();
        injector->findQuery("warm up");  // the newer kind may miss the first
        settle();
    }
    FindResult find(const std::string& text) {
        FindResult answer;
        injector->findQuery(text, [&](auto& result) { answer = result; });
        settle();
        return answer;
    }
    double offset() { return view->jeu_scrollView()->contentOffset().y; }
    std::string marked() {
        // The page has no span of its own, so the number of spans is the number of marks.
        return view->bxr_stringByEvaluatingJavaScriptFromString("String(document.querySelectorAll('span').length)").value_or("");
    }

    // The view must be declared before the injector, which is made from it and holds it only
    // weakly.
    std::shared_ptr<View> view = make<View>(CGRect(0, 0, 320, 480));
    std::shared_ptr<JEUWebViewFindInPageInjector> injector = make<JEUWebViewFindInPageInjector>(view);
};
using Kinds = testing::Types<JEUWebView, JEURestorableWKWebView>;
TYPED_TEST_SUITE(FindInPage, Kinds);

TYPED_TEST(FindInPage, MarksAllPlacesAndGoesFromOneToTheNext) {
    EXPECT_TRUE(this->find("needle").found);
    EXPECT_EQ(this->injector->numQueryMatches(), 3);
    EXPECT_EQ(this->marked(), "4");  // one of them in two elements
    EXPECT_EQ(this->offset(), 0);
    // Going back from the first match wraps round to the last, which lies below the block of 3000
    // pixels; going on from there wraps to the top again.
    this->injector->prevResultForCurrentQuery();
    this->settle();
    EXPECT_GT(this->offset(), 2000);
    this->injector->nextResultForCurrentQuery();
    this->settle();
    EXPECT_LT(this->offset(), 100);

    // The page has a button, a line break and two spaces between "the" and "last", yet the text
    // matches with a single space.
    EXPECT_TRUE(this->find("it's the last needle\\").found) << "quotes, backslashes and line ends are texts";
    EXPECT_EQ(this->injector->numQueryMatches(), 1);
    // Unescaped, this text would close the quotes of the script call. As it isn't found, the query
    // before it stays the current one.
    EXPECT_FALSE(this->find("haystack').x('").found);
    EXPECT_EQ(this->injector->currentQuery(), "it's the last needle\\");
    this->injector->clearCurrentQuery();
    this->settle();
    EXPECT_EQ(this->marked(), "0");

    this->injector->reset();
    this->settle();
    EXPECT_FALSE(this->injector->isJavascriptLoaded());
    this->find("needle");
    EXPECT_TRUE(this->injector->isJavascriptLoaded());

    this->page("https://b.test/", "<p>One more needle");
    this->view->jeu_loadRequest(make<NSMutableURLRequest>(NSURL::fromString("https://b.test/")));
    this->settle();
    // The injector still takes its script for loaded here. The empty answer of the new page makes
    // it load the script and search a second time.
    EXPECT_TRUE(this->find("needle").found) << "nobody has told of the new page";
}

TYPED_TEST(FindInPage, GoesOnInAPageThatHasGrownOrComeAnew) {
    this->find("needle");
    // The first div is the block of 3000 pixels. With 6000 the last match moves down, and the step
    // must scroll to its new place.
    this->view->jeu_evaluateJavaScript("document.querySelector('div').setAttribute('style', 'height: 6000px')");
    this->injector->prevResultForCurrentQuery();
    this->settle();
    EXPECT_GT(this->offset(), 5000);
    this->view->jeu_reload();
    this->settle();
    // The reload has taken the script and the marks away, so the step gets an empty answer and
    // searches for the kept query again, which brings back the 4 marks.
    this->injector->nextResultForCurrentQuery();
    this->settle();
    EXPECT_EQ(this->marked(), "4");
}

struct FindBar : testing::Test, WebWorld {
    FindBar() {
        page("https://a.test/", "<p>one two two two");
        show(view);
        view->loadRequest(make<NSMutableURLRequest>(NSURL::fromString("https://a.test/")));
        settle();
        // The order matters: the bar is added last, so that it lies above the scrim and the
        // message.
        for (const std::shared_ptr<UIView>& part : {scrim, message, std::shared_ptr<UIView>(bar)}) view->addSubview(part);
        bar->showAnimated(true);
        world.run(500ms);
    }
    void search(const std::string& text) {
        // Emptied first, so that the typed text replaces the last query instead of adding to it.
        // The line end stands for the return key.
        bar->searchBar->setText("");
        bar->searchBar->becomeFirstResponder();
        user.type(text + "\n");
        world.run(300ms);
    }
    std::shared_ptr<JEUWebView> view = make<JEUWebView>(CGRect(0, 0, 320, 480));
    std::shared_ptr<UIView> scrim = make<UIView>(CGRect(0, 0, 320, 480)), message = make<UIView>(CGRect(60, 300, 200, 40));
    std::shared_ptr<JEUFindInPageView> bar = make<JEUFindInPageView>(view, scrim, message);
};

TEST_F(FindBar, HasArrowsForSeveralMatchesAndAMessageForNone) {
    struct Case {
        const char* text;
        bool found, hasArrows;
    };
    // The page has "one" once and "two" three times, and arrows are due only for more than one
    // match. Two misses in a row show that the message view still ends up with a single subview.
    for (const Case& c : {Case{"one", true, false}, {"two", true, true}, {"three", false, false}, {"four", false, false}}) {
        search(c.text);
        EXPECT_EQ(bar->isSearching, c.found) << c.text;
        EXPECT_EQ(!bar->nextButton->isHidden(), c.hasArrows) << c.text;
        EXPECT_EQ(bar->searchBar->isEditing(), !c.found) << c.text;
        EXPECT_EQ(!message->isHidden(), !c.found) << c.text;
    }
    EXPECT_EQ(message->subviews().size(), 1U);
    world.run(2s);
    EXPECT_TRUE(message->isHidden());

    ASSERT_TRUE(user.tap("Done"));
    world.run(1s);
    EXPECT_TRUE(bar->isHidden());
    EXPECT_TRUE(scrim->isHidden());
    // Done closes the bar but keeps the text; only the reset empties it.
    EXPECT_EQ(bar->searchBar->text(), "four");
    bar->resetAnimated(false);
    world.run(1s);
    EXPECT_EQ(bar->searchBar->text(), "");
}

TEST_F(FindBar, TheArrowsLeadToTheMatchBeforeAndTheNextOne) {
    // Gives one letter per mark, x for the one with the colour of the current match: "-x-" means
    // the second of three.
    const auto current = [this] {
        return *view->bxr_stringByEvaluatingJavaScriptFromString(
            "[].map.call(document.querySelectorAll('span'), function (mark) {"
            "  return mark.getAttribute('style').indexOf('#ff9632') < 0 ? '-' : 'x'; }).join('')");
    };
    search("two");
    EXPECT_EQ(current(), "x--");
    // Starts from "x--". The last step goes back from the first mark and so wraps to the third.
    for (auto [arrow, marks] : {std::pair{"Next match", "-x-"}, {"Previous match", "x--"}, {"Previous match", "--x"}}) {
        EXPECT_TRUE(user.tap(arrow)) << arrow;
        world.run(300ms);
        EXPECT_EQ(current(), marks) << arrow;
    }
}

TEST_F(FindBar, HasArrowsOnlyWhileThereAreMarksToGoTo) {
    // Closing and resetting must both leave the bar without arrows when it is shown again,
    // although the search before had three matches.
    const std::function<void()> ends[] = {[this] { user.tap("Done"); }, [this] { bar->resetAnimated(false); }};
    for (const auto& end : ends) {
        search("two");
        EXPECT_FALSE(bar->nextButton->isHidden());
        end();
        world.run(1s);
        bar->showAnimated(true);
        world.run(1s);
        EXPECT_TRUE(bar->nextButton->isHidden());
    }
}

}  // namespace
}  // namespace dulm
