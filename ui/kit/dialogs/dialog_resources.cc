/*
 * Looks up the texts and pictures of dialogs in one resource bundle, either by name or by a
 * position in one of two tables. Nothing is kept here between calls, so each call asks the shared
 * resources again. A text that isn't found becomes an empty string.
 */
#include "ui/kit/dialogs/dialog_resources.h"

#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/resources.h"

namespace dulm {

constexpr const char* dialogsBundle = "QuembaKitDialogs.bundle";
// The position is the id that dialogStringForId takes. The header's helpers hold 1, 2, 4 and 6 as
// literals, so a new key belongs at the end.
constexpr std::array dialogStringKeys = {"QuembaKitDialogsCancelAction",
                                         "CancelAction",
                                         "QuembaKitDialogsAccessibilityAlertAnnouncement",
                                         "QuembaKitDialogsTryAgainAction",
                                         "AcknowledgeAction",
                                         "QuembaKitDialogsAcknowledgeAction",
                                         "TryAgainAction"};
// Indexed by FUEPopoverEdge, so the rows must keep its order: FUEPopoverEdgeRight is 3 and finds
// "right" and "arrow_right".
constexpr struct {
    const char *plain, *withArrow;
} popoverImageNames[] = {
    {"corner_top_left", nullptr},     {"top", "arrow_top"},       {"corner_top_right", nullptr},   {"right", "arrow_right"},
    {"corner_bottom_right", nullptr}, {"bottom", "arrow_bottom"}, {"corner_bottom_left", nullptr}, {"left", "arrow_left"}};

std::string dialogStringForId(size_t stringId) {
    // An id of 7 or more makes at() throw std::out_of_range.
    return FUEResources::sharedInstance().stringForKey(dialogStringKeys.at(stringId), dialogsBundle).value_or("");
}

std::shared_ptr<UIImage> dialogImageWithResourceName(const std::string& name) {
    return FUEResources::sharedInstance().imageWithResourceName(name, dialogsBundle);
}

static std::shared_ptr<UIImage> dialogImageInReadingDirection(const std::string& name) {
    const auto image = dialogImageWithResourceName(name);
    // The null test comes first because the flip dereferences the picture; a null one is passed on
    // as it is.
    return image && FUEIsRTLLayout() ? FUEImageFlippedForRTL(*image) : image;
}

std::shared_ptr<UIImage> dialogMessageImage() { return dialogImageInReadingDirection("ic_message"); }
std::shared_ptr<UIImage> dialogSendFeedbackIconImage() { return dialogImageInReadingDirection("ic_comment"); }

std::shared_ptr<UIImage> dialogPopoverImageForEdge(FUEPopoverEdge edge) {
    // FUEPopoverEdgeNone is 8, the length of the table, and so gives null. A negative value
    // becomes huge as a size_t and gives null too.
    return size_t(edge) < std::size(popoverImageNames) ? dialogImageWithResourceName(popoverImageNames[edge].plain) : nullptr;
}

std::shared_ptr<UIImage> dialogPopoverArrowImageForEdge(FUEPopoverEdge edge) {
    const char* name = size_t(edge) < std::size(popoverImageNames) ? popoverImageNames[edge].withArrow : nullptr;
    // Corners have no arrow name, and a std::string must not be built from a null pointer.
    return name ? dialogImageWithResourceName(name) : nullptr;
}

}  // namespace dulm
