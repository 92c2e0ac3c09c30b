#pragma once
#include "foundation/config/service_locator.h"

namespace dulm {

/// All of this folder's services: the search domain, and what the link, the accounts and the notifications ask of the search. It needs
/// JEUAccountsModule beside it.
class JEUVoiceModule : public ServiceModule {
public:
    void configure() override;
};

/// Once the current account is known: the token that the watch's first query needs is then fetched before it comes.
void startListeningToQueries();

}  // namespace dulm
