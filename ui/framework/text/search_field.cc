/*
 * Builds a text field with a clear button on its right and a sliding corpus button on its left,
 * and works out where the text lies between them. Taps, typing and requests for the focus go to a
 * delegate, which is held weakly and looked up anew each time. The constructor sets the looks;
 * didMake then attaches the button targets and the observer. In multiline mode the field keeps the
 * text and the focus but draws in a clear colour, while a text view on top shows a copy that
 * layoutMultilineView keeps in step.
 */
#include "ui/framework/text/search_field.h"

#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"
#include "ui/framework/additions/images.h"
#include "ui/framework/additions/view_frame.h"
#include "ui/framework/base/colors.h"
#include "ui/framework/base/font_provider.h"

namespace dulm {

constexpr double searchFieldHeight = 45, corpusHeight = 48, corpusIconWidth = 24, corpusSlideSeconds = 0.25;
// Stays free at the right end while the clear button is hidden; the right padding of
// editAreaPadding is added to it.
constexpr double searchMarginWithoutClearButton = 5;
constexpr size_t mostSearchLines = 3;

// The clear button's width, the corpus button's inset, the text's left padding and the overlap
// with a cancel button all use this margin, so a new value moves them all.
static double searchMargin() { return DeviceIsTablet() ? 24 : 16; }
static UIFont searchFieldFont() { return JEUFontProvider::searchFontOfSize(JEUFontProvider::searchHeaderFontSize()); }

static JEUSearchField::Images loadSearchFieldImages(VRNResourceLoader& loader, const std::map<std::string, std::string>& filenames) {
    JEUSearchField::Images images;
    for (auto& [key, filename] : filenames) images[key] = loader.imageNamed(filename, false);
    return images;
}

// With clipping off, the ripple may run past the button's edges, and the radius alone limits it.
static void giveSearchButtonInk(BWLButton& button, double radius) {
    button.inkView()->setInkColor(jeu_blackColorWithAlpha(0.06));
    button.inkView()->inkLayer().maxRippleRadius = radius;
    button.inkView()->inkLayer().shouldFillBackgroundOnSpread = false;
    button.inkView()->setClipsRippleToBounds(false);
}

// Making it

JEUSearchField::JEUSearchField(const CGRect& frame, VRNResourceLoader& loader, const std::map<std::string, std::string>& imageFilenames)
    : JEUSearchField(frame, loadSearchFieldImages(loader, imageFilenames)) {}

// Looking up a missing key adds a null entry, so the map has to be modifiable here and in
// setUpClearButton.
JEUSearchField::JEUSearchField(const CGRect& frame, Images images) : UITextField(frame) {
    UITextField::setBackgroundColor(UIColor::whiteColor());
    setBackground(imageStretchableInTheMiddle(images[kJEUSearchFieldSearchBoxKey]));
    autoresizingMask = UIViewAutoresizingFlexibleWidth;
    setUpClearButton(images);
    // Virtual calls made during construction, such as setFont or setPlaceholder, end in this class
    // even when a subclass overrides them.
    setUpTyping();
}

void JEUSearchField::didMake() {
    UITextField::didMake();
    setUpCorpus();
    customClearButton->addTarget({this, &JEUSearchField::clearButtonDidPress}, UIControlEventTouchUpInside);
    // The field names itself as the sender, so typing in other text fields isn't reported here.
    NSNotificationCenter::defaultCenter().addObserver(this, UITextFieldTextDidChangeNotification, strong(this),
                                                      [this](auto&) { textDidChange(); });
}

void JEUSearchField::setUpClearButton(Images& images) {
    const auto& image = images[kJEUSearchFieldClearButtonKey];
    // On a phone a picture 24 wide gives 24 + 2 * 16 = 56; without a picture the button is still
    // 32 wide. The ripple's radius for 56 by 45 is floor(45 / 2) = 22.
    const double width = (image ? image->size().width : 0) + 2 * searchMargin();
    customClearButton->setFrame({0, 0, width, searchFieldHeight});
    giveSearchButtonInk(*customClearButton, std::floor(std::min(width, searchFieldHeight) / 2));
    customClearButton->setAccessibilityIdentifier("kJEUAutomationSearchFieldClearButton");
    customClearButton->setAccessibilityLabel(localizedStringForKey("VOICEOVER_CLEAR", "Clear", "Accessible"));
    customClearButton->setImage(image, UIControlStateNormal);
    customClearButton->setImage(images[kJEUSearchFieldClearButtonPressedKey], UIControlStateHighlighted);
    // The button stays the right view while hidden, so editingRectForBounds has to look at
    // isHidden as well as at the rect.
    customClearButton->setHidden(true);
    customClearButton->exclusiveTouch = true;
    setRightView(customClearButton);
    setRightViewMode(UITextFieldViewModeAlways);
}

void JEUSearchField::setUpTyping() {
    setAccessibilityTraits(UIAccessibilityTraitSearchField);
    setAccessibilityIdentifier("kJEUAutomationInstantSearchField");
    setTextColor(jeu_blackColorWithAlpha(0.87));
    setFont(searchFieldFont());
    setPlaceholder(defaultPlaceholder());
    keyboardAppearance = UIKeyboardAppearanceLight;
    autocapitalizationType = UITextAutocapitalizationTypeNone;
    autocorrectionType = UITextAutocorrectionTypeNo;
    returnKeyType = UIReturnKeySearch;
    // The return key does nothing while the field is empty.
    enablesReturnKeyAutomatically = true;
}

void JEUSearchField::setUpCorpus() {
    corpusButton->setContentEdgeInsets(corpusButtonContentInsets());
    corpusButton->addTarget({this, &JEUSearchField::corpusButtonAction}, UIControlEventTouchUpInside);
    // Needed even though the button is hidden a few steps later: positionCorpusContainer collapses
    // it to the centre of this frame.
    corpusButton->setFrame(corpusButtonFrame());
    giveSearchButtonInk(*corpusButton, 22);
    // Without clipping, the button would show outside the container while its width shrinks or
    // grows.
    corpusContainer_->setClipsToBounds(true);
    corpusContainer_->addSubview(corpusButton);
    setLeftView(corpusContainer_);
    setLeftViewMode(UITextFieldViewModeAlways);
    positionCorpusContainer(false);
}

// The text

void JEUSearchField::setSearchFieldDelegate(const std::weak_ptr<JEUSearchFieldDelegate>& searchFieldDelegate) {
    // Both point to the same object: the inherited one serves the text field's own calls, the
    // typed one the search calls.
    delegate = searchFieldDelegate_ = searchFieldDelegate;
}

std::string JEUSearchField::defaultPlaceholder() { return localizedStringForKey("WEB_SEARCH_PLACEHOLDER", "Search or type URL"); }

void JEUSearchField::setPlaceholder(const std::string& placeholder) {
    setAttributedPlaceholder(NSAttributedString(placeholder, {.font = searchFieldFont(), .foregroundColor = jeu_blackColorWithAlpha(0.3)}));
}

void JEUSearchField::setText(const std::string& text) {
    if (text != this->text()) {
        UITextField::setText(text);
        layoutMultilineView();
    }
    // Done even if the text is the same, so that a delegate with a new answer is asked again.
    updateClearButton();
}

void JEUSearchField::setTextColor(const UIColor& color) {
    // The field's own colour must stay clear in this mode, or its text would show through beneath
    // the text view's.
    if (multilineView_) return multilineView_->setTextColor(color);
    UITextField::setTextColor(color);
}

bool JEUSearchField::becomeFirstResponder() {
    // The delegate's answer may drop the last reference to the field, which is still needed for
    // the call to the base.
    const auto alive = strong(this);
    const auto asked = searchFieldDelegate();
    return asked && asked->searchFieldShouldBecomeFirstResponder(*this) && UITextField::becomeFirstResponder();
}

void JEUSearchField::deleteBackward() {
    const auto alive = strong(this);
    // Asked before the base deletes: afterwards, a field that has just lost its only letter would
    // look empty too.
    if (const auto told = searchFieldDelegate(); told && isEmpty()) told->searchFieldDidDeleteWhenEmpty(*this);
    UITextField::deleteBackward();
}

// The clear button isn't touched here; a delegate that wants it to follow the typing calls
// updateClearButton itself.
void JEUSearchField::textDidChange() {
    layoutMultilineView();
    if (const auto told = searchFieldDelegate()) told->searchFieldTextDidChange(*this);
}

// The clear button

void JEUSearchField::updateClearButton() {
    const auto asked = searchFieldDelegate();
    // Without a delegate, or when it answers with none, the button shows exactly when there is a
    // text.
    setDisplayClearButton((asked ? asked->searchFieldShouldShowClearButton(*this) : std::nullopt).value_or(hasText()));
}

void JEUSearchField::setDisplayClearButton(bool display) {
    // Another view may have taken the right side. Showing the button takes the place back; hiding
    // it leaves that view where it is.
    if (display && rightView() != customClearButton) {
        setRightView(customClearButton);
        setRightViewMode(UITextFieldViewModeAlways);
    }
    customClearButton->setHidden(!display);
    // The right edge of the text depends on whether the button is hidden.
    setNeedsLayout();
}

void JEUSearchField::clearButtonDidPress() {
    // Read once, before the notification goes out: an observer may change the text, and the
    // delegate must still get the call that fits the tap.
    const bool hadText = hasText();
    if (hadText) NSNotificationCenter::defaultCenter().post(kJEUSearchFieldDidClear, strong(this));
    const auto told = searchFieldDelegate();
    if (!told) return;
    if (hadText)
        told->searchFieldDidClear(*this);
    else
        told->searchFieldDidDeleteWhenEmpty(*this);
}

// The corpus

void JEUSearchField::corpusButtonAction() {
    if (const auto told = searchFieldDelegate()) told->corpusIconTapped();
}

void JEUSearchField::setCorpusIcon(std::shared_ptr<UIImage> icon) {
    // A new icon is put on the button but doesn't slide it in; that takes setShowingCorpus.
    if (icon) return corpusButton->setImage(std::move(icon), UIControlStateNormal);
    setShowingCorpus(false, corpusSlideSeconds);
}

void JEUSearchField::setFrame(const CGRect& frame, bool showingCorpus, double animationDuration) {
    // The flag changes before any layout, because editAreaPadding reads it to choose the left
    // padding.
    const bool turns = std::exchange(showingCorpus_, showingCorpus) != showingCorpus;
    if (!turns && frame == this->frame()) return;
    // Captures by reference, which works because the changes run before animateWithDuration
    // returns. The completion runs later, so it holds its own copies.
    const auto changes = [&] {
        if (turns) positionCorpusContainer(showingCorpus);
        setFrame(frame);
    };
    // Without an animation a hidden icon keeps its picture, and showing it again brings the same
    // one back.
    if (animationDuration <= 0) return changes();
    const auto dropIcon = weakly(this, [this, hides = turns && !showingCorpus](bool) {
        // The corpus may have been shown again while it was sliding away, so the flag is read once
        // more; in that case the picture stays.
        if (hides && !showingCorpus_) corpusButton->setImage(nullptr, UIControlStateNormal);
    });
    animateWithDuration(animationDuration, 0, UIViewAnimationOptionAllowUserInteraction, changes, dropIcon);
}

void JEUSearchField::positionCorpusContainer(bool showing) {
    // Hidden, it isn't quite empty, so that it keeps its place and grows from there.
    setFrameSize(*corpusContainer_, {showing ? corpusContainerWidth() : FLT_MIN, corpusHeight});
    // Hidden, the button has no size and sits at its former centre: on a phone, 48 by 48 becomes a
    // point at 24, 24. Hiding it twice leaves it there.
    corpusButton->setFrame(showing ? corpusButtonFrame() : CGRect(corpusButton->center(), {}));
    corpusButton->setAlpha(showing ? 1 : 0);
    setNeedsLayout();
    // Laid out right away, so that inside an animation the text moves along with the icon.
    layoutIfNeeded();
}

// Several lines

void JEUSearchField::setMultiline(bool multiline) {
    if (multiline == this->multiline()) return;
    if (!multiline) {
        // The colour goes back to the field before the text view is dropped. The call names the
        // base because setTextColor would still reach the text view here.
        UITextField::setTextColor(multilineView_->textColor());
        return std::exchange(multilineView_, nullptr)->removeFromSuperview();
    }
    multilineView_ = make<UITextView>();
    multilineView_->setFont(font());
    // Has to be read before the field's own colour is cleared below.
    multilineView_->setTextColor(textColor());
    multilineView_->setTextAlignment(textAlignment());
    multilineView_->setDelegate(std::weak_ptr<UITextViewDelegate>(weak(this)));
    multilineView_->setTextContainerInset(DeviceIsTablet() ? UIEdgeInsets{17, 19, 14, 1} : UIEdgeInsets{15.5, 10.5, 14, 1});
    multilineView_->setMaximumNumberOfLines(mostSearchLines);
    UITextField::setTextColor(UIColor::clearColor());
    layoutMultilineView();
    addSubview(multilineView_);
}

CGSize JEUSearchField::multilineSizeForWidth(double width) const {
    if (!multilineView_) return {};
    // The width given is the whole field's; margins and buttons come off before measuring. On a
    // phone with neither button showing, 300 leaves 275 for the text.
    return multilineView_->sizeThatFits({textRectForBounds({0, 0, width, bounds().height}).width, 0});
}

void JEUSearchField::layoutMultilineView() {
    if (!multilineView_) return;
    // Each layout pass comes through here, so the text is copied only when it differs.
    if (multilineView_->text() != text()) multilineView_->setText(text());
    // As wide as it was measured in: in the width of its longest line, the text might break elsewhere.
    multilineView_->setFrame({0, 0, textRectForBounds(bounds()).width, multilineDesiredHeightForWidth(bounds().width)});
}

bool JEUSearchField::textViewShouldBeginEditing(UITextView&) {
    // The text view never takes the focus itself. The field asks for it in a later turn of the
    // main queue, and weakly, since it may be gone by then.
    mainQueue()->async(weakly(this, [this] { becomeFirstResponder(); }));
    return false;
}

// Layout

UIEdgeInsets JEUSearchField::corpusButtonContentInsets() const { return {.left = searchMargin(), .right = 8}; }
double JEUSearchField::corpusButtonWidth() const {
    return corpusButtonContentInsets().left + corpusIconWidth + corpusButtonContentInsets().right;
}
CGRect JEUSearchField::corpusButtonFrame() const { return {0, 0, corpusButtonWidth(), corpusHeight}; }
// Wider than the button, 56 against 48 on a phone and 72 against 56 on a tablet. The difference is
// the gap before the text, whose left padding is 0 while the corpus shows.
double JEUSearchField::corpusContainerWidth() const { return DeviceIsTablet() ? 72 : 56; }
UIEdgeInsets JEUSearchField::editAreaPadding() const {
    return {.left = showingCorpus_ ? 0 : searchMargin(), .right = DeviceIsTablet() ? 8.0 : 4.0};
}

CGRect JEUSearchField::leftViewRectForBounds(const CGRect& bounds) const {
    const CGRect rect = UITextField::leftViewRectForBounds(bounds);
    // An empty rect loses its origin as well.
    return rect.isEmpty() ? CGRect() : rect;
}

CGRect JEUSearchField::editingRectForBounds(const CGRect& bounds) const {
    const CGRect leftRect = leftViewRectForBounds(bounds), rightRect = rightViewRectForBounds(bounds);
    const double left = leftRect.isEmpty() ? bounds.x : leftRect.maxX();
    const double right = rightRect.isEmpty() || rightView()->isHidden() ? bounds.maxX() - searchMarginWithoutClearButton : rightRect.x;
    // On a phone 300 wide with neither button, the text runs from 16 to 300 - 5 - 4 = 291, so 275
    // wide. With the corpus and a clear button of 56 it runs from 56 to 244 - 4 = 240, so 184
    // wide.
    const CGRect rect = CGRect(left, bounds.y, right - left, bounds.height).insetBy(editAreaPadding());
    // Just the origin is rounded down; the width stays, so the right edge may move left by less
    // than a point.
    return {std::floor(rect.x), std::floor(rect.y), rect.width, rect.height};
}

void JEUSearchField::layoutSubviews() {
    UITextField::layoutSubviews();
    const CGRect clear = customClearButton->frame();
    // After the base has placed the button, since it would undo this. Place and width across are
    // kept, the height returns to 45, and the button is centred: in a field 105 high it starts at
    // 30.
    customClearButton->setFrame({clear.x, (bounds().height - searchFieldHeight) / 2, clear.width, searchFieldHeight});
    layoutMultilineView();
}

CGRect JEUSearchField::searchFieldFrameFromContainerBounds(const CGRect& bounds, bool withCancelButtonDisplayed,
                                                           double cancelButtonWidth) const {
    // The field reaches one margin into the cancel button's width: 320 - 80 + 16 = 256 on a phone.
    // A single line is centred, so bounds from 10 with height 56 give 38 - 22.5 = 15.5; several
    // lines start at the top and grow downwards.
    const double width = withCancelButtonDisplayed ? bounds.width - cancelButtonWidth + searchMargin() : bounds.width;
    if (multiline()) return {0, JEUCeilToPixel(bounds.y), width, multilineDesiredHeightForWidth(width)};
    return {0, JEUCeilToPixel(bounds.center().y - searchFieldHeight / 2), width, searchFieldHeight};
}

}  // namespace dulm
