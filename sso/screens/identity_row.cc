/*
 * Fills a row with the picture, name and address of an identity. The object holds the data and
 * names its view class; the view reads texts, picture and insets from it through its overrides and
 * rounds the picture once the base class has filled the row. News from the profile source runs the
 * same update again. A null identity is allowed and gives a placeholder picture, the text for an
 * unnamed account and an empty address.
 */
#include "sso/screens/identity_row.h"

#include "sso/resources.h"
#include "ui/kit/core/color_group.h"

namespace dulm {

// A corner radius makes a full circle at half the side, so 20 suits a picture 40 wide and high.
constexpr double circularPictureRadius = 20, extraRoomAfterPicture = 8;

SSOIdentityContentViewObject::SSOIdentityContentViewObject(SSOIdentity::Ref identity, ProfileSource profileSource)
    : identity(std::move(identity)), profileSource(std::move(profileSource)) {
    detailTextColor = BWLColorGroup::whiteColors()->lightBodyTextColor();
}

ContentViewClass SSOIdentityContentViewObject::contentViewClass() const { return ContentViewClass::of<SSOIdentityContentView>(); }

std::shared_ptr<UIImage> SSOIdentityContentViewObject::profileImage() const {
    // A missing picture falls back to the placeholder, and an identity that can't be selected gets
    // even that in its disabled form. A null identity keeps the normal placeholder.
    auto image = identity ? profileSource->defaultSizeProfileImageForIdentity(*identity) : nullptr;
    if (!image) image = profileSource->defaultSizePlaceholderProfileImage();
    return identity && !identity->canSelect() ? profileSource->disabledProfileImageForImage(image) : image;
}

// The view

static const SSOIdentityContentViewObject* asIdentityObject(const NSObject& object) {
    return dynamic_cast<const SSOIdentityContentViewObject*>(&object);
}

void SSOIdentityContentView::didMake() {
    FUETextContentView::didMake();
    // The null sender lets news from every source in; profileDidUpdate compares it with the source
    // of the row shown at that moment.
    NSNotificationCenter::defaultCenter().addObserver(this, kSSOProfileSourceProfileDidUpdate, nullptr,
                                                      [this](auto& notification) { profileDidUpdate(notification); });
}

void SSOIdentityContentView::profileDidUpdate(const NSNotification& notification) {
    const auto shown = identityObject();
    // Leaving early without an identity also keeps news that names none from matching a null one.
    if (!shown || !shown->identity || notification.object != shown->profileSource) return;
    if (Value(notification.userInfo)[kSSOProfileSourceIdentityKey].object<NSObject>() == shown->identity) updateViewWithObject(shown);
}

LabelText SSOIdentityContentView::textFromObject(const NSObject& object) const {
    const auto* row = asIdentityObject(object);
    const std::string name = row && row->identity ? row->identity->userFullName() : "";
    return name.empty() ? ssoText(SSOStringID::UnnamedAccount) : name;
}

LabelText SSOIdentityContentView::detailTextFromObject(const NSObject& object) const {
    const auto* row = asIdentityObject(object);
    return row && row->identity ? row->identity->userEmail() : "";
}

std::shared_ptr<UIImage> SSOIdentityContentView::imageFromObject(const NSObject& object) const {
    const auto* row = asIdentityObject(object);
    return row ? row->profileImage() : nullptr;
}

UIEdgeInsets SSOIdentityContentView::textInsetsFromObject(const NSObject& object) const {
    UIEdgeInsets insets = FUETextContentView::textInsetsFromObject(object);
    insets.left += extraRoomAfterPicture;
    return insets;
}

void SSOIdentityContentView::updateTextLabelVisibility(const SSOIdentityContentViewObject& object) {
    const auto& resources = FUEResources::sharedInstance();
    const bool canSelect = object.identity && object.identity->canSelect();
    textLabel()->setTextColor(canSelect ? resources.darkTextColor() : resources.lightTextColor());
}

void SSOIdentityContentView::updateViewWithObject(const std::shared_ptr<NSObject>& object) {
    FUETextContentView::updateViewWithObject(object);
    const auto row = identityObject();
    const bool isCircular = row && row->profileImageCircular;
    // Both values are set on each update, so a view that showed a round picture before gets its
    // square corners back.
    imageView()->setClipsToBounds(isCircular);
    imageView()->layer()->setCornerRadius(isCircular ? circularPictureRadius : 0);
}

void SSOIdentityContentView::layoutSubviews() {
    FUETextContentView::layoutSubviews();
    mirrorIfExactly<SSOIdentityContentView>();
}

}  // namespace dulm
