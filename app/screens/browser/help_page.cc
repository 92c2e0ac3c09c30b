/*
 * Wraps an account-aware web page in a navigation controller with a Done button, and picks the way
 * of presenting it by device.
 */
#include "app/screens/browser/help_page.h"

#include "accounts/screens/account_web_view_controller.h"
#include "foundation/categories/device_metrics.h"
#include "ui/framework/kit_additions/shortcuts.h"

namespace dulm {

std::shared_ptr<FUENavigationController> bxe_webViewControllerWithURL(const NSURL& url) {
    constexpr int64_t minimumAge = 17;
    const auto page = make<JEUAccountWebViewController>(url);
    page->setToolbarStyle(FUEWebViewController::ToolbarStyleWhenNeeded);
    page->setMinimumAgeForURLs(minimumAge);
    // The page owns this button through its navigation item, so the action holds a plain pointer;
    // a shared one would make a cycle.
    page->navigationItem()->setRightBarButtonItem(
        barButtonWithType(FUEBarButtonTypeDone, UIAction(page.get(), [page = page.get()] { page->close(); })));
    auto navigation = make<FUENavigationController>(page, FUENavigationStyle::defaultStyle());
    navigation->setModalPresentationStyle(DeviceIsTablet() ? UIModalPresentationFormSheet : UIModalPresentationCustom);
    // UIKit asks a controller that isn't presented full screen about the status bar only if this
    // is set.
    navigation->modalPresentationCapturesStatusBarAppearance = !DeviceIsTablet();
    return navigation;
}

}  // namespace dulm
