#pragma once
#include "accounts/accounts_module.h"
#include "accounts/current_account_manager.h"
#include "fetcher/testing/outcome.h"
#include "foundation/config/hosts.h"
#include "foundation/logging/testing/recorded_log.h"
#include "sso/testing/phone_with_services.h"

namespace dulm {

/// A phone with accounts, for the features that need somebody signed in: `AccountsWorld world; auto account = world.signIn();`
struct AccountsWorld : PhoneWithServices {
    using Modules = std::vector<std::shared_ptr<ServiceModule>>;
    explicit AccountsWorld(uint64_t seed = Simulation::usualSeed, Modules more = {}) : PhoneWithServices(seed), modules(std::move(more)) {
        start();
    }

    void start() {
        log = RecordedLog::install();
        Modules all = modules;
        all.insert(all.begin(), make<JEUAccountsModule>());  // first, so that a test's own bindings count
        BXRServiceLocator::sharedInstance().configureWithModules(all);
        manager();
    }
    /// After `phone->end()` or `phone->kill()`.
    void launchAgain() {
        phone.reset();
        launchProcess();
        start();
    }
    void relaunch() {
        phone->end();
        launchAgain();
    }

    static JEUCurrentAccountManager& manager() { return *serviceInstance<JEUCurrentAccountManager>(); }
    static JEUAccountsController& controller() { return *serviceInstance<JEUAccountsController>(); }
    static JEUAuthService& authService() { return *serviceInstance<JEUAuthService>(); }
    static SSOIdentity::Ref identityOf(const services::User& user) { return JEUAuthService::identityWithID(user.id); }

    /// Through the page, unless the phone knows the user already.
    JEUAccount::Ref signIn(const services::User& user = services::sampleUser()) {
        if (!identityOf(user)) PhoneWithServices::signIn(*authService().ssoService, user);
        manager().updateCurrentAccountWithIdentity(identityOf(user), JEUAccountSource::Tests);
        run();
        return JEUAccount::currentAccount();
    }

    /// Any signed request: its answer holds the address of the user whose token it bore.
    static std::string whoAmIURL() { return hosts::https(hosts::apis, "/vorn/v2whitelisted/people/me?fields=whoami"); }
    static std::shared_ptr<Outcome> askWhoAmI(const JEUAccount::Authorizer& authorizer) {
        const auto fetcher = BVKSessionFetcher::fetcherWithURLString(whoAmIURL());
        fetcher->setAuthorizer(authorizer);
        return beginFetch(fetcher);
    }

    const Modules modules;
    std::shared_ptr<RecordedLog> log;
};

}  // namespace dulm
