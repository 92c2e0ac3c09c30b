#pragma once
#include "sso/service.h"

namespace dulm {

class UIViewController;

/// Signs in on a page of the system's browser, which comes back through the callback address. An application that has one registers it;
/// without one such a sign-in is cancelled.
class SSOSafariSignInDelegate {
public:
    using Maker = std::function<std::shared_ptr<SSOSafariSignInDelegate>()>;
    static void registerMaker(Maker maker);
    static std::shared_ptr<SSOSafariSignInDelegate> makeRegistered();  // null without one

    virtual ~SSOSafariSignInDelegate() = default;
    /// The callback hears when the user closes the page.
    virtual std::shared_ptr<UIViewController> signInViewControllerWithAuthURL(const NSURL& url, ErrorCallback cancellation) = 0;
    virtual void signInViewControllerWillBeDismissed() = 0;
};

/// One sign-in, from the question for advice until its screens are gone.
struct SSOSignInContext {
    bool showsCancelButton = false;
    SSOServiceSignInUIDelegate::ResultHandler signInCallback;  // does something only once
    std::shared_ptr<UIViewController> signInViewController;    // once there is a page
    std::shared_ptr<SSOSafariSignInDelegate> safariSignInDelegate;
};

}  // namespace dulm
