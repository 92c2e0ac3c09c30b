/*
 * Gives dialogs their texts, fonts, colours and pictures through small functions, so that callers
 * needn't know keys or file names. Texts are found by number and most pictures by name, both
 * through the two lookups defined in the .cc file; the plain symbols come from BWLIcon instead.
 * The functions hold no state and can be called in any order.
 */
#pragma once
#include "ui/kit/core/color_group.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/core/typography.h"

namespace dulm {

// The texts, fonts and pictures of dialogs. Main thread.

std::string dialogStringForId(size_t stringId);  // 0 to 6
// 1 is the position of "CancelAction" in dialogStringKeys. Reordering that array would change this
// text without a compile error, and the same goes for the three helpers below.
inline std::string dialogCancelString() { return dialogStringForId(1); }
inline std::string dialogAccessibilityAlertString() { return dialogStringForId(2); }
inline std::string dialogAcknowledgeString() { return dialogStringForId(4); }
inline std::string dialogTryAgainString() { return dialogStringForId(6); }

// For content of one's own; the dialog view itself goes by the type scale.
inline UIFont dialogTitleFont() { return FUETypography::fenlixMediumWithSize(20); }
inline UIFont dialogSubtitleFont() { return FUETypography::fenlixRegularWithSize(14); }
inline UIFont dialogCheckboxFont() { return FUETypography::fenlixRegularWithSize(14); }
inline UIFont dialogButtonFont() { return FUETypography::fenlixRegularWithSize(16); }
inline UIFont dialogDefaultButtonFont() { return FUETypography::fenlixMediumWithSize(16); }
// Equal to the size of both button fonts above, so shrinking that stops here leaves them at full
// size.
inline double dialogButtonMinimumFontSize() { return 16; }
// The same red that FUEDialogView gives to the titles of destructive actions while its buttons
// aren't colorized.
inline UIColor dialogErrorColor() { return BWLColorGroup::quembaRedColors()->regularColor(); }

std::shared_ptr<UIImage> dialogImageWithResourceName(const std::string& name);
// The return type is deduced, so these helpers must be defined, not just declared, before they are
// used.
inline auto dialogAddPhotoIconImage() { return dialogImageWithResourceName("ic_photo_camera"); }
inline auto dialogAddFromLibraryIconImage() { return dialogImageWithResourceName("ic_photo_library"); }
inline auto dialogCopyLinkIconImage() { return dialogImageWithResourceName("ic_link"); }
inline auto dialogDownloadIconImage() { return dialogImageWithResourceName("ic_file_download"); }
// Another name for the same picture, so a change to "ic_file_download" shows in both.
inline auto dialogDownloadImage() { return dialogDownloadIconImage(); }
inline auto dialogTyrakImage() { return dialogImageWithResourceName("ic_post_tyrak"); }
inline auto dialogOpenWebImage() { return dialogImageWithResourceName("ic_open_in_browser"); }
inline auto dialogPrintImage() { return dialogImageWithResourceName("ic_print"); }
inline auto dialogReportAProblemIconImage() { return dialogImageWithResourceName("ic_report_problem"); }
inline auto dialogBackgroundImage() { return dialogImageWithResourceName("background"); }
inline auto dialogErrorImage() { return dialogImageWithResourceName("ic_report_problem_red"); }
// These two are mirrored in right-to-left layouts, which the .cc file does for them; the named
// pictures above are returned unmirrored.
std::shared_ptr<UIImage> dialogMessageImage();
std::shared_ptr<UIImage> dialogSendFeedbackIconImage();

// Drawn in black; where actions are colorized, FUEDialogView tints the icon it is given.
inline auto dialogCancelIconImage() { return BWLIcon::imageWithType(BWLIconClose, UIColor::blackColor()); }
inline auto dialogDismissIconImage() { return dialogCancelIconImage(); }
inline auto dialogDoneIconImage() { return BWLIcon::imageWithType(BWLIconCheck, UIColor::blackColor()); }
inline auto dialogEditIconImage() { return BWLIcon::imageWithType(BWLIconCreate, UIColor::blackColor()); }
inline auto dialogDeleteIconImage() { return BWLIcon::imageWithType(BWLIconDelete, UIColor::blackColor()); }
inline auto dialogEmailIconImage() { return BWLIcon::imageWithType(BWLIconEmail, UIColor::blackColor()); }
inline auto dialogLearnMoreImage() { return BWLIcon::imageWithType(BWLIconInfo, UIColor::blackColor()); }

/// The pieces of a popover's bubble, clockwise.
enum FUEPopoverEdge : int32_t {
    // The values count from 0 and index the table of picture names in the .cc file, so a new piece
    // needs a row at the same position there.
    FUEPopoverEdgeTopLeft,
    FUEPopoverEdgeTop,
    FUEPopoverEdgeTopRight,
    FUEPopoverEdgeRight,
    FUEPopoverEdgeBottomRight,
    FUEPopoverEdgeBottom,
    FUEPopoverEdgeBottomLeft,
    FUEPopoverEdgeLeft,
    // Must stay last: its value, 8, lies just past the eight pieces, and both functions below
    // return null for it.
    FUEPopoverEdgeNone
};
std::shared_ptr<UIImage> dialogPopoverImageForEdge(FUEPopoverEdge edge);
/// A piece of that edge with the arrow on it; null for a corner.
std::shared_ptr<UIImage> dialogPopoverArrowImageForEdge(FUEPopoverEdge edge);

}  // namespace dulm
