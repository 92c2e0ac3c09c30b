#pragma once
#include "platform/url/url.h"
#include "ui/kit/navigation/navigation_controller.h"

namespace dulm {

/// A page of the maker's that explains something, ready to be presented; it has a button to close it. Main thread.
std::shared_ptr<FUENavigationController> bxe_webViewControllerWithURL(const NSURL& url);

}  // namespace dulm
