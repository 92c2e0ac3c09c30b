#pragma once
#include "platform/ui/label.h"

namespace dulm {

// Small things for any view.

// Mirrors a layout where people read from the right to the left, while the kit's switch for it is on.
void fue_relayoutSubviewsForRTL(UIView& view);
void fue_flipViewForRTL(UIView& view);
void FUEFlipTextAlignmentForRTL(UIView& view);  // from left to right, in what shows text

/// Only what shows text gets a colour.
void bwl_setAccessibleTextColorForBackgroundColor(UIView& view, const UIColor& color);

/// Texts that the label's font has no letters for are shown in the system's. Whether anything changed.
bool fue_fallbackToSystemFontIfNeeded(UILabel& label);

/// Adds a subview that is, and stays, as large as the view.
void fue_fillWithSubview(UIView& view, const std::shared_ptr<UIView>& subview);

/// The first responder, if it is the view or lies inside.
std::shared_ptr<UIView> fue_findFirstResponder(const UIView& view);

}  // namespace dulm
