#pragma once
#include "accounts/neighbours.h"

namespace dulm {

/// Puts the accounts' questions to the user, in the kit's alerts. Main thread.
class JEUAccountAlerts : public NSObject, public JEUAccountDialogs {
public:
    void show(Confirmation confirmation) override;
};

}  // namespace dulm
