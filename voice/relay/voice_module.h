#pragma once
#include "foundation/config/service_locator.h"

namespace dulm {

/// All of this folder's services: the search domain, and what the link, the accounts and the notifications ask of the search. It needs
/// JEUAccountsModule beside it.
class JEUVoiceModule : public ServiceModule {
public:
    void configure() override;
};

/// Once the current account is known: from then on a token lies ready for the watch's first query.
void startListeningToQueries();

}  // namespace dulm
