#include "accounts/screens/page_sign_in.h"

#include "accounts/screens/auth_controller.h"
#include "foundation/logging/log.h"

namespace dulm {

using LoadPage = std::function<void(const NSURL& url)>;

static void signInCurrentAccountToPage(const std::string& args, const LoadPage& load) {
    const auto account = JEUAccount::currentAccount();
    if (!account) return load({});
    JEUAuthController::fetchJoinSessionURLWithAutoLoginArgs(args, [=](const Result<NSURL>& url) {
        if (account != JEUAccount::currentAccount()) return signInCurrentAccountToPage(args, load);
        if (!url) logError("Error requesting JoinSession URL: %@", url.error());
        load(url.valueOr({}));
    });
}

void signInToPage(const std::string& args, std::weak_ptr<JEUAuthInterfaceDelegate> screens, LoadPage load) {
    mainQueue()->async([=] {
        if (JEUAccount::isSignedIn()) return signInCurrentAccountToPage(args, load);
        const auto controller = make<JEUAuthController>();
        controller->setInterfaceDelegate(screens);
        controller->performAuthenticatedBlock([=](const NSError&) { signInCurrentAccountToPage(args, load); });
    });
}

}  // namespace dulm
