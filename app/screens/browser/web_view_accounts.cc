#include "accounts/web/page_headers.h"
#include "app/screens/browser/web_view_controller.h"
#include "foundation/logging/logger.h"

namespace dulm {

bool JEUWebViewController::shouldLoadPageWithResponse(JEUWebViewProtocol&, const std::shared_ptr<NSHTTPURLResponse>& response,
                                                      bool isMainFrame) {
    if (!response) return true;
    if (isSignOutResponse(*response) && handleUserSignOut()) return false;
    const auto args = autoLoginArgs(*response);
    return !args || !handleAutoLogin(*args, isMainFrame ? response->URL : currentURL_, isMainFrame);
}

bool JEUWebViewController::handleUserSignOut() {
    return JEUAuthController::chooseAccountAfterWebSignOut(weakly(this, [this] { reload(); }));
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
    if (isStranger_) return false;
    if (JEUAccount::currentAccount()) {
        const auto load = [this, page](const Result<NSURL>& url) {
            if (url) return loadURL(*url);
            logError("Error requesting JoinSession URL: %@", url.error());
            loadAsStranger(page);
        };
        JEUAuthController::fetchJoinSessionURLWithAutoLoginArgs(args, weakly(this, load));
        return true;
    }
    if (!isMainDocument) return false;
    const auto goOn = [this, args, page](const NSError&) {
        if (JEUAccount::currentAccount())
            handleAutoLogin(args, page, true);
        else
            loadAsStranger(page);
    };
    mainQueue()->async(weakly(this, [this, goOn] {
        auth_ = make<JEUAuthController>();
        auth_->setInterfaceDelegate(weak(this));
        auth_->performAuthenticatedBlock(weakly(this, goOn));
    }));
    return true;
}

}  // namespace dulm
