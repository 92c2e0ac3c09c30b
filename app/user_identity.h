#pragma once
#include "accounts/account.h"
#include "watch_link/data/data_item_storage.h"

namespace dulm {

/// Tells the link whose phone this is.
class BXEQuembaUserIdentity : public NSObject, public BXRUserIdentity {
public:
    std::string currentAccountUserID() override {
        const auto account = JEUAccount::currentAccount();
        return account ? account->identityUserID() : "";
    }
};

}  // namespace dulm
