#pragma once
#include "platform/graphics/image.h"
#include "platform/ui/accessibility.h"

namespace dulm {

enum FUEDialogActionStyle : int32_t {
    FUEDialogActionStyleDefault = 0,
    FUEDialogActionStyleCancel = 1,  // first in a row, last in a list
    FUEDialogActionStyleCustomButton = 2,
    FUEDialogActionStyleSheet = 3,  // looks like the default
    FUEDialogActionStyleDestructive = 4
};

/// The button with this identifier closes a modal view as a cancel, whatever its style.
inline constexpr const char* FUEDialogViewCancelButtonAutomationIdentifier = "FUEDialogViewCancelButtonAutomationIdentifier";
inline constexpr const char* FUEDialogViewAcknowledgeButtonAutomationIdentifier = "FUEDialogViewAcknowledgeButtonAutomationIdentifier";
inline constexpr const char* FUEDialogViewTryAgainButtonAutomationIdentifier = "FUEDialogViewTryAgainButtonAutomationIdentifier";
inline constexpr const char* FUEDialogViewCheckboxAutomationIdentifier = "FUEDialogViewCheckboxAutomationIdentifier";

/// All that can be said about a button of a dialog: `{.title = "Print", .iconImage = dialogPrintImage(), .block = print}`.
struct FUEModalViewAction {
    std::string title;
    std::shared_ptr<UIImage> iconImage;
    FUEDialogActionStyle style = FUEDialogActionStyleDefault;
    std::string automationIdentifier;
    uint64_t traits = UIAccessibilityTraitNone;  // beside those of any button
    UIEdgeInsets insets;                         // likewise
    bool showHorizontalDivider = true;           // above it, in a dialog that draws dividers
    Job block;
};

}  // namespace dulm
