#pragma once
#include "foundation/config/service_locator.h"

namespace dulm {

/// Makes the sign-in service and binds the accounts' single instances. Whoever uses accounts configures the locator with it, on the main
/// thread, before any other thread uses the keychain.
class JEUAccountsModule : public ServiceModule {
public:
    void configure() override;
};

}  // namespace dulm
