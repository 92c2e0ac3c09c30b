/*
 * Gives the rows of the settings their looks: a row object holds the data and names its view
 * class, and the view turns the object into text, detail and picture. The account's row is
 * different: its view asks for the current account whenever it is filled, and fills itself again
 * when name or picture change. The grey texts with bold parts, which other pages use too, are also
 * made here.
 */
#include "app/screens/settings/rows.h"

#include "accounts/current_account_manager.h"
#include "foundation/config/service_locator.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"
#include "sso/profile_source.h"
#include "sso/resources.h"
#include "ui/framework/base/colors.h"

namespace dulm {

JEUSettingsDetailObject::JEUSettingsDetailObject(std::string title, std::string value) : SettingsRow(std::move(title), std::move(value)) {
    detailTextColor = FUEResources::sharedInstance().actionColor();
}

// Only the left inset comes from the row; an object of another kind keeps the insets of the base
// class.
UIEdgeInsets JEUSettingsDetailCell::textInsetsFromObject(const NSObject& object) const {
    const auto* row = dynamic_cast<const JEUSettingsDetailObject*>(&object);
    return row ? UIEdgeInsets{0, row->leftInset, 0, 0} : FUEWeightedValueContentView::textInsetsFromObject(object);
}

void JEUSettingsDetailCellRightText::layoutSubviews() {
    JEUSettingsDetailCell::layoutSubviews();
    mirrorIfExactly<JEUSettingsDetailCellRightText>();
}

void JEUSettingsCheckboxCell::didMake() {
    FUECheckboxCell::didMake();
    textLabel()->setTextColor(FUEResources::sharedInstance().mediumTextColor());
}

// A text with looks of its own

ContentViewClass BXEAttributedTextContentViewObject::contentViewClass() const {
    return ContentViewClass::of<BXEAttributedTextContentView>();
}

LabelText BXEAttributedTextContentView::textFromObject(const NSObject& object) const {
    const auto* row = dynamic_cast<const BXEAttributedTextContentViewObject*>(&object);
    return row ? row->attributedText : NSAttributedString();
}

void BXEAttributedTextContentView::updateViewWithObject(const std::shared_ptr<NSObject>& object) {
    SettingsContentView::updateViewWithObject(object);
    // The row points back to the view that shows it, weakly, so it doesn't keep the view alive.
    if (const auto row = objectAs<BXEAttributedTextContentViewObject>()) row->contentView = weak(this);
}

void BXEAttributedTextContentView::prepareForReuse() {
    // Done before the base class lets go of the row, while objectAs can still find it. Otherwise
    // the old row would go on pointing to a view that shows another.
    if (const auto row = objectAs<BXEAttributedTextContentViewObject>()) row->contentView.reset();
    SettingsContentView::prepareForReuse();
}

// Only the first occurrence of each bold text is changed, and one that doesn't occur is skipped.
// In "From Zirpo to Zirpo", "Zirpo" is found at 5 with length 5, so the second stays light.
NSAttributedString createAttributedStringFromText(const std::string& text, const std::vector<std::string>& boldTexts) {
    constexpr double size = 14;
    NSAttributedString result(text, {.font = FUETypography::fenlixLightWithSize(size), .foregroundColor = jeu_hexColor("8d8d8d")});
    for (const std::string& bold : boldTexts)
        if (const size_t place = text.find(bold); place != std::string::npos)
            result.changeAttributes({place, bold.size()}, [](TextAttributes& looks) {
                looks.font = FUETypography::fenlixMediumWithSize(size);
                looks.foregroundColor = jeu_hexColor("757575");
            });
    return result;
}

// The account

ContentViewClass JEUSettingsAccountCell::contentViewClass() const { return ContentViewClass::of<JEUSettingsAccountCellContentView>(); }

void JEUSettingsAccountCellContentView::didMake() {
    SettingsContentView::didMake();
    imageView()->setClipsToBounds(true);
    // The row object carries nothing of the account, so the list has no reason to refresh it when
    // a name or picture changes. The view does so itself.
    for (const char* change : {kSSOProfileSourceProfileDidUpdate, kSSOProfileSourceProfileImageDidUpdate, kJEUAccountDisplayNameChanged})
        NSNotificationCenter::defaultCenter().addObserver(this, change, nullptr, [this](auto&) {
            // Holds on to the object, because prepareForReuse may clear the view's own reference
            // before the view is filled again.
            const auto shown = object();
            if (!shown) return;
            prepareForReuse();
            updateViewWithObject(shown);
        });
}

LabelText JEUSettingsAccountCellContentView::textFromObject(const NSObject&) const {
    const auto account = JEUAccount::currentAccount();
    return account ? account->profileName() : localizedStringForKey("SIGN_IN_LABEL", "Sign in");
}

LabelText JEUSettingsAccountCellContentView::detailTextFromObject(const NSObject&) const {
    if (const auto account = JEUAccount::currentAccount()) return account->username();
    const auto manager = serviceInstance<JEUCurrentAccountManager>();
    // A missing manager counts as a guest too, which also keeps the next line from using a null
    // pointer. For a guest the list is empty, so nobody is asked to sign in again.
    const bool isGuestByChoice = !manager || !manager->shouldPromptPreference();
    const auto known = isGuestByChoice ? std::vector<JEUAccount::Ref>() : manager->accountsController->accounts();
    // After a new password, say. Who has been forgotten since, but for a "no", has no name either.
    const bool wasRefused =
        std::ranges::any_of(known, [](auto& account) { return account->isRefused() && !account->profileName().empty(); });
    return wasRefused ? localizedStringForKey("SIGN_IN_AGAIN", "You were signed out. Sign in again.") : "";
}

std::shared_ptr<UIImage> JEUSettingsAccountCellContentView::imageFromObject(const NSObject&) const {
    const auto account = JEUAccount::currentAccount();
    const auto identity = account ? account->identity() : nullptr;
    const auto service = serviceInstance<JEUAuthService>();
    // Only the cache is asked. If the picture isn't there yet, the default avatar shows until the
    // notification about a new image, heard in didMake, fills the row again.
    const auto picture = identity && service ? service->profileSource().cachedProfileImageForIdentity(*identity) : nullptr;
    return picture ? picture : SSOResources::resources().defaultAvatar();
}

void JEUSettingsAccountCellContentView::layoutSubviews() {
    SettingsContentView::layoutSubviews();
    // Half the width makes a square picture round: 40 wide gives a radius of 20. It comes after
    // the base layout, which sets the size, and needs the clipping turned on in didMake.
    imageView()->layer()->setCornerRadius(imageView()->bounds().width / 2);
}

}  // namespace dulm
