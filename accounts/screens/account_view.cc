/*
 * Shows a round picture beside a name and an address, and replaces the picture when a better one
 * arrives. accountViewForIdentity() starts with the cached photo or a default avatar; in the
 * second case fetchProfileImageOf() asks for the profile and uses the image in it, or passes the
 * image's address to fetchImage(). What arrives is faded in by setProfileImage(). fetchedImageURL_
 * holds the address under way, so that didMoveToWindow() can cancel the fetch and later resume it.
 */
#include "accounts/screens/account_view.h"

#include "accounts/auth_service.h"
#include "foundation/config/service_locator.h"
#include "foundation/logging/log.h"
#include "platform_utils/images/image_service_url.h"
#include "sso/profile_source.h"
#include "sso/resources.h"
#include "ui/framework/base/colors.h"
#include "ui/framework/base/font_provider.h"
#include "ui/framework/base/geometry.h"
#include "ui/kit/core/color_group.h"
#include "ui/kit/core/view_additions.h"

namespace dulm {

static bool isSmallPhone() { return PhoneScreenIs480() || PhoneScreenIs568(); }

std::shared_ptr<JEUAccountView> JEUAccountView::accountViewForIdentity(const SSOIdentity::Ref& identity) {
    const auto known = serviceInstance<JEUAuthService>()->profileSource().cachedProfileImageForIdentity(*identity);
    const auto view =
        make<JEUAccountView>(identity->userFullName(), identity->userEmail(), known ? known : SSOResources::resources().defaultAvatar());
    if (!known) view->fetchProfileImageOf(identity);
    return view;
}

JEUAccountView::JEUAccountView(const std::string& name, const std::string& email, const Image& profileImage)
    : profileImageView_(make<UIImageView>(profileImage)) {
    nameLabel->setFont(JEUFontProvider::lightSearchFontOfSize(isSmallPhone() ? 20 : 24));
    nameLabel->setText(name);
    nameLabel->setTextColor(BWLColorGroup::whiteColors()->bodyTextColor());
    // The address is read out together with the name, which is why the email label is no
    // accessibility element of its own.
    nameLabel->setAccessibilityLabel(email.empty() ? name : format("%@, %@", name, email));
    emailLabel->setFont(JEUFontProvider::searchFontOfSize(14));
    emailLabel->setText(email);
    emailLabel->setTextColor(jeu_hexColor("999999"));
    emailLabel->setIsAccessibilityElement(false);
    addSubview(profileImageView_);
    addSubview(nameLabel);
    addSubview(emailLabel);
}

void JEUAccountView::setDistance(double& place, double distance) {
    if (std::exchange(place, distance) != distance) setNeedsLayout();
}

// The picture

void JEUAccountView::fetchProfileImageOf(const SSOIdentity::Ref& identity) {
    // Holds a plain pointer to the view, so it must be called only through weakly(), as below.
    const auto arrived = [this, identity](const Result<SSOProfile>& profile) {
        if (!profile) return logError("Error fetching profile image for identity: %@", profile.error());
        if (const auto image = (*profile)["_image"].object<UIImage>()) return setProfileImage(image, true);
        if (const NSURL url = NSURL::fromString(SSOProfileSource::primaryProfileImageURLStringForProfile(*profile)))
            fetchImage(DOKUURLRequestingCenteredCropToDimensions(url, profileImageFetchSize()));
    };
    serviceInstance<JEUAuthService>()->profileSource().fetchProfileForIdentity(identity, false, weakly(this, arrived));
}

void JEUAccountView::fetchImage(const NSURL& url) {
    if (const auto cached = profileImageFetcher_->cachedImageForURL(url)) return setProfileImage(cached, true);
    fetchedImageURL_ = url;
    profileImageFetcher_->fetchImageURL(url, strong(this), weakly(this, [this, url](const Image& image, const NSError& error) {
                                            fetchedImageURL_ = {};
                                            if (error)
                                                return logError("Error loading profile image from url %@. Error: %@", url.description(),
                                                                error);
                                            setProfileImage(image, true);
                                        }));
}

CGSize JEUAccountView::profileImageFetchSize() const {
    // Read when the profile arrives, from the picture's frame at that time: 40 points at scale 3
    // ask for 120 pixels.
    const double side = std::round(profileImageView_->frame().width * UIScreen::mainScreen().scale());
    return {side, side};
}

void JEUAccountView::setProfileImage(const Image& image, bool animated) {
    if (!animated) return profileImageView_->setImage(image);
    // The fade needs two views, so the new image gets a view of its own. It takes over the member
    // first, so that the layout below gives it its frame before the fade starts; it is hidden
    // because the transition shows it and hides the old one.
    const auto old = std::exchange(profileImageView_, make<UIImageView>(image));
    profileImageView_->setHidden(true);
    addSubview(profileImageView_);
    layoutIfNeeded();
    UIView::transitionFromView(old, profileImageView_, 0.25,
                               UIViewAnimationOptionShowHideTransitionViews | UIViewAnimationOptionTransitionCrossDissolve,
                               [old](bool) { old->removeFromSuperview(); });
}

/// A fetch would keep the view alive.
void JEUAccountView::didMoveToWindow() {
    // The address was kept when the fetch was cancelled, so the same one can be asked for again.
    if (window() && std::exchange(isImageCutOff_, false)) return fetchImage(fetchedImageURL_);
    if (window() || !fetchedImageURL_) return;
    isImageCutOff_ = true;
    profileImageFetcher_->cancelAllFetchesForOwner(this);
}

// The places

void JEUAccountView::layoutSubviews() {
    const CGRect content = bounds().insetBy({padding_, padding_, padding_, padding_});
    // The picture is a square as high as the content. With content 280 by 60 at x 10 and a label
    // padding of 10, the labels start at 80 and are 210 wide.
    const double side = content.height, textX = content.x + side + labelPadding_, textWidth = std::max(0.0, content.maxX() - textX);
    profileImageView_->setFrame({content.x, content.y, side, side});
    profileImageView_->setContentMode(UIViewContentModeScaleAspectFit);
    profileImageView_->setClipsToBounds(true);
    profileImageView_->layer()->setCornerRadius(side / 2);

    const double nameHeight = isSmallPhone() ? 24 : 32, emailHeight = emailLabel->text().empty() ? 0 : 20;
    // Centres the two labels as one block: in a height of 60, labels of 32 and 20 leave 4 above
    // and below, and a name alone leaves 14. When they do not fit, the name starts at the top
    // edge.
    const double above = std::max(0.0, JEURoundToPixel((content.height - nameHeight - emailHeight) / 2));
    nameLabel->setFrame({textX, content.y + above, textWidth, nameHeight});
    emailLabel->setFrame({textX, content.maxY() - above - emailHeight, textWidth, emailHeight});
    // Mirrors for right-to-left only when the view is exactly of this class; a subclass has to do
    // it itself, after placing its own subviews.
    if (typeid(*this) == typeid(JEUAccountView)) fue_relayoutSubviewsForRTL(*this);
}

}  // namespace dulm
