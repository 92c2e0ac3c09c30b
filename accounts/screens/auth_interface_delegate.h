#pragma once
#include "platform/ui/navigation/navigation_controller.h"

namespace dulm {

/// The screen that wants somebody signed in says where the sign-in's screens go. All of it is optional. Main thread.
class JEUAuthInterfaceDelegate {
public:
    virtual ~JEUAuthInterfaceDelegate() = default;
    virtual std::shared_ptr<UINavigationController> authNavigationController() { return nullptr; }  // null: one of their own is presented
    virtual std::shared_ptr<UIViewController> presentingViewControllerForSSOController() { return nullptr; }
    /// Takes the screens away at the end, and answers true; false: whoever has presented them does.
    virtual bool dismissAuthViewControllers() { return false; }
    virtual bool shouldDisplayCloseButtonForAuth() { return true; }
    virtual bool shouldRequireSignIn() { return false; }                               // else one may go on without an account
    virtual std::optional<bool> shouldShowVeyConsentScreen() { return std::nullopt; }  // none: unless the account has seen it
};

}  // namespace dulm
