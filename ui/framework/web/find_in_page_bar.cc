/*
 * Builds and runs the bar that searches a web page: a text field, two arrows, a Done button, a
 * scrim and a message for no results. The return key starts a search in the injector, whose answer
 * sets isSearching and the arrows. Starting and ending the editing bring the scrim and take it
 * away, so whatever moves the keyboard focus also moves the scrim. The bar slides by the top of
 * contentView while its own frame stays. showButtons asks for a new layout, as the field's width
 * depends on the arrows.
 */
#include "ui/framework/web/find_in_page_bar.h"

#include "platform/graphics/stretchable_image.h"
#include "platform/text/strings_table.h"
#include "ui/framework/additions/images.h"
#include "ui/framework/additions/labels.h"
#include "ui/framework/additions/view_frame.h"
#include "ui/framework/base/colors.h"
#include "ui/framework/base/font_provider.h"
#include "ui/framework/base/pictures.h"

namespace dulm {

constexpr double findBarTabletWidth = 384, findBarMargin = 16, findBarGap = 8, findBarButtonWidth = 40, findBarBaseline = 30;
constexpr double findBarSeconds = 0.2, findScrimAlpha = 0.2;
constexpr double noResultsStaysSeconds = 0.8, noResultsFadeSeconds = 0.15;
// What the tablet's shadow picture reaches beyond the panel on each side; layoutShadow and the
// stretching must use the same numbers.
constexpr UIEdgeInsets findShadowCaps{9, 14, 19, 14};

// The field

static JEUSearchField::Images findBarClearImages() {
    const auto close = searchImage("zeq-find-in-page-close.png");
    if (!close) return {};
    return {{kJEUSearchFieldClearButtonKey, imageWithColor(*close, jeu_searchHeaderButtonColor())},
            {kJEUSearchFieldClearButtonPressedKey, imageWithColor(*close, jeu_searchHeaderButtonPressedColor())}};
}

JEUFindInPageSearchField::JEUFindInPageSearchField(const CGRect& frame, Images images) : JEUSearchField(frame, std::move(images)) {
    UIEdgeInsets insets = customClearButton->contentEdgeInsets();
    // The same gap on both sides is counted in rightViewRectForBounds, so the two have to change
    // together.
    insets.left = insets.right = findBarGap;
    customClearButton->setContentEdgeInsets(insets);
}

CGRect JEUFindInPageSearchField::editingRectForBounds(const CGRect& bounds) const {
    const CGRect rect = JEUSearchField::editingRectForBounds(bounds);
    // Moves the left edge to 0 and keeps the right one: x 10 and width 100 become 0 and 110.
    return {0, rect.y, rect.width + rect.x, rect.height};
}

CGRect JEUFindInPageSearchField::rightViewRectForBounds(const CGRect& bounds) const {
    if (!rightView()) return {};
    const auto image = customClearButton->imageForState(UIControlStateNormal);
    const double width = (image ? image->size().width : 0) + 2 * findBarGap;
    return {bounds.maxX() - width, 0, width, bounds.height};
}

// The bar's parts

static std::shared_ptr<BWLButton> findBarArrow(const char* image, const std::string& name) {
    auto button = BWLButton::flatButton();
    button->setContentEdgeInsets({});
    button->inkView()->setInkColor(jeu_headerSpillColor());
    button->inkView()->inkLayer().maxRippleRadius = 20;
    button->inkView()->inkLayer().shouldFillBackgroundOnSpread = false;
    button->inkView()->setClipsRippleToBounds(false);
    button->setTintColor(jeu_blackColorWithAlpha(0.54));
    // As a template the picture takes the tint colour set above.
    if (const auto arrow = searchImage(image))
        button->setImage(arrow->imageWithRenderingMode(UIImageRenderingModeAlwaysTemplate), UIControlStateNormal);
    button->setAccessibilityLabel(name);
    // Stays hidden until showButtons finds at least two matches.
    button->setHidden(true);
    return button;
}

static std::shared_ptr<UIImage> findBarShadow() {
    if (!DeviceIsTablet()) return searchImage("find-in-page-shadow.png");
    const auto image = searchImage("find-in-page-shadow-tablet.png");
    return image ? image->resizableImageWithCapInsets(findShadowCaps, UIImageResizingModeStretch) : nullptr;
}

JEUFindInPageView::JEUFindInPageView(const std::shared_ptr<JEUWebViewProtocol>& webView, std::shared_ptr<UIView> scrim,
                                     std::shared_ptr<UIView> messageView)
    : UIView(CGRect(0, 0, DeviceIsTablet() ? findBarTabletWidth : UIScreen::mainScreen().bounds().width, height)),
      injector(make<JEUWebViewFindInPageInjector>(webView)),
      scrim(std::move(scrim)),
      messageView(std::move(messageView)),
      searchBar(make<JEUFindInPageSearchField>(CGRect(0, 0, 0, height), findBarClearImages())),
      prevButton(findBarArrow("zeq-arrow-up.png", localizedStringForKey("FIND_IN_PAGE_PREVIOUS", "Previous match"))),
      nextButton(findBarArrow("zeq-arrow-down.png", localizedStringForKey("FIND_IN_PAGE_NEXT", "Next match"))),
      doneButton(BWLButton::flatButton()),
      shadow(make<UIImageView>(findBarShadow())) {
    if (!DeviceIsTablet()) autoresizingMask = UIViewAutoresizingFlexibleWidth;
    setHidden(true);
    contentView->setFrame(bounds());
    contentView->autoresizingMask = UIViewAutoresizingFlexibleSize;
    contentView->setBackgroundColor(UIColor::whiteColor());
    if (DeviceIsTablet()) contentView->layer()->setCornerRadius(2);
    UIView::addSubview(shadow);
    UIView::addSubview(contentView);
    for (const std::shared_ptr<UIView>& part : std::vector<std::shared_ptr<UIView>>{searchBar, prevButton, nextButton, doneButton})
        contentView->addSubview(part);
    setUpMessageView();
    setUpDoneButton();
    setUpSearchBar();
}

void JEUFindInPageView::didMake() {
    UIView::didMake();
    setUpScrim();
    searchBar->setSearchFieldDelegate(weak(this));
    searchBar->updateClearButton();
    prevButton->addTarget({this, [this] { injector->prevResultForCurrentQuery(); }}, UIControlEventTouchUpInside);
    nextButton->addTarget({this, [this] { injector->nextResultForCurrentQuery(); }}, UIControlEventTouchUpInside);
    doneButton->addTarget({this, &JEUFindInPageView::actionDone}, UIControlEventTouchUpInside);
}

void JEUFindInPageView::setUpScrim() {
    scrim->setBackgroundColor(UIColor::blackColor());
    scrim->setHidden(true);
    scrim->setAlpha(0);
    const auto tap = make<UITapGestureRecognizer>();
    // Ending the editing is enough: textFieldDidEndEditing then fades the scrim out and hides it.
    tap->addTarget({this, [this] { searchBar->resignFirstResponder(); }});
    scrim->addGestureRecognizer(tap);
}

void JEUFindInPageView::setUpMessageView() {
    messageView->setHidden(true);
    messageView->setAlpha(0);
    messageView->setBackgroundColor(UIColor::colorWithWhite(0.2));
    messageView->layer()->setCornerRadius(2);
    noResults_->setFrame(messageView->bounds());
    noResults_->autoresizingMask = UIViewAutoresizingFlexibleSize;
    noResults_->setFont(JEUFontProvider::searchFontOfSize(14));
    noResults_->setTextColor(UIColor::whiteColor());
    noResults_->setTextAlignment(NSTextAlignmentCenter);
    noResults_->setText(localizedStringForKey("FIND_IN_PAGE_NO_RESULTS", "No results found"));
    messageView->addSubview(noResults_);
}

void JEUFindInPageView::setUpDoneButton() {
    doneButton->setCustomTitleColor(jeu_blackColorWithAlpha(0.54));
    doneButton->setUnderlyingColor(UIColor::whiteColor());
    doneButton->titleLabel()->setFont(JEUFontProvider::semiBoldSearchFontOfSize(14));
    doneButton->setTitle(localizedStringForKey("DONE", "Done"), UIControlStateNormal);
}

void JEUFindInPageView::setUpSearchBar() {
    searchBar->setBackgroundColor(UIColor::clearColor());
    searchBar->setFont(JEUFontProvider::searchFontOfSize(16));
    searchBar->setPlaceholder(localizedStringForKey("FIND_IN_PAGE_FIND_TEXT", "Find text on this page"));
}

// Showing and closing

void JEUFindInPageView::setHidden(bool hidden) {
    UIView::setHidden(hidden);
    if (const auto screen = superview()) screen->setNeedsLayout();  // which may make room
}

double JEUFindInPageView::topOutOfSight() const {
    // How far up the panel must go to vanish with its shadow: on a phone a panel of 56 and a
    // shadow of 8 give -64; on the tablet the bar's distance from the top counts too.
    return DeviceIsTablet() ? -(frameTop(*this) + frameBottom(*shadow)) : -(frameHeight(*contentView) + frameHeight(*shadow));
}

void JEUFindInPageView::show(bool show, bool animated, Finished completion) {
    show ? showAnimated(animated, std::move(completion)) : closeAnimated(animated, false, std::move(completion));
}

void JEUFindInPageView::showAnimated(bool animated, Finished completion) {
    setHidden(false);
    scrim->setHidden(false);
    // Gives the shadow its frame, which topOutOfSight reads below.
    layoutIfNeeded();
    searchBar->becomeFirstResponder();
    const UIView::Completion isThere = weakly(this, [this, completion](bool) {
        searchBar->updateClearButton();
        if (completion) completion();
    });
    if (!animated) {
        scrim->setAlpha(findScrimAlpha);
        return isThere(true);
    }
    // Set outside the animation, so the slide starts from there.
    setFrameTop(*contentView, topOutOfSight());
    const auto slideIn = [this] {
        setFrameTop(*contentView, 0);
        scrim->setAlpha(findScrimAlpha);
    };
    UIView::animateWithDuration(findBarSeconds, slideIn, isThere);
}

void JEUFindInPageView::closeAnimated(bool animated, bool resetQuery, Finished completion) {
    searchBar->resignFirstResponder();
    const UIView::Completion isGone = weakly(this, [this, resetQuery, completion](bool) {
        setHidden(true);
        scrim->setHidden(true);
        // Back in place while hidden, because showing without animation does not set the top.
        setFrameTop(*contentView, 0);
        // Otherwise the text stays in the field for the next time the bar is shown.
        if (resetQuery) {
            searchBar->setText("");
            injector->clearCurrentQuery();
            isSearching = false;
        }
        if (completion) completion();
    });
    if (!animated) return isGone(true);
    const auto slideOut = [this] {
        setFrameTop(*contentView, topOutOfSight());
        scrim->setAlpha(0);
    };
    UIView::animateWithDuration(findBarSeconds, slideOut, isGone);
}

void JEUFindInPageView::resetAnimated(bool animated) {
    closeAnimated(animated, true);
    // Put off to a later turn of the main queue; closing without animation has cleared the query
    // by then.
    mainQueue()->async(weakly(this, [this] { injector->reset(); }));
}

void JEUFindInPageView::fadeScrim(double alpha, UIView::Completion completion) {
    UIView::animateWithDuration(
        findBarSeconds, [this, alpha] { scrim->setAlpha(alpha); }, std::move(completion));
}

// Searching

void JEUFindInPageView::actionSearch() {
    if (!searchBar->hasText()) return showButtons();
    const auto found = [this](const JEUWebViewFindInPageInjector::FindResult& result) {
        // Set before the focus is given up, since textFieldDidEndEditing calls showButtons, which
        // reads it.
        isSearching = result.found;
        // A hit takes the keyboard away and uncovers the page; after a miss it stays for another
        // try.
        if (isSearching) searchBar->resignFirstResponder();
        showButtons();
        if (!result.found) showNoResultsUI();
    };
    injector->findQuery(searchBar->text(), weakly(this, found));
}

void JEUFindInPageView::actionDone() {
    // Only the marks on the page go; the field keeps its text.
    injector->removeHighlighting();
    isSearching = false;
    closeAnimated(true, false);
}

void JEUFindInPageView::showButtons() {
    const bool hasSeveral = isSearching && injector->numQueryMatches() >= 2;
    prevButton->setHidden(!hasSeveral);
    nextButton->setHidden(!hasSeveral);
    searchBar->updateClearButton();
    setNeedsLayout();
}

void JEUFindInPageView::showNoResultsUI() {
    // While the message is in sight, a further miss does not restart it. It fades in for 0.2
    // seconds, stays for 0.8 and fades out in 0.15, so it is hidden after 1.15.
    if (!messageView->isHidden()) return;
    messageView->setAlpha(0);
    messageView->setHidden(false);
    const auto fadeOut = weakly(this, [this](bool) {
        UIView::animateWithDuration(
            noResultsFadeSeconds, noResultsStaysSeconds, 0, [this] { messageView->setAlpha(0); },
            weakly(this, [this](bool) { messageView->setHidden(true); }));
    });
    UIView::animateWithDuration(
        findBarSeconds, [this] { messageView->setAlpha(1); }, fadeOut);
}

bool JEUFindInPageView::textFieldShouldReturn(UITextField&) {
    actionSearch();
    return true;
}

void JEUFindInPageView::textFieldDidBeginEditing(UITextField&) {
    showButtons();
    scrim->setHidden(false);
    fadeScrim(findScrimAlpha);
}

void JEUFindInPageView::textFieldDidEndEditing(UITextField&) {
    showButtons();
    // Editing may have begun again during the 0.2 seconds, and then the scrim has to stay, so the
    // field is asked at the end.
    fadeScrim(0, weakly(this, [this](bool) { scrim->setHidden(!searchBar->isEditing()); }));
}

void JEUFindInPageView::searchFieldDidClear(JEUSearchField&) {
    // Clearing while the field is not being edited opens the keyboard, and with it the scrim, for
    // a new query.
    if (!searchBar->isFirstResponder()) searchBar->becomeFirstResponder();
    searchBar->setText("");
    searchBar->updateClearButton();
}

// Layout

void JEUFindInPageView::layoutDoneButton(double barWidth) {
    const UILabel& title = *doneButton->titleLabel();
    const CGSize fitting = title.sizeThatFits({});
    const CGSize size{std::ceil(fitting.width), std::ceil(fitting.height)};
    UIEdgeInsets insets = doneButton->contentEdgeInsets();
    insets.left = insets.right = findBarGap;
    doneButton->setContentEdgeInsets(insets);
    // Puts the title's baseline at 30: with the baseline 13 below the title's top, the title
    // starts at 17 and the button higher by its top inset.
    const double top = std::ceil(findBarBaseline - baselinePositionWithHeight(title, size.height));
    // The title, not the button, ends 16 before the edge: in a bar of 384 a title of 40 spans 328
    // to 368 and the button 320 to 376.
    doneButton->setFrame({barWidth - findBarMargin - size.width - findBarGap, top - insets.top, size.width + 2 * findBarGap,
                          size.height + insets.top + insets.bottom});
}

void JEUFindInPageView::layoutShadow() {
    // The bounds, not the frame, so the result does not depend on how far the panel has slid. On
    // the tablet a panel 384 wide gets a shadow of 14 + 384 + 14 = 412 from x -14; on a phone it
    // is a strip along the lower edge.
    const CGRect panel = contentView->bounds();
    const auto& image = shadow->image();
    if (DeviceIsTablet())
        shadow->setFrame({panel.x - findShadowCaps.left, panel.y - findShadowCaps.top,
                          panel.width + findShadowCaps.left + findShadowCaps.right,
                          panel.height + findShadowCaps.top + findShadowCaps.bottom});
    else
        shadow->setFrame({0, panel.maxY(), bounds().width, image ? image->size().height : 0});
}

void JEUFindInPageView::layoutSubviews() {
    UIView::layoutSubviews();
    layoutDoneButton(frameWidth(*this));
    // The given right is the edge of the picture, around whose middle the button is centred: a
    // picture of 24 ending at 300 spans 276 to 300, the button 268 to 308, and 276 is returned.
    const auto place = [](UIButton& arrow, double right) {  // answers where its picture begins
        const auto image = arrow.imageForState(UIControlStateNormal);
        const double width = image ? image->size().width : 0;
        arrow.setFrame({right - (width + findBarButtonWidth) / 2, 0, findBarButtonWidth, height});
        return right - width;
    };
    const double arrowsRight = frameLeft(*doneButton) - findBarGap;
    // From right to left: the next arrow first, then the previous one 16 before its picture.
    // Hidden arrows are placed as well, but the field then takes their room.
    const double arrowsLeft = place(*prevButton, place(*nextButton, arrowsRight) - findBarMargin);
    const double right = prevButton->isHidden() ? arrowsRight : arrowsLeft - findBarMargin;
    // The field ends at 16 + right - 8, which is 8 beyond right, so that the picture of the clear
    // button, which has a gap of 8 after it, ends at right.
    searchBar->setFrame({findBarMargin, 0, right - findBarGap, height});
    // Brings the text onto the baseline of the Done title, though their fonts differ in size.
    setFrameTop(*searchBar, std::ceil(findBarBaseline - baselinePosition(*searchBar)));
    layoutShadow();
}

}  // namespace dulm
