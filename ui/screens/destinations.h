#pragma once
#include "platform/ui/view_controller.h"

namespace dulm {

// The screens to which the home screen leads, and which aren't built yet. It finds them through the service locator, and has no button for
// one that nobody has bound. Whoever builds one calls it directly, and takes its interface out of here.

class JEUSettingsScreens {
public:
    virtual ~JEUSettingsScreens() = default;
    virtual void showSettingsInViewController(UIViewController& presenter) = 0;
    virtual void showLocationLearnMoreInViewController(UIViewController& presenter) = 0;
};

}  // namespace dulm
