/*
 * Brings the app back to a fresh state through a chain of jobs, each started by the one before it.
 * Dialogs and screens close first, then accounts and identities go, then stored settings and
 * passwords, and only then are the caller's reset and a new home screen due. The jobs are written
 * last to first because each is handed its successor. Steps continue through the main queue, so
 * resetToFactoryDefaults returns long before the work is done.
 */
#include "accounts/accounts_controller.h"
#include "accounts/auth_service.h"
#include "accounts/web/web_pages_owner.h"
#include "app/application_delegate.h"
#include "app/screens/home_page.h"
#include "app/screens/settings/abstract_settings.h"
#include "foundation/categories/delayed_block.h"
#include "foundation/config/preference_keys.h"
#include "platform/storage/keychain.h"
#include "platform/storage/user_defaults.h"

namespace dulm {

constexpr Duration resetPause = 1s;  // for dialogs to go, and for the home screen to come

Dictionary BXEApplicationDelegate::TestingDefaultsToSet() {
    return {{"kJEUDidShowPirnadeSpeakerTipKey", true}, {kJEUPrefDebugVeyRunOptInOnLaunch, true}};
}

void BXEApplicationDelegate::resetToFactoryDefaults(Job reset, Job completion) {
    const Job beginAnew = weakly(this, [this, reset, completion] {
        // The caller's reset runs after the wipe, so what it stores survives, and before the home
        // screen is built, so that screen can already see it.
        if (reset) reset();
        window()->setRootViewController(make<BXEHomePageController>());
        if (completion) PerformBlockAfterDelay(completion, resetPause);
    });
    const Job cleanUp = weakly(this, [this, beginAnew] { resetCleanup(beginAnew); });
    const Job forgetIdentities = weakly(this, [this, cleanUp] { resetForgetIdentities(cleanUp); });
    const Job closeScreens = weakly(this, [this, forgetIdentities] {
        if (const auto settings = JEUAbstractSettingsViewController::displayedRootController()) settings->hideSettingsAnimated(false);
        resetDismissModalViewControllers(forgetIdentities);
    });
    dismissQuembaKitModals();
    PerformBlockAfterDelay(closeScreens, resetPause);
}

void BXEApplicationDelegate::resetDismissModalViewControllers(Job completion) {
    // With or without a screen to dismiss, the next step is queued rather than called directly.
    const Job goOn = [completion] { mainQueue()->async(completion); };
    const auto root = window()->rootViewController();
    if (!root || !root->presentedViewController()) return goOn();
    root->dismissViewControllerAnimated(false, goOn);
}

void BXEApplicationDelegate::resetForgetIdentities(Job completion) {
    serviceInstance<JEUAccountsController>()->removeAllAccountDataWithSource(JEUAccountSource::Tests);
    const auto service = serviceInstance<JEUAuthService>();
    const auto identities = service->identities();
    // The extra one stands for the loop itself: with two identities the count starts at 3 and
    // can't reach 0 before both are requested, even if answers come at once. With none it starts
    // at 1 and the last line finishes the step. Errors count as finished, so a failure doesn't
    // stall the reset.
    const auto unfinished = std::make_shared<std::atomic<size_t>>(identities.size() + 1);
    const auto finishOne = [unfinished, completion](const NSError&) {
        if (--*unfinished == 0) mainQueue()->async(completion);
    };
    for (const auto& [id, identity] : identities) service->forgetIdentity(identity, finishOne);
    finishOne({});
}

void BXEApplicationDelegate::resetCleanup(Job completion) {
    NSUserDefaults& defaults = NSUserDefaults::standardUserDefaults();
    defaults.removeAllObjects();
    // Must follow the removal, which would otherwise take these values too.
    for (const auto& [key, value] : TestingDefaultsToSet()) defaults.setObject(value, key);
    defaults.synchronize();
    SecItemDelete({{kSecClass, kSecClassGenericPassword}});  // this phone's keychain holds no other class
    JEUWebPagesOwner::owner().becomes("");
    mainQueue()->async(completion);
}

}  // namespace dulm
