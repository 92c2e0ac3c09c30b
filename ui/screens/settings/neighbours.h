#pragma once
#include "platform/base/result.h"
#include "platform/ui/navigation/navigation_controller.h"

namespace dulm {

/// Signing in, and agreeing to the assistant's cards: screens that aren't built yet. The settings find them through the service locator,
/// and do without while nobody has bound them. Whoever builds them calls them directly, and takes this interface out of here. Main thread.
class JEUSettingsSignIn {
public:
    using Done = std::function<void(const NSError&)>;
    virtual ~JEUSettingsSignIn() = default;
    /// Calls back once the current account is signed in: at once, or after the sign-in screens, which the host has in its navigation.
    virtual void performAuthenticatedBlock(const std::shared_ptr<UIViewController>& host, Done done) = 0;
    virtual void startSwitchAccount(const std::shared_ptr<UIViewController>& host, Done done) = 0;
    virtual void showConsentOver(const std::shared_ptr<UINavigationController>& screens) = 0;  // until the user has answered
};

}  // namespace dulm
