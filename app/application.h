#pragma once
#include "platform/system/application.h"

namespace dulm {

/// The application object: knows that a tablet makes no calls, and counts where the user leaves to.
class BXEApplication : public UIApplication {
public:
    bool canOpenURL(const std::string& url) const override;
    bool openURL(const std::string& url) override;
};

}  // namespace dulm
