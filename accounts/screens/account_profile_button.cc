/*
 * Draws either a round picture with a name or a guest's sign-in label, depending on
 * currentAccount_. A new account goes through setCurrentAccount() to updateLayout(), which sets
 * texts, font and picture and asks for layout; the rectangle and size methods then work from the
 * same state. The picture comes in two steps: fetchProfileImage() returns a cached or default one
 * at once, and its callback puts in the fetched one. fetchedProfileURL_ marks a fetch under way,
 * which didMoveToWindow() cancels when the button leaves the window and starts again when it
 * returns.
 */
#include "accounts/screens/account_profile_button.h"

#include "foundation/drawing/text_size.h"
#include "foundation/logging/log.h"
#include "platform/text/strings_table.h"
#include "platform/text/unicode.h"
#include "sso/profile.h"
#include "ui/framework/additions/images.h"
#include "ui/framework/base/colors.h"
#include "ui/framework/base/font_provider.h"
#include "ui/framework/base/geometry.h"
#include "ui/framework/base/pictures.h"

namespace dulm {

using Button = JEUAccountProfileButton;

static double pictureSide() { return DeviceIsTablet() ? 48 : 40; }
static double margin() { return DeviceIsTablet() ? 16 : 8; }

std::shared_ptr<Button> Button::buttonWithInkColor(const UIColor& color) {
    const auto button = make<Button>(BWLColorGroup::colorGroupFromTargetColor(color));
    button->shouldRaiseOnTouch = false;
    button->setBackgroundColor(std::nullopt);
    button->inkView()->inkLayer().shouldFillBackgroundOnSpread = false;
    button->inkView()->setInkColor(jeu_headerSpillColor());
    // Has to be set before an account arrives, since defaultProfileImage() uses it without a
    // check.
    button->loader = searchPictures();
    button->bringSubviewToFront(button->imageView());
    button->setTitleColor(jeu_homeHeaderTextColor().colorWithAlphaComponent(0.54), UIControlStateNormal);
    for (const unsigned state : {UIControlStateSelected, UIControlStateHighlighted})
        button->setTitleColor(jeu_homeHeaderTextSelectedColor(), state);
    button->uppercaseTitle = false;
    button->setAccessibilityIdentifier("kJEUAutomationAccountButtonManagerSignInOnHome");
    button->titleLabel()->setAccessibilityIdentifier("kJEUAutomationAccountButtonDisplayLabel");
    // Half the side, 20 of 40 on a phone, makes the square picture a circle once the view clips.
    button->imageView()->layer()->setCornerRadius(pictureSide() / 2);
    button->imageView()->setClipsToBounds(true);
    button->exclusiveTouch = true;
    button->updateLayout();
    return button;
}

void Button::setCurrentAccount(JEUAccount::Ref account) {
    // Setting the same account again does nothing, so a changed name of that account needs a call
    // of updateLayout().
    if (account == currentAccount_) return;
    currentAccount_ = std::move(account);
    updateProfileImage();
    updateLayout();
}

void Button::updateLayout() {
    if (const auto& account = currentAccount_) {
        const std::string name = account->displayName(), address = account->username();
        setAccessibilityLabel(name == address ? address : format("%@, %@", name, address));
        updateProfileImage();
        for (const unsigned state : {UIControlStateSelected, UIControlStateHighlighted, UIControlStateNormal})
            setBackgroundImage(nullptr, state);
        titleLabel()->setLineBreakMode(NSLineBreakByTruncatingTail);
        titleLabel()->setTextAlignment(NSTextAlignmentLeft);
    } else {
        setAccessibilityLabel(std::nullopt);
        titleLabel()->setTextAlignment(NSTextAlignmentCenter);
        setProfileImage(nullptr);
    }
    setTitle(buttonTitle(), UIControlStateNormal);
    titleLabel()->setFont(buttonFont());
    setNeedsLayout();
}

std::string Button::buttonTitle() const {
    // The factory turns the button's own uppercasing off so that names keep their case; the
    // guest's label is therefore uppercased here.
    return currentAccount_ ? currentAccount_->displayName() : uppercase(localizedStringForKey("SIGN_IN_LABEL", "Sign in"));
}

UIFont Button::buttonFont() const {
    const double ofGuest = DeviceIsTablet() ? 18 : 16, ofAccount = DeviceIsTablet() ? 14 : 12;
    return JEUFontProvider::searchFontOfSize(currentAccount_ ? ofAccount : ofGuest);
}

// The picture

Button::Image Button::defaultProfileImage() const { return loader->imageNamed("default-user-image.png"); }

Button::Image Button::imageWithScaleFactor(const Image& image) {
    return image ? imageScaledForScreenWithExpectedSize(image, {pictureSide(), pictureSide()}) : nullptr;
}

/// What there is at once; a better one follows.
Button::Image Button::fetchProfileImage() {
    const NSURL picture = currentAccount_ ? currentAccount_->profilePictureUrl() : NSURL();
    if (!picture) return nullptr;
    // The server is asked for pixels, not points: 40 points on a screen of scale 3 make 120.
    const auto pixels = uint32_t(std::lround(pictureSide() * UIScreen::mainScreen().scale()));
    const NSURL cropped = NSURL::fromString(SSOProfileReader::terribleHackyResizedPhotoURL(picture.absoluteString(), pixels));
    if (const auto cached = imageWithScaleFactor(profileImageFetcher->cachedImageForURL(cropped))) return cached;
    // This picture is already on its way. Without the check, setCurrentAccount() would start two
    // fetches, as it updates the picture both directly and through updateLayout().
    if (fetchedProfileURL_ == picture) return defaultProfileImage();
    fetchedProfileURL_ = picture;
    profileImageFetcher->fetchImageURL(cropped, strong(this), weakly(this, [this, picture](const Image& image, const NSError& error) {
                                           // A late answer for an earlier picture must not clear
                                           // the mark of a newer fetch, nor show its image on
                                           // another account. After a failure the cleared mark
                                           // lets the next update try again.
                                           if (fetchedProfileURL_ == picture) fetchedProfileURL_ = {};
                                           if (error)
                                               logError("Error loading profile image from url %@. Error: %@", picture.description(), error);
                                           if (image && currentAccount_ && currentAccount_->profilePictureUrl() == picture)
                                               setProfileImage(imageWithScaleFactor(image));
                                       }));
    return defaultProfileImage();
}

/// A fetch would keep the button alive.
void Button::didMoveToWindow() {
    BWLButton::didMoveToWindow();
    if (window() && std::exchange(isPictureCutOff_, false)) updateProfileImage();
    if (window() || !fetchedProfileURL_) return;
    isPictureCutOff_ = true;
    // If the mark stayed, fetchProfileImage() would take the cancelled fetch for a running one and
    // not start another on return.
    fetchedProfileURL_ = {};
    profileImageFetcher->cancelAllFetchesForOwner(this);
}

// The places

double Button::buttonHeight() const {
    if (currentAccount_) return pictureSide() + 2 * margin();
    return DeviceIsTablet() ? 44 : 36;
}

CGRect Button::imageRectForContentRect(const CGRect&) const {
    return currentAccount_ ? CGRect(margin(), margin(), pictureSide(), pictureSide()) : CGRect();
}

CGRect Button::titleRectForContentRect(const CGRect&) const {
    const std::string title = currentTitle().value_or("");
    if (title.empty()) return {};
    if (!currentAccount_) return bounds();
    // On a phone the text starts at 40 + 2 * 8 = 56. A button 200 wide leaves 200 - 8 - 56 = 136
    // for it; one narrower than 64 would give a negative room, which becomes 0.
    const double x = pictureSide() + 2 * margin(), room = bounds().width - margin() - x;
    return {x, 0, std::max(0.0, std::min(jeu_sizeWithFont(title, buttonFont()).width, room)), buttonHeight()};
}

CGSize Button::sizeThatFits(CGSize size) const {
    const double text = jeu_sizeWithFont(currentTitle().value_or(""), buttonFont()).width;
    // Three margins: before the picture, between picture and text, and after the text. A text of
    // 100 on a phone needs 100 + 40 + 24 = 164, if the given width allows it.
    if (currentAccount_) return {std::min(text + pictureSide() + 3 * margin(), size.width), buttonHeight()};
    return {std::min(text + 32, DeviceIsTablet() ? 416.0 : 176.0), buttonHeight()};
}

bool Button::pointInside(CGPoint point, const UIEvent*) const {
    const auto holds = [&](const auto& subview) { return subview->frame().contains(point); };
    // Subviews that reach beyond the button's bounds take touches too.
    return bounds().contains(point) || std::ranges::any_of(subviews(), holds);
}

}  // namespace dulm
