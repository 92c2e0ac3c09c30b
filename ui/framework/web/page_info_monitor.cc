/*
 * Polls a web view with a script on a timer, compares the answer with what was last seen and tells
 * the delegate the differences. Each tick asks the page, updates the stored values, and only then
 * makes the calls, so a delegate that reads the monitor finds the new state. The timer holds the
 * monitor until the end time has passed or someone stops it.
 */
#include "ui/framework/web/page_info_monitor.h"

#include "platform/dispatch/run_loop.h"
#include "platform/storage/json.h"

namespace dulm {

// Without a theme-color tag the `&&` yields null, which arrives as a value that is no string and
// so becomes none.
constexpr const char* pageInfoScript =
    "JSON.stringify({  'url': window.location.href,  'title': document.querySelector('title').textContent,  'theme-color': "
    "document.querySelector('meta[name=theme-color]') &&    document.querySelector('meta[name=theme-color]').content,});";

static VRNWebViewPageInfoMonitor::Text textOrNone(const Value& value) {
    const auto* text = value.getIf<std::string>();
    return text ? std::optional(*text) : std::nullopt;
}

static bool leadToSamePage(const VRNWebViewPageInfoMonitor::Text& one, const VRNWebViewPageInfoMonitor::Text& other) {
    const auto withoutFragment = [](const std::string& url) { return url.substr(0, url.find('#')); };
    return one.has_value() == other.has_value() && (!one || withoutFragment(*one) == withoutFragment(*other));
}

void VRNWebViewPageInfoMonitor::monitorPageInfoChangesWithInterval(Duration interval, Duration duration) {
    finishTime_ = Date::now() + seconds(duration);
    // The end has already been moved above, so a running timer with the same interval goes on
    // undisturbed. Another interval needs a new timer.
    if (isMonitoring() && interval == interval_) return;
    stopMonitoring();
    interval_ = interval;
    timer_ = RunLoop::current().after(
        interval, [alive = strong(this)] { alive->tick(); }, interval);
}

void VRNWebViewPageInfoMonitor::stopMonitoring() {
    // `timer_` is emptied before the timer is invalidated, so a second stop finds nothing to do.
    if (const auto timer = std::exchange(timer_, nullptr)) timer->invalidate();
}

void VRNWebViewPageInfoMonitor::tick() {
    updatePageInfo();
    // Checked after the update, so the tick that ends the monitoring still looks at the page once.
    if (finishTime_ < Date::now()) stopMonitoring();
}

void VRNWebViewPageInfoMonitor::updatePageInfo() {
    // A delegate may let go of the monitor during a call; this keeps it alive to the end of the
    // method.
    const auto alive = strong(this);
    if (const auto page = askPage()) {
        const Changes changes = observe(*page);
        const std::string url = currentDisplayURLString.value_or("");
        // The delegate is locked anew for each call, since an earlier call may have replaced or
        // released it.
        if (const auto told = delegate.lock(); told && changes.requestURL)
            told->didStartLoadingPageWithURLString(*webView_, currentRequestURLString.value_or(""));
        if (const auto told = delegate.lock(); told && changes.title) told->didUpdateTitle(*webView_, currentTitle, url);
        if (const auto told = delegate.lock(); told && changes.themeColor) told->didUpdateThemeColor(*webView_, currentThemeColor, url);
    }
    if (webView_->canGoForward() == currentCanGoForwardState) return;
    // The two states differ here, so flipping the stored one makes them equal.
    currentCanGoForwardState = !currentCanGoForwardState;
    if (const auto told = delegate.lock()) told->didUpdateCanGoForward(*webView_, currentCanGoForwardState);
}

std::optional<VRNWebViewPageInfoMonitor::PageInfo> VRNWebViewPageInfoMonitor::askPage() {
    const auto answer = valueFromJson(webView_->stringByEvaluatingJavaScriptFromString(pageInfoScript).value_or(""));
    if (!answer || !answer->getIf<Dictionary>()) return std::nullopt;
    // The requested address comes from the view, the displayed one from the page's script; they
    // can differ.
    const auto request = webView_->request();
    return PageInfo{textOrNone((*answer)["url"]), request ? Text(request->URL.absoluteString()) : Text(), textOrNone((*answer)["title"]),
                    textOrNone((*answer)["theme-color"])};
}

VRNWebViewPageInfoMonitor::Changes VRNWebViewPageInfoMonitor::observe(const PageInfo& page) {
    Changes changes;
    if (!leadToSamePage(page.displayURL, currentDisplayURLString)) {
        currentDisplayURLString = page.displayURL;
        currentTitle = currentThemeColor = std::nullopt;
        // On another page both are told even if their text is the same, because they now belong to
        // a new address.
        changes.title = changes.themeColor = true;
    }
    // A missing or empty request address leaves the last known one in place.
    if (page.requestURL && !page.requestURL->empty() && !leadToSamePage(page.requestURL, currentRequestURLString)) {
        currentRequestURLString = page.requestURL;
        changes.requestURL = true;
    }
    if (!currentTitle || currentTitle != page.title) changes.title = true;
    // Uses `|=` to keep the flag set above: from one page without a colour to another, the
    // comparison alone would find no change.
    changes.themeColor |= currentThemeColor != page.themeColor;
    currentTitle = page.title;
    currentThemeColor = page.themeColor;
    return changes;
}

}  // namespace dulm
