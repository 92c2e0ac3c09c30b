/*
 * Registers the account services, joining the shared keychain group before the sign-in service is
 * built from the same configuration object that is bound.
 */
#include "accounts/accounts_module.h"

#include "accounts/current_account_manager.h"
#include "sso/keychain.h"

namespace dulm {

void JEUAccountsModule::configure() {
    SSOKeychain::joinSharedAccessGroup();
    const auto configuration = make<JEUAuthConfiguration>();
    bindSingleton<JEUAccountsController>();
    bindSingleton<JEUCurrentAccountManager>();
    bindObject(configuration);
    bindObject(make<JEUAuthService>(make<SSOService>(configuration)));
}

}  // namespace dulm
