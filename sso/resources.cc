/*
 * Looks up texts and pictures by way of one stored bundle name, and makes tinted or framed
 * pictures from others. The bundle is searched for when its name is set, and each later lookup
 * passes the result along. A text's number is an index into the key table, so the table and the
 * enum have to change together. The picture helpers pass a null picture through, so a missing one
 * stays null from the lookup to the caller.
 */
#include "sso/resources.h"

#include "platform/graphics/context.h"
#include "platform/storage/file_manager.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"
#include "platform/text/strings_table.h"

namespace dulm {

// The opacity of the black that makes a picture lighter: 54 percent lets some of the background
// through.
constexpr double lighterAlpha = 0.54;
constexpr double iconSquarePoints = 40;

/// In the order of SSOStringID.
constexpr const char* ssoStringKeys[] = {
    "SSOAuthButtonRemove",
    "SSOAuthUnnamedAccount",
    "SSOAuthQuemba",
    "SSOAuthSelect",
    "SSOAuthButtonEdit",
    "SSOAuthErrorMismatchedEmail",
    "SSOAuthButtonSignOut",
    "SSOAuthAccountMultipleSelectionHeader",
    "SSOAuthErrorServer",
    "SSOAuthIdentityGuest",
    "SSOAuthButtonManage",
    "SSOAuthRemoveAccountConfirmationMessage",
    "SSOAuthErrorInternal",
    "SSOAuthButtonManageQuembaAccount",
    "SSOAuthErrorAccountUnknownError",
    "SSOAuthMDMError",
    "SSOAuthButtonDone",
    "SSOAuthAccountSelectorMutlipleSelectionTitle",
    "SSOAuthAddAnotherAccount",
    "SSOAuthGuestAccountSwitchMessage",
    "SSOAuthAppTransportSecurityErrorMessage",
    "SSOAuthLinkLabelLearnMore",
    "SSOAuthTitleSignIn",
    "SSOAuthButtonContinueSignInDefault",
    "SSOAuthRemoveAccountConfirmationTitle",
    "SSOAuthGuestModeSubtitleFormat",
    "SSOAuthRemoveAccount",
    "SSOAuthErrorUnableToAddAccount",
    "SSOAuthButtonOK",
    "SSOAuthButtonChooseAnotherAccount",
    "SSOAuthRemoveAccountAlertTitle",
    "SSOAuthButtonSkipSignIn",
    "SSOAuthButtonForgetAllIdentites",
    "SSOAuthButtonCancel",
    "SSOAuthGuestModeButtonLabel",
    "SSOAuthUnknownError",
    "SSOAuthButtonSignOutOfApp",
    "SSOAuthRemoveAccountConfirmationMessageAlt",
    "SSOAuthRemoveAccountLabelFormat",
    "SSOAuthButtonManageAccount",
    "SSOAuthErrorServerError",
    "SSOAuthRemoveAccountConfirmationMessageV3",
    "SSOAuthMessageRemovingAccount",
    "SSOAuthErrorKeychain",
    "SSOAuthErrorNetworkError",
    "SSOAuthButtonAddAnotherAccount",
    "SSOAuthButtonSignIn",
    "SSOAuthSelectAccount",
    "SSOAuthErrorUnexpectedResponse",
    "SSOAuthNoAccountsMessageShort",
    "SSOAuthErrorUnableToSignOut",
    "SSOAuthButtonContinueSignInFullName",
    "SSOAuthButtonManageAccounts",
    "SSOAuthButtonSwitchAccount",
    "SSOAuthButtonGoPrivate",
};
// The last number is 54, so the table needs 55 keys. This catches a missing or surplus key but not
// two that are swapped. A number added after ButtonGoPrivate has to take its place here.
static_assert(std::size(ssoStringKeys) == size_t(SSOStringID::ButtonGoPrivate) + 1);

void SSOResources::setBundleName(const std::string& name) {
    bundleName_ = name;
    // An empty name skips the search. A path that ends in "/SSOAuth.bundle" leaves
    // "SSOAuth.bundle". If nothing is found, bundleName_ still holds the name that was asked for
    // and only fullBundleName_ is empty.
    const auto path = name.empty() ? std::nullopt : NSBundle::mainBundle().pathForResource(name, "bundle");
    fullBundleName_ = path ? lastPathComponent(*path) : "";
}

std::string SSOResources::stringForID(SSOStringID id) const {
    // The cast turns a negative number into a huge one, so a single comparison guards both ends of
    // the table: 54 passes, 55 and -1 raise.
    if (size_t(id) >= std::size(ssoStringKeys)) throw NSException(NSException::range, format("No text has the number %d", id));
    return localizedStringForKey(ssoStringKeys[size_t(id)], "", "SSOAuth", fullBundleName_);
}

SSOResources::Image SSOResources::imageWithResourceName(const std::string& name) const {
    // The extension is added only where the name lacks it: "check" is searched for with "png",
    // "check.png" as it stands.
    const auto path = NSBundle::mainBundle().pathForResource(name, name.ends_with("png") ? "" : "png", fullBundleName_);
    return path ? UIImage::imageWithContentsOfFile(*path) : nullptr;
}

SSOResources::Image SSOResources::lighterImageWithResourceName(const std::string& name) const {
    return tintImage(imageWithResourceName(name), UIColor::colorWithWhite(0, lighterAlpha));
}

SSOResources::Image SSOResources::tintImage(const Image& image, const std::optional<UIColor>& color) {
    // Without a picture or a colour the argument itself comes back, not a copy.
    return image && color ? image->imageWithTintColor(*color) : image;
}

SSOResources::Image SSOResources::iconInSquareFromIcon(const UIImage& icon) {
    const double side = icon.size().width;
    // The width stands for both sides, so the icon should be square. One of 24 points gets a
    // margin of (40 - 24) / 2 = 8 on each side. One of 48 gets -4, and its edges fall outside the
    // sheet.
    const double margin = (iconSquarePoints - side) / 2;
    CGContext sheet({iconSquarePoints, iconSquarePoints}, UIDevice::current().screenScale);
    sheet.drawImage(icon, CGRect({margin, margin}, {side, side}));
    return sheet.image();
}

}  // namespace dulm
