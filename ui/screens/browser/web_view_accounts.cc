/*
 * Answers the page's wish for a signed-in user by giving up the load in progress and starting
 * another. shouldLoadPageWithResponse looks for a sign-out first, then for auto-login arguments;
 * false means that another load or a sign-in takes this one's place. Failed attempts end in
 * loadAsStranger, whose flag lets the reloaded page through, though it asks again.
 */
#include "accounts/web/page_headers.h"
#include "foundation/logging/logger.h"
#include "ui/screens/browser/web_view_controller.h"

namespace dulm {

bool JEUWebViewController::shouldLoadPageWithResponse(JEUWebViewProtocol&, const std::shared_ptr<NSHTTPURLResponse>& response,
                                                      bool isMainFrame) {
    if (!response) return true;
    if (isSignOutResponse(*response) && handleUserSignOut()) return false;
    const auto args = autoLoginArgs(*response);
    return !args || !handleAutoLogin(*args, isMainFrame);
}

bool JEUWebViewController::handleUserSignOut() {
    return JEUAuthController::chooseAccountAfterWebSignOut(weakly(this, [this] { reload(); }));
}

/// The load was given up for the sign-in, and without this there would be no page at all.
void JEUWebViewController::loadAsStranger() {
    isStranger_ = true;
    loadURL(currentURL_);
}

bool JEUWebViewController::handleAutoLogin(const std::string& args, bool isMainDocument) {
    // Cleared as it is read, so it excuses one response; without it a failed sign-in would be
    // tried again without end.
    if (std::exchange(isStranger_, false)) return false;
    if (JEUAccount::currentAccount()) {
        const auto load = [this](const Result<NSURL>& url) {
            if (url) return loadURL(*url);
            logError("Error requesting JoinSession URL: %@", url.error());
            loadAsStranger();
        };
        JEUAuthController::fetchJoinSessionURLWithAutoLoginArgs(args, weakly(this, load));
        return true;
    }
    if (!isMainDocument) return false;
    // The account decides here, not the error: with one, the same arguments go round again and now
    // take the branch above.
    const auto goOn = [this, args](const NSError&) { JEUAccount::currentAccount() ? void(handleAutoLogin(args, true)) : loadAsStranger(); };
    mainQueue()->async(weakly(this, [this, goOn] {
        auth_ = make<JEUAuthController>();
        auth_->setInterfaceDelegate(weak(this));
        auth_->performAuthenticatedBlock(weakly(this, goOn));
    }));
    return true;
}

}  // namespace dulm
