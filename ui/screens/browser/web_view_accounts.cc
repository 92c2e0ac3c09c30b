#include "accounts/account.h"
#include "accounts/web/page_headers.h"
#include "accounts/web/private_data_manager.h"
#include "foundation/config/service_locator.h"
#include "foundation/logging/logger.h"
#include "platform/system/notification_center.h"
#include "ui/screens/browser/neighbours.h"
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
    constexpr int64_t fromWebView = 3;
    const auto account = JEUAccount::currentAccount();
    const auto signIn = serviceForProtocol<JEUBrowserSignIn>();
    if (!account || !signIn) return false;
    const auto hasChosen = [this, account] {
        if (JEUAccount::currentAccount() != account) return;
        reload();
        NSNotificationCenter::defaultCenter().post(kJEUCurrentAccountAuthCookiesRemoved);
    };
    signIn->startSwitchAccount(fromWebView, Job(weakly(this, hasChosen)));
    return true;
}

bool JEUWebViewController::handleAutoLogin(const std::string& args, bool isMainDocument) {
    const auto signIn = serviceForProtocol<JEUBrowserSignIn>();
    if (!signIn) return false;
    if (JEUAccount::currentAccount()) {
        signIn->fetchJoinSessionURL(args, weakly(this, [this](const Result<NSURL>& url) {
                                        if (url)
                                            loadURL(*url);
                                        else
                                            logError("Error requesting JoinSession URL: %@", url.error());
                                    }));
        return true;
    }
    if (!isMainDocument) return false;
    mainQueue()->async(weakly(this, [this, args, signIn] {
        signIn->performAuthenticatedBlock(strong(this), Job(weakly(this, [this, args] {
                                              if (JEUAccount::currentAccount()) handleAutoLogin(args, true);
                                          })));
    }));
    return true;
}

}  // namespace dulm
