#pragma once
#include "accounts/oauth2/errors.h"
#include "platform/ui/view_controller.h"

namespace dulm {

/// What pages need of the sign-in screens. Nobody has built it yet: until somebody binds one in the service locator, pages that ask for a
/// sign-in show as they are. Whoever builds it calls it directly, and takes this out of here. Main thread.
class JEUBrowserSignIn {
public:
    virtual ~JEUBrowserSignIn() = default;
    virtual void startSwitchAccount(int64_t source, Job callback) = 0;
    /// An address that signs the current account in, once, and leads on to the page that had asked.
    virtual void fetchJoinSessionURL(const std::string& autoLoginArgs, ResultCallback<NSURL> callback) = 0;
    /// Runs the block when somebody is signed in; before that it may show screens on top of that one.
    virtual void performAuthenticatedBlock(const std::shared_ptr<UIViewController>& onTopOf, Job block) = 0;
};

}  // namespace dulm
