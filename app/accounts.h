#pragma once
#include "watch_link/data/data_item_storage.h"

namespace dulm {

/// Tells the link for whom it stores data items.
class BXEQuembaUserIdentity : public NSObject, public BXRUserIdentity {
public:
    std::string currentAccountUserID() override;
};

/// Once the services are bound, on the main thread: reads the accounts, brings an older version's up to date, and signs out a current
/// one whose identity has gone.
void startAccounts();

}  // namespace dulm
