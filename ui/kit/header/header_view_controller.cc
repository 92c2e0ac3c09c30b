/*
 * Wraps a screen in a container that shows a header configured by that screen. Setting the content
 * is the centre of it: the old content is let go, the new one becomes a child, and a forwarder
 * carries its configuration to the setters here or straight to the header view. Frame changes of
 * the header come back through the layout delegate, to move the floating button and to tell the
 * content. Questions from the system, such as those about rotation and the status bar, are
 * answered from the content, the header or both.
 */
#include "ui/kit/header/header_view_controller.h"

#include "foundation/logging/log.h"
#include "platform/ui/restoration.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/view_additions.h"

namespace dulm {

// Encoding and decoding must use the same keys, or saved state isn't found again.
constexpr const char* restoredContentKey = "contentViewController";
constexpr const char* restoredShowsBackButtonKey = "showsBackButton";

std::shared_ptr<FUEHeaderViewController> fue_headerViewController(const UIViewController& content) {
    // Looks at the direct parent only: a screen nested deeper inside the content gets null here,
    // and so from `fue_flexibleHeader` too.
    return std::dynamic_pointer_cast<FUEHeaderViewController>(content.parentViewController());
}

std::shared_ptr<NRVFlexibleHeaderView> fue_flexibleHeader(const UIViewController& content) {
    const auto container = fue_headerViewController(content);
    return container ? container->headerView() : nullptr;
}

void FUEHeaderViewController::didMake() {
    UIViewController::didMake();
    // Comes first, because it makes the `headerViewController` that the following lines work with.
    FUEFlexibleHeaderViewController::addToParent(*this);
    headerNavigationView_ = FUEHeaderNavigationView::navigationViewWithFlexibleHeaderView(*headerView());
    headerViewController->layoutDelegate = weak(this);
    // `content_` may hold a screen that isn't a child yet. It is taken out first, or the setter
    // would see no change and return.
    setContentViewController(std::exchange(content_, nullptr));
}

// The content

void FUEHeaderViewController::setContentViewController(std::shared_ptr<UIViewController> content) {
    if (content == content_) return;
    // Must run while `content_` still points to the old screen, whose navigation item and
    // configuration it reads.
    if (content_) letGoOfContent();
    content_ = content;
    if (content) {
        FUEHeaderConfiguration& configuration = fue_headerConfig(*content);
        // Set before the steps that depend on it: `layoutContent` and `mayFollowContent` both read
        // this flag.
        headerViewInFrontOfContent_ = configuration.headerViewInFrontOfContent;
        // Kept so that `letGoOfContent` and `setShowsBackButton` can put the content's own item
        // back.
        originalBackItem_ = content->navigationItem()->backBarButtonItem;
        addChildViewController(content);
        if (isViewLoaded()) fue_showContentUnderHeader(*content, *this);

        navigationBar()->observeNavigationItem(content->navigationItem());
        // One forwarder serves one content; `letGoOfContent` drops it, and a fresh one starts
        // here.
        forwarder_ = make<FUEKVOForwarder>(this);
        // The container's part goes first, since it includes `headerViewInFrontOfContent`, on
        // which the behavior and the tracked scroll view in the header's part depend.
        forwardToContainer(configuration);
        forwardToHeader(configuration);
    }
    // Runs for null content as well, so that the old content's view leaves the accessibility
    // elements.
    updateAccessibility();
}

void FUEHeaderViewController::letGoOfContent() {
    content_->navigationItem()->backBarButtonItem = std::exchange(originalBackItem_, nullptr);
    // Taken out here because the forwarding in `forwardToHeader` skips null: the next content, if
    // it names no view, would otherwise inherit this one. A view that came from elsewhere stays.
    if (fue_headerConfig(*content_).contentView.get() == headerView()->contentView()) headerView()->setContentView(nullptr);
    // A header that was scrolled away would stay hidden over the next content. One shared by many
    // scroll views keeps its position.
    if (!headerView()->sharedWithManyScrollViews) headerView()->shiftHeaderOnScreenAnimated(false);
    fue_removeContent(*content_);
    navigationBar()->unobserveNavigationItem();
    forwarder_ = nullptr;
}

void FUEHeaderViewController::forwardToContainer(FUEHeaderConfiguration& configuration) {
    using Of = FUEHeaderConfiguration;
    using Me = FUEHeaderViewController;
    // The callbacks hold a plain `this`, so the forwarder must not outlive this controller; it is
    // a member for that reason too.
    const auto forward = [&](auto property, auto setter) { forwarder_->forward(configuration, property, std::bind_front(setter, this)); };
    forward(&Of::headerViewInFrontOfContent, &Me::setHeaderViewInFrontOfContent);
    forward(&Of::tintColor, &Me::setTintColor);
    forward(&Of::statusBarStyle, &Me::setStatusBarStyle);
    forward(&Of::bottomBar, &Me::setBottomBar);
    forward(&Of::floatingActionButton, &Me::setFloatingActionButton);
    forward(&Of::floatingActionButtonMargin, &Me::setFloatingActionButtonMargin);
    forward(&Of::contentViews, &Me::setContentViews);
    forward(&Of::showsOnlyContentViews, &Me::setShowsOnlyContentViews);
    forward(&Of::touchForwardingViews, &Me::setTouchForwardingViews);
}

void FUEHeaderViewController::forwardToHeader(FUEHeaderConfiguration& configuration) {
    using Of = FUEHeaderConfiguration;
    using Header = NRVFlexibleHeaderView;
    // Captured as a raw pointer by the callbacks below, so the header view has to live as long as
    // the forwarder.
    Header* header = headerView().get();
    const auto forward = [&](auto property, auto set) { forwarder_->forward(configuration, property, set); };
    forward(&Of::minimumHeight, std::bind_front(&Header::setMinimumHeight, header));
    forward(&Of::maximumHeight, std::bind_front(&Header::setMaximumHeight, header));
    forward(&Of::canOverExtend, std::bind_front(&Header::setCanOverExtend, header));
    forward(&Of::visibleShadowOpacity, std::bind_front(&Header::setVisibleShadowOpacity, header));
    forward(&Of::trackingScrollViewIsBeingScrubbed, std::bind_front(&Header::setTrackingScrollViewIsBeingScrubbed, header));
    forward(&Of::inFrontOfInfiniteContent, std::bind_front(&Header::setInFrontOfInfiniteContent, header));
    forward(&Of::sharedWithManyScrollViews, [header](bool shared) { header->sharedWithManyScrollViews = shared; });
    forward(&Of::contentView, [header](const std::shared_ptr<UIView>& view) {
        // Null is the default and means the header's own view, so it must not overwrite that one.
        if (view) header->setContentView(view);
    });
    forward(&Of::backgroundColor, [this, header](const std::optional<UIColor>& color) {
        header->setBackgroundColor(color);
        // With no explicit style, the status bar's style is worked out from this colour and has to
        // be asked for again.
        setNeedsStatusBarAppearanceUpdate();
    });
    forward(&Of::behavior, [this, header](NRVFlexibleHeaderShiftBehavior behavior) {
        // The test for no shifting comes first, so that the default value logs no warning. A
        // shifting behavior without the header in front of the content logs one and falls back to
        // none.
        const bool shifts = behavior != NRVFlexibleHeaderShiftNone && mayFollowContent("behavior");
        header->setShiftBehavior(shifts ? behavior : NRVFlexibleHeaderShiftNone);
    });
    forward(&Of::trackingScrollView, [this, header](const std::weak_ptr<UIScrollView>& scrollView) {
        // An unset scroll view is sorted out first, again to avoid a needless warning. One that is
        // set but may not be followed becomes null, which also ends any tracking so far.
        const auto followed = !scrollView.expired() && mayFollowContent("trackingScrollView") ? scrollView.lock() : nullptr;
        if (!followed && header->trackingScrollView()) header->shiftHeaderOnScreenAnimated(false);  // nothing would bring it back later
        header->setTrackingScrollView(followed);
    });
}

// Logs as a side effect, so callers ask only once they have a value that matters. `content_` must
// be set, as it is while a configuration is being forwarded.
bool FUEHeaderViewController::mayFollowContent(const char* key) const {
    if (!headerViewInFrontOfContent_)
        logError("Warning: %@ sets %@ of its header, which is ignored without headerViewInFrontOfContent.", content_->isa().name(), key);
    return headerViewInFrontOfContent_;
}

// Settings

void FUEHeaderViewController::setTintColor(std::optional<UIColor> color) {
    // `std::exchange` stores the new colour and returns the old one, so an unchanged value ends
    // here.
    if (std::exchange(tintColor_, color) == color) return;
    headerView()->setTintColor(color);
    navigationBar()->setTintColor(color);
    navigationBar()->setBarButtonTitleColor(color);
}

void FUEHeaderViewController::setStatusBarStyle(std::optional<UIStatusBarStyle> style) {
    if (std::exchange(statusBarStyle_, style) != style) setNeedsStatusBarAppearanceUpdate();
}

void FUEHeaderViewController::setContentViews(Views views) {
    if (views == contentViews_) return;
    for (auto& old : std::exchange(contentViews_, std::move(views))) old->removeFromSuperview();
    for (auto& view : contentViews_) {
        fue_fillWithSubview(*headerView(), view);
        // Each view goes directly below the bars and so above the one inserted before it. For a
        // list of a and b, the order from back to front is a, b, bars.
        headerView()->insertSubviewBelow(view, headerNavigationView_.get());
    }
}

void FUEHeaderViewController::setTouchForwardingViews(Views views) {
    // The old views are released before the new ones are registered. In the other order, a view in
    // both lists would end up without forwarding.
    for (auto& old : std::exchange(touchForwardingViews_, std::move(views))) headerView()->stopForwardingTouchEventsForView(old);
    for (auto& view : touchForwardingViews_) headerView()->forwardTouchEventsForView(view);
}

void FUEHeaderViewController::setFloatingActionButton(std::shared_ptr<UIView> button) {
    if (button == floatingActionButton_) return;
    if (const auto old = std::exchange(floatingActionButton_, std::move(button))) old->removeFromSuperview();
    // Before the view is loaded this is left to `viewDidLoad`.
    if (isViewLoaded()) showFloatingActionButton();
}

void FUEHeaderViewController::setFloatingActionButtonMargin(double margin) {
    floatingActionButtonMargin_ = margin;
    layoutFloatingActionButton();
}

// The way back

void FUEHeaderViewController::setShowsBackButton(bool shows) {
    // The flag is stored in any case, but the content's own item is put back only on the change
    // from true to false.
    if (std::exchange(showsBackButton_, shows) && !shows && content_) content_->navigationItem()->backBarButtonItem = originalBackItem_;
}

void FUEHeaderViewController::didTapBackButton(UIBarButtonItem& item) {
    // A living delegate takes over the whole decision; the screen is popped or dismissed here only
    // without one.
    if (const auto told = delegate.lock())
        told->headerViewControllerDidTapBackButton(*this, item);
    else
        fue_popOrDismiss(*this);
}

// The view

void FUEHeaderViewController::viewDidLoad() {
    view()->setBackgroundColor(UIColor::whiteColor());
    // Gives the header a width and a starting height before it is added, as
    // `addFlexibleHeaderViewToParentViewControllerView` keeps the height it finds.
    headerView()->setFrame({0, 0, view()->bounds().width, headerView()->maximumHeight()});
    if (content_) fue_showContentUnderHeader(*content_, *this);
    headerViewController->addFlexibleHeaderViewToParentViewControllerView();
    // Comes after the header is in place, because the content's top is taken from the header's
    // lower edge.
    layoutContent();
    showFloatingActionButton();
}

void FUEHeaderViewController::viewDidLayoutSubviews() {
    layoutContent();
    layoutFloatingActionButton();
}

void FUEHeaderViewController::layoutContent() {
    // Content behind the header keeps the full bounds from `fue_showContentUnderHeader`. Otherwise
    // it starts at the lower edge: with a header down to 76 in a view 600 high, it gets y 76 and
    // height 524.
    if (content_ && !headerViewInFrontOfContent_)
        content_->view()->setFrame(view()->bounds().insetBy({headerView()->frame().maxY(), 0, 0, 0}));
}

void FUEHeaderViewController::showFloatingActionButton() {
    if (floatingActionButton_) {
        floatingActionButton_->sizeToFit();
        view()->addSubview(floatingActionButton_);
        layoutFloatingActionButton();
    }
    // Outside the condition, so that a removed button also disappears from the accessibility
    // elements.
    updateAccessibility();
}

/// A transition may borrow the header and lay it over this view. The button goes along inside it, or half of it would be covered.
void FUEHeaderViewController::layoutFloatingActionButton() {
    // The header's frame can change before the button is shown. Asking `isViewLoaded` first keeps
    // `view()` from loading the view too early.
    if (!isViewLoaded() || !floatingActionButton_ || !floatingActionButton_->superview()) return;
    const bool isBorrowed = headerView()->superview() != view();
    const std::shared_ptr<UIView> carrier = isBorrowed ? headerView() : view();
    // Works in both directions: once the header is back in this view, the button returns to it as
    // well.
    if (floatingActionButton_->superview() != carrier) carrier->addSubview(floatingActionButton_);
    // The centre is set in the carrier's coordinates: the header's bounds when the button is
    // inside it, its frame when they are siblings.
    const CGRect header = isBorrowed ? headerView()->bounds() : headerView()->frame();
    const double fromEdge = floatingActionButton_->bounds().width / 2 + floatingActionButtonMargin_;
    const bool isMirrored = FUEIsRunningiOS9OrLater() && FUEIsRTLLayout();  // as the title is
    // With a button 56 wide and a margin of 16, `fromEdge` is 44. In a header from 0 to 375 the
    // centre lies at x 331, or at 44 when mirrored, and on the lower edge, so half of the button
    // hangs below it.
    floatingActionButton_->setCenter({isMirrored ? header.x + fromEdge : header.maxX() - fromEdge, header.maxY()});
}

void FUEHeaderViewController::flexibleHeaderViewControllerFrameDidChange(NRVFlexibleHeaderViewController&, NRVFlexibleHeaderView& header) {
    layoutFloatingActionButton();
    // The content is told only if it implements the observer; the cast gives null for other
    // content and for none.
    if (const auto told = std::dynamic_pointer_cast<FUEFlexibleHeaderLayoutObserver>(content_)) told->flexibleHeaderDidChangeLayout(header);
}

void FUEHeaderViewController::viewWillAppear(bool animated) {
    UIViewController::viewWillAppear(animated);
    // Asked at each appearance, since the place in the stack may have changed. The container is
    // passed, not the content.
    headerNavigationView_->updateBackButton(*this, {this, &FUEHeaderViewController::didTapBackButton});
}

void FUEHeaderViewController::viewDidAppear(bool animated) {
    UIViewController::viewDidAppear(animated);
    // Lets the header's shadow reach beyond this view; `viewWillDisappear` turns the clipping on
    // again.
    view()->setClipsToBounds(false);
    // After the system's own word on the new screen, which would cut this one off.
    mainQueue()->after(
        1ms, weakly(this, [this] { UIAccessibilityPostNotification(UIAccessibilityAnnouncementNotification, navigationBar()->title()); }));
}

void FUEHeaderViewController::viewWillDisappear(bool animated) {
    UIViewController::viewWillDisappear(animated);
    view()->setClipsToBounds(true);  // or the header's shadow would fall on the next screen
}

// What the system asks

UIStatusBarStyle FUEHeaderViewController::preferredStatusBarStyle() const {
    // A style from the configuration wins; without one, the header's background colour decides.
    return statusBarStyle_.value_or(headerViewController->preferredStatusBarStyle());
}

bool FUEHeaderViewController::prefersStatusBarHidden() const {
    // Either of the two can hide the status bar; neither can force it to show.
    return (content_ && content_->prefersStatusBarHidden()) || headerViewController->prefersStatusBarHidden();
}

bool FUEHeaderViewController::shouldAutorotate() const { return !content_ || content_->shouldAutorotate(); }

unsigned FUEHeaderViewController::supportedInterfaceOrientations() const {
    return content_ ? content_->supportedInterfaceOrientations() : UIViewController::supportedInterfaceOrientations();
}

UIInterfaceOrientation FUEHeaderViewController::preferredInterfaceOrientationForPresentation() const {
    return content_ ? content_->preferredInterfaceOrientationForPresentation()
                    : UIViewController::preferredInterfaceOrientationForPresentation();
}

std::optional<UIAccessibility::Elements> FUEHeaderViewController::accessibilityElements() const {
    // This is the reading order for assistive technology: header, floating button, content. It is
    // given explicitly because the order of the subviews differs, with the content at the back.
    Elements elements{headerView()};
    if (floatingActionButton_) elements.push_back(floatingActionButton_);
    if (content_) elements.push_back(content_->view());
    return elements;
}

void FUEHeaderViewController::updateAccessibility() {
    if (isViewLoaded()) view()->setAccessibilityElements(accessibilityElements());
}

void FUEHeaderViewController::encodeRestorableStateWithCoder(NSKeyedArchiver& coder) {
    // Only the identifier is saved here; decoding uses it to look up the restored child.
    if (content_) coder.encodeObject(content_->restorationIdentifier, restoredContentKey);
    coder.encodeObject(showsBackButton_, restoredShowsBackButtonKey);
}

/// Content that hasn't come back leaves what is there in its place.
void FUEHeaderViewController::decodeRestorableStateWithCoder(NSKeyedUnarchiver& coder) {
    if (auto content = UIStateRestoration::current().restoredChild(*this, coder.decodeObject(restoredContentKey).string()))
        setContentViewController(std::move(content));
    // Comes after the content is set, so that hiding the back button acts on the restored
    // content's item.
    setShowsBackButton(coder.decodeObject(restoredShowsBackButtonKey).boolean());
}

}  // namespace dulm
