/*
 * Builds the kit's sheets, navigation controllers and bar buttons with the application's settings.
 * For sheets, the choice between popover and bottom sheet is made twice, once at creation and once
 * at showing, and both ask DeviceIsTablet, so the two device-aware functions belong together.
 */
#include "ui/framework/kit_additions/shortcuts.h"

#include "platform/text/strings_table.h"
#include "ui/framework/base/colors.h"
#include "ui/kit/dialogs/popovers/popover_action_sheet.h"

namespace dulm {

std::shared_ptr<FUEActionSheet> deviceAwareActionSheet() {
    if (DeviceIsTablet()) return make<FUEPopoverActionSheet>();
    return FUEActionSheet::actionSheet();
}

void deviceAwareShowPointingAtView(FUEActionSheet& sheet, const std::shared_ptr<UIView>& view, CGSize withOffset,
                                   unsigned arrowDirections) {
    // The view, the offset and the directions matter only here; the other way of showing ignores
    // them.
    if (DeviceIsTablet()) return sheet.showPointingAtView(view, withOffset, arrowDirections);
    sheet.showWithCancelButton(true);
}

static std::shared_ptr<FUEActionSheet> withButtonDividers(std::shared_ptr<FUEActionSheet> sheet) {
    sheet->dialogView()->shouldDrawButtonDividers = true;
    return sheet;
}

// Skips the check for a tablet, so this sheet is the plain kind on every device.
std::shared_ptr<FUEActionSheet> jeu_actionSheet() { return withButtonDividers(FUEActionSheet::actionSheet()); }
std::shared_ptr<FUEActionSheet> jeu_deviceAwareActionSheet() { return withButtonDividers(deviceAwareActionSheet()); }

FUENavigationStyleRef jeu_navigationStyle() {
    const auto style = FUENavigationStyle::defaultStyle();
    style->headerBackgroundColor = jeu_modalHeaderColor();
    style->statusBarBackgroundColor = std::nullopt;
    return style;
}

std::shared_ptr<FUENavigationController> jeu_navigationControllerWithRootViewController(std::shared_ptr<UIViewController> root) {
    return make<FUENavigationController>(std::move(root), jeu_navigationStyle());
}

std::optional<std::string> titleForButtonType(int32_t type) {
    switch (type) {
        case FUEBarButtonTypeDone:
            return localizedStringForKey("DONE", "Done");
        case FUEBarButtonTypeCancel:
            return localizedStringForKey("Cancel", "Cancel");
        case FUEBarButtonTypeEdit:
            return localizedStringForKey("Edit", "Edit");
        // Callers may pass any number, since the type is a plain int32_t; an unknown one gets no
        // title instead of a wrong one.
        default:
            return std::nullopt;
    }
}

std::shared_ptr<FUEUIBarButtonItem> barButtonWithType(int32_t type, std::optional<UIAction> action) {
    const auto title = titleForButtonType(type);
    // A type without a title, such as 7, still gives a working button, with empty text and no
    // accessibility label.
    const auto item = make<FUEUIBarButtonItem>(title.value_or(""), UIBarButtonItemStylePlain, std::move(action));
    item->setAccessibilityLabel(title);
    item->setTitleTextAttributes(TextAttributes{.foregroundColor = UIColor::whiteColor()}, UIControlStateHighlighted);
    return item;
}

}  // namespace dulm
