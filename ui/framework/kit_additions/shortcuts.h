#pragma once
#include "ui/kit/core/bar_button_item.h"
#include "ui/kit/dialogs/action_sheet.h"
#include "ui/kit/navigation/navigation_controller.h"

namespace dulm {

// The kit's sheets, bars and buttons, as the application likes them. Main thread.

/// On a tablet it lies in a popover that points at the view; elsewhere it comes from the bottom, with a cancel button.
std::shared_ptr<FUEActionSheet> deviceAwareActionSheet();
void deviceAwareShowPointingAtView(FUEActionSheet& sheet, const std::shared_ptr<UIView>& view, CGSize withOffset, unsigned arrowDirections);
inline void deviceAwareShowPointingAtView(FUEActionSheet& sheet, const std::shared_ptr<UIView>& view, unsigned arrowDirections) {
    deviceAwareShowPointingAtView(sheet, view, {}, arrowDirections);
}

// With dividers between their buttons
std::shared_ptr<FUEActionSheet> jeu_actionSheet();
std::shared_ptr<FUEActionSheet> jeu_deviceAwareActionSheet();

// With a blue header
FUENavigationStyleRef jeu_navigationStyle();
std::shared_ptr<FUENavigationController> jeu_navigationControllerWithRootViewController(std::shared_ptr<UIViewController> root);

enum FUEBarButtonType : int32_t { FUEBarButtonTypeDone, FUEBarButtonTypeCancel, FUEBarButtonTypeEdit };
std::optional<std::string> titleForButtonType(int32_t type);  // none for any other number
std::shared_ptr<FUEUIBarButtonItem> barButtonWithType(int32_t type, std::optional<UIAction> action);

}  // namespace dulm
