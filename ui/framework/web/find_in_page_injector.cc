/*
 * Turns searches and steps into short calls to the findInPage script in the page, and reads the
 * answers as JSON text. A search puts the script into the page if it isn't known to be there, then
 * keeps the query with its number of matches and scrolls to the place the script names; stepping
 * relies on that kept query. The calls go through evalFindJs, where an empty answer may mean that
 * the page has no script, and can make findQuery and step search anew.
 */
#include "ui/framework/web/find_in_page_injector.h"

#include "foundation/categories/text_additions.h"
#include "platform/storage/json.h"
#include "ui/framework/base/pictures.h"

namespace dulm {

using Injector = JEUWebViewFindInPageInjector;

// Takes [x, y], so [0, 1200] becomes a found result at (0, 1200). Whatever isn't an array of two
// gives a result with found false, for which scrollToFindResult does nothing.
static Injector::FindResult findResultFromCoords(const Value& coords) {
    const auto* both = coords.getIf<Array>();
    if (!both || both->size() != 2) return {};
    return {true, {float((*both)[0].real()), float((*both)[1].real())}};
}

static Value valueFromScript(const std::string& json) { return json.empty() ? Value() : valueFromJson(json).valueOr({}); }

void Injector::findQuery(const std::string& query, Completion completion) {
    const bool wasLoaded = isJavascriptLoaded_;
    wasLoaded ? updateZoom() : initJavascript();
    const auto found = [this, wasLoaded, query, completion](const std::string& json) {
        const bool isNewPage = json.empty() && wasLoaded;  // which has no script yet
        // The flag must fall before the search starts over. The second run then puts the script
        // in, and as its own wasLoaded is false, another empty answer ends as "not found" instead
        // of repeating for ever.
        if (isNewPage) {
            isJavascriptLoaded_ = false;
            return findQuery(query, completion);
        }
        const Value answer = valueFromScript(json);
        const auto* parts = answer.getIf<Array>();
        const int64_t count = parts && !parts->empty() ? (*parts)[0].int64() : 0;
        FindResult result;
        // An answer of [3, [0, 1200]] keeps the query with 3 matches and scrolls to (0, 1200).
        // With a count of 0, the query and count of the last successful search stay as they were.
        if (count >= 1) {
            result = parts->size() > 1 ? findResultFromCoords((*parts)[1]) : FindResult();
            currentQuery_ = query;
            numQueryMatches_ = count;
            scrollToFindResult(result);
        }
        if (completion) completion(result);
    };
    // The query stands between single quotes in the script, so an unescaped apostrophe would end
    // it early.
    evalFindJs(format("findInPage.highlightWord('%@', false);", stringByEscapingJavaScript(query)), found);
}

void Injector::step(const char* call) {
    if (currentQuery_.empty()) return;
    updateZoom();
    evalFindJs(call, [this](const std::string& json) {
        if (json.empty()) return findQuery(currentQuery_, {});  // a new page, or one without marks
        scrollToFindResult(findResultFromCoords(valueFromScript(json)));
    });
}

void Injector::clearCurrentQuery() {
    currentQuery_.clear();
    removeHighlighting();
}

void Injector::updateZoom() { evalFindJs(format("findInPage.fixZoom(%.f, %.f);", contentSize().width, contentSize().height)); }

void Injector::reset() {
    disableJavascript();
    currentQuery_.clear();
}

void Injector::scrollToFindResult(const FindResult& result) {
    const auto webView = webView_.lock();
    if (webView && result.found) webView->jeu_scrollView()->setContentOffset(result.point, true);
}

// The page's script

CGSize Injector::contentSize() const {
    const auto webView = webView_.lock();
    return webView ? webView->jeu_scrollView()->contentSize() : CGSize();
}

void Injector::initJavascript() {
    const auto webView = webView_.lock();
    if (!webView) return;
    const CGSize size = contentSize();
    // Runs after findInPage.init has answered. The size is read afresh, since the one given to
    // init was taken before the script was loaded.
    const auto isReady = [this](auto&) {
        updateZoom();
        isJavascriptLoaded_ = true;
    };
    const auto isLoaded = [this, size, isReady](auto&, auto&) {
        evalFindJs(format("findInPage.init(%.f, %.f);", size.width, size.height), isReady);
    };
    webView->jeu_evaluateJavaScriptFromPath("find_in_page", "Search.bundle", NSBundle::mainBundle(), *searchPictures(),
                                            weakly(this, isLoaded));
}

void Injector::disableJavascript() {
    // The flag falls only once the page has answered, while reset empties the query at once.
    mainQueue()->async(weakly(this, [this] { evalFindJs("findInPage.disable();", [this](auto&) { isJavascriptLoaded_ = false; }); }));
}

void Injector::evalFindJs(const std::string& call, TextCompletion completion) {
    const auto answer = weakly(this, [completion](const Value& result, const NSError&) {
        // An answer that isn't text, as from a page where the condition below finds no script, is
        // passed on as empty text, so the completion still runs.
        const auto* text = result.getIf<std::string>();
        if (completion) completion(text ? *text : "");
    });
    if (const auto webView = webView_.lock())
        webView->jeu_evaluateJavaScript("if (window.findInPage) {" + call + "}", answer);
    else if (completion)
        completion("");
}

}  // namespace dulm
