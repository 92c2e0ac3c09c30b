#pragma once
#include "platform/dispatch/process.h"
#include "platform/graphics/image.h"

namespace dulm {

/// The library's texts by number. Each one's key is "SSOAuth" and its name, slips of the pen included.
enum class SSOStringID : int32_t {
    ButtonRemove = 0,
    UnnamedAccount,
    Quemba,
    Select,
    ButtonEdit,
    ErrorMismatchedEmail,
    ButtonSignOut,
    AccountMultipleSelectionHeader,
    ErrorServer,
    IdentityGuest,
    ButtonManage = 10,
    RemoveAccountConfirmationMessage,
    ErrorInternal,
    ButtonManageQuembaAccount,
    ErrorAccountUnknownError,
    MDMError,
    ButtonDone,
    AccountSelectorMutlipleSelectionTitle,
    AddAnotherAccount,
    GuestAccountSwitchMessage,
    AppTransportSecurityErrorMessage = 20,
    LinkLabelLearnMore,
    TitleSignIn,
    ButtonContinueSignInDefault,
    RemoveAccountConfirmationTitle,
    GuestModeSubtitleFormat,
    RemoveAccount,
    ErrorUnableToAddAccount,
    ButtonOK,
    ButtonChooseAnotherAccount,
    RemoveAccountAlertTitle = 30,
    ButtonSkipSignIn,
    ButtonForgetAllIdentites,
    ButtonCancel,
    GuestModeButtonLabel,
    UnknownError,
    ButtonSignOutOfApp,
    RemoveAccountConfirmationMessageAlt,
    RemoveAccountLabelFormat,
    ButtonManageAccount,
    ErrorServerError = 40,
    RemoveAccountConfirmationMessageV3,
    MessageRemovingAccount,
    ErrorKeychain,
    ErrorNetworkError,
    ButtonAddAnotherAccount,
    ButtonSignIn,
    SelectAccount,
    ErrorUnexpectedResponse,
    NoAccountsMessageShort,
    ErrorUnableToSignOut = 50,
    ButtonContinueSignInFullName,
    ButtonManageAccounts,
    ButtonSwitchAccount,
    ButtonGoPrivate,
};

inline constexpr const char* kSSOAccessibilityIdentifierSignInManageButton = "kSSOAccessibilityIdentifierSignInManageButton";
inline constexpr const char* kSSOAccessibilityIdentifierSignInAddAccountButton = "kSSOAccessibilityIdentifierSignInAddAccountButton";
inline constexpr const char* kSSOAccessibilityIdentifierRemoveAccountConfirmationAlert =
    "kSSOAccessibilityIdentifierRemoveAccountConfirmationAlert";
inline constexpr const char* kSSOAccessibilityIdentifierRemoveAccountButton = "kSSOAccessibilityIdentifierRemoveAccountButton";
inline constexpr const char* kSSOAccessibilityIdentifierSignOutButton = "kSSOAccessibilityIdentifierSignOutButton";

/// The texts and pictures of the sign-in library, from its bundle among the resources. May be read on any thread.
class SSOResources : public NSObject {
public:
    using Image = std::shared_ptr<UIImage>;
    static SSOResources& resources() { return shared<SSOResources>(); }
    SSOResources() { setBundleName("SSOAuth"); }

    /// Without a bundle of that name the program's own resources count.
    void setBundleName(const std::string& name);
    const std::string& bundleName() const { return bundleName_; }
    const std::string& fullBundleName() const { return fullBundleName_; }  // "SSOAuth.bundle"; empty when there is none

    std::string stringForID(SSOStringID id) const;  // the key itself where there is no text; raises for an unknown number

    // Null when there is no such picture.
    Image imageWithResourceName(const std::string& name) const;
    Image lighterImageWithResourceName(const std::string& name) const;
    Image checkImage() const { return lighterImageWithResourceName("check"); }
    Image closeImage() const { return imageWithResourceName("close"); }
    Image closeHighlightImage() const { return closeImage(); }
    Image defaultAvatar() const { return imageWithResourceName("default_avatar"); }
    Image dropDownImage() const { return lighterImageWithResourceName("drop_down"); }

    static Image tintImage(const Image& image, const std::optional<UIColor>& color);
    static Image iconInSquareFromIcon(const UIImage& icon);  // in the middle of 40 by 40 points

private:
    std::string bundleName_, fullBundleName_;
};

inline std::string ssoText(SSOStringID id) { return SSOResources::resources().stringForID(id); }

}  // namespace dulm
