#pragma once
#include "ui/framework/web/web_view_protocol.h"

namespace dulm {

/// Finds texts in the page of a web view, by a script of its own that marks them, and scrolls to them. After a new page has come, `reset`
/// it. Main thread.
class JEUWebViewFindInPageInjector : public NSObject {
public:
    /// Where the page has to be scrolled to, to show a match.
    struct FindResult {
        bool found = false;
        CGPoint point;
    };
    using Completion = std::function<void(const FindResult& result)>;

    explicit JEUWebViewFindInPageInjector(std::weak_ptr<JEUWebViewProtocol> webView) : webView_(std::move(webView)) {}

    void findQuery(const std::string& query, Completion completion = {});
    void nextResultForCurrentQuery() { step("findInPage.goNext();"); }
    void prevResultForCurrentQuery() { step("findInPage.goPrev();"); }
    void clearCurrentQuery();
    void removeHighlighting() { evalFindJs("findInPage.clearHighlight();"); }
    void updateZoom();  // the page's size has changed
    void reset();

    const std::string& currentQuery() const { return currentQuery_; }  // the last that was found; else empty
    int64_t numQueryMatches() const { return numQueryMatches_; }       // of that one
    bool isJavascriptLoaded() const { return isJavascriptLoaded_; }

private:
    using TextCompletion = std::function<void(const std::string& result)>;  // empty when there is none
    void initJavascript();
    void disableJavascript();
    void evalFindJs(const std::string& call, TextCompletion completion = {});
    void step(const char* call);
    void scrollToFindResult(const FindResult& result);
    CGSize contentSize() const;

    const std::weak_ptr<JEUWebViewProtocol> webView_;
    std::string currentQuery_;
    int64_t numQueryMatches_ = 0;
    bool isJavascriptLoaded_ = false;
};

}  // namespace dulm
