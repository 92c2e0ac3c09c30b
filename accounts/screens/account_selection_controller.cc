/*
 * Takes the auth service's identities once, at construction, and treats the first as the
 * suggestion from which view, photo and sign-in all start. The photo comes from the profile
 * source's cache or else from a fetch. Choosing the suggestion makes it the current account;
 * without a usable one, the same call goes on to the sign-in screens.
 */
#include "accounts/screens/account_selection_controller.h"

#include "platform/text/strings_table.h"
#include "sso/profile_source.h"

namespace dulm {

using Selection = JEUAccountSelectionController;

Selection::JEUAccountSelectionController()
    : authService_(serviceInstance<JEUAuthService>()),
      authInterfaceController_(make<JEUAuthInterfaceController>()),
      currentAccountManager_(serviceInstance<JEUCurrentAccountManager>()) {
    for (const auto& [userID, identity] : authService_->identities()) identities_.push_back(identity);
}

std::string Selection::accountSelectionLauncherAccessibilityLabel() {
    return localizedStringForKey("VOICEOVER_ACCOUNT_SELECT_BUTTON", "Select a different account", "Accessible");
}

std::shared_ptr<JEUAccountView> Selection::suggestedAccountView() {
    if (!suggestedAccountView_ && suggestedIdentity()) suggestedAccountView_ = JEUAccountView::accountViewForIdentity(suggestedIdentity());
    return suggestedAccountView_;
}

Selection::Image Selection::cachedSuggestedAccountPhoto() const {
    const auto identity = suggestedIdentity();
    return identity ? authService_->profileSource().cachedProfileImageForIdentity(*identity) : nullptr;
}

void Selection::fetchSuggestedAccountPhotoWithCompletion(std::function<void(const Image&, const NSError&)> completion) {
    const auto cached = cachedSuggestedAccountPhoto();
    // Answers before returning when the photo is cached or nobody is suggested; in the latter case
    // the image is null and there is no error.
    if (cached || !suggestedIdentity()) return completion(cached, {});
    authService_->profileSource().fetchProfileForIdentity(
        suggestedIdentity(), false, [completion = std::move(completion)](const Result<SSOProfile>& profile) {
            completion(profile ? (*profile)["_image"].object<UIImage>() : nullptr, profile.error());
        });
}

void Selection::selectSuggestedAccountWithCallback(Job callback) {
    const auto identity = suggestedIdentity();
    // The list may be older than the service's knowledge, so the identity is checked again before
    // it is used.
    if (!identity || !authService_->isValidIdentityID(identity->userID())) return selectAlternateAccountWithCallback(std::move(callback));
    currentAccountManager_->updateCurrentAccountWithIdentity(identity, JEUAccountSource::AccountPrompt, std::move(callback));
}

void Selection::selectAlternateAccountWithCallback(Job callback) {
    // The error is not passed on: the caller learns only that the sign-in has ended. An empty
    // callback is allowed.
    authInterfaceController_->startSignInWithSource(JEUAccountSource::AccountPrompt, [callback = std::move(callback)](const NSError&) {
        if (callback) callback();
    });
}

}  // namespace dulm
