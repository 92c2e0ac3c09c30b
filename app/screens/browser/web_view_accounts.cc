#include "accounts/screens/page_sign_in.h"
#include "accounts/screens/web_view_authorization_handler.h"
#include "accounts/web/page_headers.h"
#include "app/screens/browser/web_view_controller.h"
#include "platform/system/phone_user.h"

namespace dulm {

bool JEUWebViewController::shouldLoadPageWithResponse(JEUWebViewProtocol&, const std::shared_ptr<NSHTTPURLResponse>& response,
                                                      bool isMainFrame) {
    if (!response) return true;
    if (response->statusCode >= 400 && pageBehindSignIn_ && response->URL == signInAddress_) {
        loadAsStranger(pageBehindSignIn_);
        return false;
    }
    if (isSignOutResponse(*response) && handleUserSignOut()) return false;
    const auto args = autoLoginArgs(*response);
    return !args || !handleAutoLogin(*args, isMainFrame ? response->URL : currentURL_, isMainFrame);
}

/// False when the page may show.
bool JEUWebViewController::handleUserSignOut() {
    if (hasAskedWhoGoesOn_) return false;
    hasAskedWhoGoesOn_ = JEUAuthController::chooseAccountAfterWebSignOut(weakly(this, [this] { reload(); }));
    return hasAskedWhoGoesOn_;
}

/// The load was given up for the sign-in, so the page before it shows again, or none at all. Its end, of which the web view may not have
/// told yet, would end the stranger's time, too.
void JEUWebViewController::loadAsStranger(const NSURL& page) {
    mainQueue()->async(weakly(this, [this, page] {
        isStranger_ = true;
        loadURL(page);
    }));
}

bool JEUWebViewController::handleAutoLogin(const std::string& args, const NSURL& page, bool isMainDocument) {
    if (isStranger_ || (!isMainDocument && !JEUAccount::isSignedIn())) return false;
    isSigningIn_ = true;
    signInAddress_ = {};
    pageBehindSignIn_ = page;
    signInToPage(args, weak(this), forSamePerson(this, [this, page](const NSURL& url) {
                     isSigningIn_ = false;
                     if (!url) return loadAsStranger(page);
                     signInAddress_ = url;
                     pageBehindSignIn_ = page;
                     loadURL(url);
                 }));
    return true;
}

/// The web view asks for its page anew by itself, but doesn't know which page a sign-in was for, nor that whoever has just signed out isn't
/// asked to sign in.
void JEUWebViewController::currentAccountDidChange() {
    isSigningIn_ = false;
    if (!isViewLoaded()) return;
    const NSURL shown = pageBehindSignIn_ ? pageBehindSignIn_ : pageInSight();
    const NSURL page = shown ? shown : currentURL_;
    if (!page) return;
    previousURL_ = pageBehindSignIn_ = signInAddress_ = {};
    isStranger_ = !JEUAccount::isSignedIn();
    const auto request = make<NSMutableURLRequest>(page);
    loadRequest(isStranger_ ? proxiedRequest(request) : request);  // by which the older kind knows
}

}  // namespace dulm
