/*
 * Builds a card that asks for consent over a dimmed background, sizes it to its texts, animates it
 * and passes the answer on. loadView fills parts_ through addTexts and addButtons, and
 * layOutContent then refers to those parts by name, so it must come last. viewDidLayoutSubviews
 * sets the card's frame from the measured scroll content. Child and modal showing share two
 * animation methods, which tell them apart by a null or a real transition context. An answer goes
 * to the current account, if there is one, before the delegate hears of it.
 */
#include "assistant/consent/consent_screen.h"

#include "accounts/account.h"
#include "analytics/gateway/analytics.h"
#include "assistant/consent/consent_details.h"
#include "foundation/config/vey_locale.h"
#include "platform/text/strings_table.h"
#include "platform/text/unicode.h"
#include "ui/framework/base/colors.h"
#include "ui/framework/base/font_provider.h"
#include "ui/framework/base/geometry.h"
#include "ui/framework/base/pictures.h"
#include "ui/framework/buttons/underlined_link.h"
#include "ui/framework/kit_additions/shortcuts.h"
#include "ui/framework/labels/layout_label.h"
#include "ui/framework/layout/constraints.h"

namespace dulm {

using Screen = JEUVeyConsentViewController;

// transitionDuration reports the same animation time that the animations use, so UIKit's idea of
// the transition agrees with the real one.
constexpr double animationDuration = 0.3, dividerHeight = 0.5;

namespace {
/// In points, for a phone and for a tablet.
struct Sizes {
    double cardWidth, roomAroundCard, cornerRadius;
    double topMargin, sideMargin, titleBottomMargin, summaryBottomMargin, bulletOneBottomMargin, bulletTwoBottomMargin;
    double termsBottomMargin, learnMoreBottomMargin, iconsBottomMargin;
    double buttonWidth, buttonHeight, buttonTitleRise;
    double titleFont, summaryFont, summaryLine, bulletFont, bulletLine, buttonFont;
};
// Filled by position in the order of the fields: 296 is cardWidth, 48 roomAroundCard, 2
// cornerRadius, and so on to buttonFont at 15. A field added or moved above must move in both
// tables, or the later numbers slip silently into other fields.
constexpr Sizes phoneSizes{296, 48, 2, 24, 24, 18.5, 10.5, 9, 15, 16.5, 18, 18.5, 128, 68, 3, 21, 14, 18, 13, 17, 15};
constexpr Sizes tabletSizes{380, 72, 4, 35, 36, 26.5, 15, 14.5, 21, 28, 29, 31, 150, 75, 6, 26, 17, 23, 15, 21, 16};
const Sizes& sizes() { return DeviceIsTablet() ? tabletSizes : phoneSizes; }

/// Where something on the leading or the trailing side is, as its user reads.
bool isOnTheLeft(bool leading) { return leading != InterfaceIsRightToLeft(); }
}  // namespace

static std::string veyText(const char* key, const char* text) { return localizedStringForKey(key, text, "Vey"); }

static NSAttributedString attributedStringWithText(const std::string& text, double lineHeight, const UIFont& font,
                                                   const std::optional<UIColor>& color) {
    NSParagraphStyle style;
    // Equal limits give all lines the same pitch: on a phone the summary sets a 14 point font on
    // 18 point lines.
    style.minimumLineHeight = style.maximumLineHeight = lineHeight;
    return NSAttributedString(text, {.font = font, .foregroundColor = color, .paragraphStyle = style});
}

// The view

void Screen::loadView() {
    const auto root = make<UIView>(UIScreen::mainScreen().bounds());
    // Not opaque, because whatever lies behind has to show through the dimming, which is black at
    // 0.4.
    root->opaque = false;
    root->accessibilityViewIsModal = true;
    setView(root);
    dimmingView_->setBackgroundColor(jeu_blackColorWithAlpha(0.4));
    cardView_->setFrame({0, 0, sizes().cardWidth, sizes().cardWidth});  // until its texts are measured
    cardView_->setBackgroundColor(UIColor::whiteColor());
    cardView_->layer()->setCornerRadius(sizes().cornerRadius);
    cardView_->layer()->setBorderWidth(JEUCeilToPixel(0.5));
    cardView_->layer()->setBorderColor(jeu_cardBorderColor());
    contentView_->setClipsToBounds(true);
    contentView_->setAccessibilityIdentifier("kJEUAutomationVeyCardConsent");
    scrollView_->alwaysBounceVertical = true;

    addConstrainedSubviews(*root, {dimmingView_});
    root->addSubview(cardView_);
    addConstrainedSubviews(*cardView_, {contentView_});
    addConstrainedSubviews(*scrollView_, {textsView_});
    addEquations(*root, {"dimming.frame = super.frame"}, {{"dimming", dimmingView_}});
    addEquations(*cardView_, {"content.frame = super.frame"}, {{"content", contentView_}});
    // Edges tied to a scroll view define the size of its content, not of the child, so the texts
    // need a width of their own. With the card's width, 296 on a phone, there is nothing to scroll
    // sideways.
    addEquations(*scrollView_,
                 {"scroll.leading = texts.leading", "scroll.trailing = texts.trailing", "scroll.top = texts.top",
                  "scroll.bottom = texts.bottom", "texts.width = width"},
                 {{"scroll", scrollView_}, {"texts", textsView_}}, {{"width", sizes().cardWidth}});
    addTexts();
    addButtons();
    layOutContent();
}

static std::shared_ptr<UIView> styledText(const std::string& text, double alpha, double fontSize, double lineHeight) {
    const auto label = JEUResizeableMultilineLabel::multilineLabelWithWidth(sizes().cardWidth - 2 * sizes().sideMargin, 5);
    // A label must know its width to wrap and to report its height, from which the card's height
    // follows. It is 296 - 2 * 24 = 248 points on a phone.
    label->setPreferredMaxLayoutWidth(sizes().cardWidth - 2 * sizes().sideMargin);
    label->setTextAlignment(NSTextAlignmentNatural);
    label->setShadowColor(UIColor::whiteColor());
    label->setShadowOffset({0, 0.5});
    label->setFont(JEUFontProvider::searchFontOfSize(fontSize));
    label->setAttributedText(attributedStringWithText(text, lineHeight, label->font(), jeu_blackColorWithAlpha(alpha)));
    // Hidden from the screen reader, because the title's accessibility label already reads this
    // text.
    label->setIsAccessibilityElement(false);
    return label;
}

void Screen::addTexts() {
    const std::string texts[] = {
        veyText("CONSENT_SCREEN_TITLE", "Get more from Quemba"),
        veyText("CONSENT_STAGE_FIRST_LINE", "Quemba Vey is always working for you. To best help you, Quemba needs to:"),
        veyText("CONSENT_STAGE_BULLET_ONE", "Use and store your location data for traffic alerts, directions, and more."),
        veyText("CONSENT_STAGE_BULLET_TWO",
                "Use your synced calendars, Zirpo, Vastel, and Quemba data for reminders and other suggestions."),
    };
    const auto title = make<UILabel>();
    title->setText(texts[0]);
    title->setFont(JEUFontProvider::lightSearchFontOfSize(sizes().titleFont));
    title->setTextColor(jeu_blackColorWithAlpha(0.87));
    title->setNumberOfLines(0);
    title->setTextAlignment(NSTextAlignmentNatural);
    title->setPreferredMaxLayoutWidth(sizes().cardWidth - 2 * sizes().sideMargin);
    // One spoken element holds the whole text of the card, as title, summary and the two numbered
    // bullets. A translated format has to keep four places, filled in that order.
    title->setAccessibilityLabel(format(localizedStringForKey("CONSENT_VOICEOVER_DESCRIPTION", "%@: %@ 1. %@ 2. %@", "Accessible"),
                                        texts[0], texts[1], texts[2], texts[3]));
    parts_["title"] = title;
    parts_["summary"] = styledText(texts[1], 0.87, sizes().summaryFont, sizes().summaryLine);
    parts_["bullet_1"] = styledText(texts[2], 0.4, sizes().bulletFont, sizes().bulletLine);
    parts_["bullet_2"] = styledText(texts[3], 0.4, sizes().bulletFont, sizes().bulletLine);
}

static std::shared_ptr<UIButton> linkButton(const std::string& title, bool leading, const UIFont& font, const char* color,
                                            const char* highlightColor, const char* identifier, UIAction action) {
    const auto button = make<UIButton>();
    button->setTitle(title, UIControlStateNormal);
    button->titleLabel()->setFont(font);
    button->titleLabel()->setNumberOfLines(0);
    button->titleLabel()->setLineBreakMode(NSLineBreakByWordWrapping);
    button->titleLabel()->setTextAlignment(isOnTheLeft(leading) ? NSTextAlignmentLeft : NSTextAlignmentRight);
    button->setContentHorizontalAlignment(isOnTheLeft(leading) ? UIControlContentHorizontalAlignmentLeft
                                                               : UIControlContentHorizontalAlignmentRight);
    button->setTitleColor(jeu_hexColor(color), UIControlStateNormal);
    for (const unsigned state : {UIControlStateHighlighted, UIControlStateSelected})
        button->setTitleColor(jeu_hexColor(highlightColor), state);
    button->setAccessibilityIdentifier(identifier);
    button->addTarget(std::move(action), UIControlEventTouchUpInside);
    return button;
}

/// Half of the card's foot.
static std::shared_ptr<UIButton> answerButton(const std::string& title, bool leading, const UIFont& font, const char* color,
                                              const char* identifier, UIAction action) {
    const auto button = linkButton(uppercase(title), leading, font, color, "4285f4", identifier, std::move(action));
    // A negative top inset stretches the title's area above the button and so lifts the centred
    // title. The side inset goes to the edge that the title hugs, which lines it up with the
    // texts, 24 points in on a phone.
    UIEdgeInsets insets{-sizes().buttonTitleRise, 0, 0, 0};
    (isOnTheLeft(leading) ? insets.left : insets.right) = sizes().sideMargin;
    button->setTitleEdgeInsets(insets);
    // While one answer is held down no other view gets touches, so two fingers can't press yes and
    // no together.
    button->exclusiveTouch = true;
    return button;
}

void Screen::addButtons() {
    const UIFont bulletFont = JEUFontProvider::searchFontOfSize(sizes().bulletFont);
    const auto learnMore = make<JEUUnderlinedLink>();
    learnMore->label->setText(veyText("LEARN_MORE", "Learn more"));
    learnMore->label->setFont(bulletFont);
    learnMore->setLinkColor(jeu_blackColorWithAlpha(0.4));
    learnMore->setHighlightedLinkColor(jeu_hexColor("4285f4"));
    learnMore->setAccessibilityIdentifier("kJEUAutomationVeyCardConsentLearnMoreButton");
    learnMore->exclusiveTouch = true;
    learnMore->addTarget({this, &Screen::learnMore}, UIControlEventTouchUpInside);
    parts_["learnMore"] = learnMore;

    const auto icons = make<UIImageView>(searchImage("vey-optin-consent-icons.png"));
    icons->setContentMode(UIViewContentModeCenter);
    parts_["icons"] = icons;

    // The terms are made only where this check on the locale asks for them. Whether parts_ holds
    // "terms" is what layOutContent later chooses its equations by.
    if (bxe_shouldShowLocationTermsDuringVeyOptIn(NSLocale::currentLocale())) {
        const std::string title = veyText("CONSENT_STAGE_LOCATION_TERMS", "By proceeding you agree to the Location Terms of Service.");
        const auto terms = linkButton(title, true, bulletFont, "4285f4", "1e5dc3", "kJEUAutomationVeyCardConsentLocationTermsButton",
                                      {this, &Screen::displayLocationTerms});
        // The attributed title is there for the line height. It is given no colour, because one
        // inside the string would win over the button's colours for the normal and the pressed
        // state.
        terms->setAttributedTitle(attributedStringWithText(title, sizes().bulletLine, bulletFont, std::nullopt), UIControlStateNormal);
        parts_["terms"] = terms;
    }

    const auto divider = make<UIView>();
    divider->setBackgroundColor(jeu_dividerColor());
    parts_["divider"] = divider;
    parts_["cancel"] = answerButton(veyText("CONSENT_SCREEN_CANCEL_BUTTON", "NO THANKS"), true,
                                    JEUFontProvider::semiBoldSearchFontOfSize(sizes().buttonFont), "8f9ca2",
                                    "kJEUAutomationVeyOptInNoMaybeLaterButton", {this, &Screen::cancel});
    parts_["optIn"] = answerButton(veyText("CONSENT_SCREEN_OPT_IN_BUTTON", "YES I’M IN"), false,
                                   JEUFontProvider::boldSearchFontOfSize(sizes().buttonFont), "00b0ff",
                                   "kJEUAutomationVeyOptInYesImInButton", {this, &Screen::optIn});
}

/// On a low screen the texts scroll, and the answers still show.
void Screen::layOutContent() {
    // Collects an unbroken chain from the top of the texts to their bottom. The chain gives
    // textsView_ its height, and through the scroll content the card gets its own, so a new part
    // must be linked into it to be counted. On a phone without the terms the margins alone make 24
    // + 18.5 + 10.5 + 9 + 15 + 18 + 18.5 = 113.5 points.
    std::vector<std::string> equations;
    const auto add = [&](std::initializer_list<const char*> more) { equations.insert(equations.end(), more.begin(), more.end()); };
    for (const std::string part : {"title", "summary", "bullet_1", "bullet_2", "icons"}) {
        equations.push_back(part + ".leading = super.leading + sideMargin");
        equations.push_back(part + ".trailing = super.trailing - sideMargin");
    }
    add({"title.top = super.top + topMargin", "summary.top = title.bottom + titleBottomMargin",
         "bullet_1.top = summary.bottom + summaryBottomMargin", "bullet_2.top = bullet_1.bottom + bulletOneBottomMargin"});
    // Both branches have to set learnMore.top, or the chain breaks. The terms add their own height
    // and one more margin, 16.5 points on a phone.
    if (parts_.contains("terms")) {
        add({"terms.top = bullet_2.bottom + bulletTwoBottomMargin", "terms.leading = super.leading + sideMargin",
             "terms.trailing <= super.trailing - sideMargin", "learnMore.top = terms.bottom + termsBottomMargin"});
    } else {
        add({"learnMore.top = bullet_2.bottom + bulletTwoBottomMargin"});
    }
    // The inequality lets the link stay as narrow as its text and merely stops it at the margin.
    add({"learnMore.leading = super.leading + sideMargin", "learnMore.trailing <= super.trailing - sideMargin",
         "icons.top = learnMore.bottom + learnMoreBottomMargin", "icons.bottom = super.bottom - iconsBottomMargin"});

    std::vector<std::shared_ptr<UIView>> inOrder;
    // Presence is checked first, since operator[] would insert a null view for missing terms.
    for (const char* part : {"title", "summary", "bullet_1", "bullet_2", "learnMore", "icons", "terms"})
        if (parts_.contains(part)) inOrder.push_back(parts_[part]);
    addConstrainedSubviews(*textsView_, inOrder);
    const Sizes& at = sizes();
    addEquations(*textsView_, equations, {parts_.begin(), parts_.end()},
                 {{"topMargin", at.topMargin},
                  {"sideMargin", at.sideMargin},
                  {"titleBottomMargin", at.titleBottomMargin},
                  {"summaryBottomMargin", at.summaryBottomMargin},
                  {"bulletOneBottomMargin", at.bulletOneBottomMargin},
                  {"bulletTwoBottomMargin", at.bulletTwoBottomMargin},
                  {"termsBottomMargin", at.termsBottomMargin},
                  {"learnMoreBottomMargin", at.learnMoreBottomMargin},
                  {"iconsBottomMargin", at.iconsBottomMargin}});

    addConstrainedSubviews(*contentView_, {scrollView_, parts_["divider"], parts_["cancel"], parts_["optIn"]});
    // The foot has fixed heights and is tied to the bottom, so the scroll view gets what is left.
    // In a phone's card 272 points high that is 272 - 68 - 0.5 = 203.5. The two buttons are 128
    // wide each, which leaves 40 of the 296 between them.
    addEquations(
        *contentView_,
        {"scroll.top = super.top", "scroll.leading = super.leading", "scroll.trailing = super.trailing", "divider.top = scroll.bottom",
         "divider.height = dividerHeight", "divider.leading = super.leading", "divider.trailing = super.trailing",
         "cancel.top = divider.bottom", "cancel.leading = super.leading", "cancel.height = buttonHeight", "cancel.width = buttonWidth",
         "cancel.bottom = super.bottom", "optIn.trailing = super.trailing", "optIn.top = cancel.top", "optIn.width = cancel.width",
         "optIn.height = cancel.height"},
        {{"scroll", scrollView_}, {"divider", parts_["divider"]}, {"cancel", parts_["cancel"]}, {"optIn", parts_["optIn"]}},
        {{"dividerHeight", dividerHeight}, {"buttonWidth", at.buttonWidth}, {"buttonHeight", at.buttonHeight}});
}

void Screen::viewDidLayoutSubviews() {
    UIViewController::viewDidLayoutSubviews();
    const CGRect whole = view()->bounds();
    // This sum has to match the foot's equations in layOutContent. If it came out too small, the
    // texts would scroll although there is room.
    const double width = sizes().cardWidth, wanted = scrollView_->contentSize().height + dividerHeight + sizes().buttonHeight;
    // The card takes the height it wants unless the screen is too low. On a phone turned to 480 by
    // 320 the limit is 320 - 48 = 272; a card at that limit sits at x = (480 - 296) / 2 = 92 and y
    // = (320 - 272) / 2 = 24.
    const double height = std::min(wanted, whole.height - sizes().roomAroundCard);
    cardView_->setFrame({JEUFloorToPixel((whole.width - width) / 2), JEUFloorToPixel((whole.height - height) / 2), width, height});
}

unsigned Screen::supportedInterfaceOrientations() const {
    // Whoever shows the screen can narrow the orientations, but can't add one that the base class
    // refuses.
    return UIViewController::supportedInterfaceOrientations() & presentedInterfaceOrientations;
}

// Coming and going

void Screen::showOver(const std::shared_ptr<UIViewController>& host) {
    // UIKit wants a child added before its view, and told of its arrival once the animation is
    // over. addChildViewController sends the matching notice beforehand by itself.
    host->addChildViewController(strong(this));
    view()->autoresizingMask = UIViewAutoresizingFlexibleSize;
    view()->setFrame(host->view()->bounds());
    host->view()->addSubview(view());
    // The screen may have left its host before the animation ends, and then there is no parent to
    // announce.
    animateAppearanceWithCompletion(weakly(this, [this] {
        if (const auto around = parentViewController()) didMoveToParentViewController(around.get());
    }));
}

void Screen::removeFromHost() {
    // Leaving the parent may drop the last reference, so one is held until the method returns.
    const auto self = strong(this);
    willMoveToParentViewController(nullptr);
    view()->removeFromSuperview();
    removeFromParentViewController();
}

void Screen::animateAppearanceWithCompletion(Job completion) { presentControllerWithContext(nullptr, std::move(completion)); }
// Only fades the view. Taking it out of the host is left to removeFromHost, which the completion
// is a good place for.
void Screen::animateDismissalWithCompletion(Job completion) { dismissControllerWithContext(nullptr, std::move(completion)); }

UITransitionAnimator Screen::animationControllerForPresentedController(UIViewController& presented, UIViewController&, UIViewController&) {
    // On null UIKit uses its own animation, so the screen animates itself and no other controller.
    return &presented == this ? strong(this) : nullptr;
}
UITransitionAnimator Screen::animationControllerForDismissedController(UIViewController& dismissed) {
    return &dismissed == this ? strong(this) : nullptr;
}
double Screen::transitionDuration(UIViewControllerContextTransitioning&) { return animationDuration; }

void Screen::animateTransition(const UITransitionContext& context) {
    if (context->viewControllerForKey(UITransitionContextToKey).get() == this)
        presentControllerWithContext(context, {});
    else
        dismissControllerWithContext(context, {});
}

// Ends either animation. UIKit keeps a modal transition open until completeTransition is called,
// so this happens whether or not the animation ran to its end, and before the caller's job. A
// child has no context, and a modal showing brings no job.
static UIView::Completion ending(const UITransitionContext& context, Job completion) {
    return [context, completion = std::move(completion)](bool) {
        if (context) context->completeTransition(true);
        if (completion) completion();
    };
}

void Screen::presentControllerWithContext(const UITransitionContext& context, Job completion) {
    if (context) {
        view()->setFrame(context->containerView()->bounds());
        context->containerView()->addSubview(view());
    }
    // Layout must run before the transforms below are set, because it sets the card's frame, and
    // UIKit leaves a view's frame undefined under a transform other than the identity.
    view()->layoutIfNeeded();
    dimmingView_->setAlpha(0);
    // The content lies in the card, so the scales multiply: at the start the card has 0.2 of its
    // size and the content 0.2 * 0.4 = 0.08, about 24 of 296 points. The content thus grows faster
    // than the card around it.
    contentView_->setTransform(CGAffineTransform::scaling(0.4, 0.4));
    cardView_->setTransform(CGAffineTransform::scaling(0.2, 0.2));
    // A white sheet hides the shrunken content at first. It waits 0.1 seconds and fades for 0.2,
    // so it is gone just as the growth ends at 0.3.
    const auto cover = make<UIView>(contentView_->bounds());
    cover->autoresizingMask = UIViewAutoresizingFlexibleSize;
    cover->setBackgroundColor(UIColor::whiteColor());
    contentView_->addSubview(cover);

    const auto grow = [this] {
        dimmingView_->setAlpha(1);
        contentView_->setTransform({});
        cardView_->setTransform({});
    };
    UIView::animateWithDuration(animationDuration, 0, UIViewAnimationOptionAllowUserInteraction, grow,
                                ending(context, std::move(completion)));
    UIView::animateWithDuration(
        0.2, 0.1, UIViewAnimationOptionAllowUserInteraction, [cover] { cover->setAlpha(0); },
        [cover](bool) { cover->removeFromSuperview(); });
}

void Screen::dismissControllerWithContext(const UITransitionContext& context, Job completion) {
    UIView::animateWithDuration(
        animationDuration, [this] { view()->setAlpha(0); }, ending(context, std::move(completion)));
}

// The answers

void Screen::optIn() {
    // The delegate may take the screen away in answer to the call below, and with it the last
    // reference, while this method still runs.
    const auto self = strong(this);
    JEUAnalytics::quembaVeyOptInUserOptedIn();
    // Without an account nothing is stored, but the event is recorded and the delegate still gets
    // the answer. A no also marks the screen as seen; the decisions and the opt-in belong to a
    // yes.
    if (const auto account = JEUAccount::currentAccount()) {
        account->setHasSeenVeyConsentScreen(true);
        // The card says that both are part of it. Who carries them out hears of it from the account.
        account->decide(JEUDecision::LocationReporting, true);
        account->decide(JEUDecision::LocationHistory, true);
        account->setOptedInToVey(true);
    }
    if (const auto asking = delegate.lock()) asking->consentViewControllerDidOptIn(*this);
}

bool Screen::accessibilityPerformEscape() {
    cancel();
    return true;
}

void Screen::cancel() {
    const auto self = strong(this);
    if (const auto account = JEUAccount::currentAccount()) account->setHasSeenVeyConsentScreen(true);
    if (const auto asking = delegate.lock()) asking->consentViewControllerDidCancel(*this);
}

// The details

void Screen::learnMore() { presentConsentDetailsController(make<JEUVeyPrivacyPolicyViewController>(supportedInterfaceOrientations())); }
void Screen::displayLocationTerms() {
    presentConsentDetailsController(make<JEUVeyLocationTermsViewController>(supportedInterfaceOrientations()));
}

void Screen::presentConsentDetailsController(const std::shared_ptr<UIViewController>& details) {
    // Called on the presenting controller, the dismissal takes down the details and leaves the
    // card standing.
    const auto done = barButtonWithType(FUEBarButtonTypeDone, UIAction(this, [this] { dismissViewControllerAnimated(true); }));
    done->setAccessibilityIdentifier("kJEUAutomationVeyDoneButton");
    details->navigationItem()->setRightBarButtonItem(done);
    details->setEdgesForExtendedLayout(UIRectEdgeNone);
    const auto navigation = jeu_navigationControllerWithRootViewController(details);
    // UIKit asks a navigation controller, not the page inside it, for the orientations. As its
    // delegate this screen answers with its own.
    navigation->setDelegate(weak(this));
    presentViewController(navigation, true);
}

}  // namespace dulm
