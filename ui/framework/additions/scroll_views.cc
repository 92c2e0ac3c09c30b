/*
 * Changes a scroll view's content size without moving it, and keeps the list that decides which
 * scroll view answers the tap on the status bar. The list is shared by the whole process and its
 * last claim is the one in force. Allowing, replacing and suspending edit the list and set the
 * views' flags in the same step, so the flag of a managed view shouldn't be set elsewhere.
 */
#include "ui/framework/additions/scroll_views.h"

namespace dulm {

void setContentSizeAndPreserveOffset(UIScrollView& scrollView, CGSize size) {
    const CGPoint offset = scrollView.contentOffset();
    const auto delegate = scrollView.delegate();
    // The delegate is away while size and offset change. The offset was read before, because a new
    // size may move it.
    scrollView.setDelegate({});
    scrollView.setContentSize(size);
    scrollView.setContentOffset(offset);
    scrollView.setDelegate(delegate);
}

CGPoint centerPointUsingContentOffsets(const UIScrollView& scrollView) {
    return {scrollView.center().x + scrollView.contentOffset().x, scrollView.center().y + scrollView.contentOffset().y};
}

namespace {
struct ScrollsToTopClaim {
    std::weak_ptr<UIScrollView> scrollView;
    bool suspended = false;
};

struct ScrollsToTopClaims : NSObject {
    std::vector<ScrollsToTopClaim> claims;  // the latest last
};
}  // namespace

static std::vector<ScrollsToTopClaim>& scrollsToTopClaims() {
    auto& claims = shared<ScrollsToTopClaims>().claims;
    // Claims of destroyed views go first, so the callers may use what lock() returns without a
    // null check.
    std::erase_if(claims, [](auto& claim) { return claim.scrollView.expired(); });
    return claims;
}

void startManagingScrollsToTop(UIScrollView& scrollView) { scrollView.scrollsToTop = false; }

void allowScrollsToTop(UIScrollView& scrollView, bool allow) {
    auto& claims = scrollsToTopClaims();
    // Its own claim goes before back() is read, so back() is another view's, and allowing a view
    // again moves it to the end.
    std::erase_if(claims, [&](auto& claim) { return claim.scrollView.lock().get() == &scrollView; });
    // Allowing silences the claim that was last until now; giving up wakes the one that is last
    // again, unless it is suspended.
    if (!claims.empty()) claims.back().scrollView.lock()->scrollsToTop = !allow && !claims.back().suspended;
    scrollView.scrollsToTop = allow;
    if (allow) claims.push_back({weak(&scrollView)});
}

void replaceManagedScrollsToTopWithScrollView(UIScrollView& scrollView, UIScrollView& other) {
    for (auto& claim : scrollsToTopClaims()) {
        if (claim.scrollView.lock().get() != &scrollView) continue;
        // The claim keeps its position in the list and its suspension; only the view changes.
        claim.scrollView = weak(&other);
        other.scrollsToTop = std::exchange(scrollView.scrollsToTop, false);
    }
}

static void setScrollsToTopSuspended(bool suspended) {
    auto& claims = scrollsToTopClaims();
    // Suspension sticks to one claim. Suspend A, allow B, stop B: A is last again but stays silent
    // until the resume, which finds its mark and turns it on.
    if (claims.empty() || (!suspended && !claims.back().suspended)) return;
    claims.back().suspended = suspended;
    claims.back().scrollView.lock()->scrollsToTop = !suspended;
}

void suspendScrollsToTop() { setScrollsToTopSuspended(true); }
void resumeScrollsToTop() { setScrollsToTopSuspended(false); }

}  // namespace dulm
