#pragma once
#include "platform/ui/button.h"

namespace dulm {

// Small things for any button. Main thread.

void sizeToImage(UIButton& button);  // with the insets of its picture and its content

// Pictures for its states, all of one shape
std::shared_ptr<UIButton> buttonWithMask(const UIImage& mask, const UIColor& color);
std::shared_ptr<UIButton> buttonWithMask(const UIImage& mask, const UIColor& color, const UIColor& selectedAndHighlightedColor);
std::shared_ptr<UIButton> buttonWithMask(const UIImage& mask, const UIColor& color, const UIColor& selectedColor,
                                         const UIColor& highlightedColor);
void setColor(UIButton& button, const UIColor& color, const UIImage& withImageMask);
void setSelectedColor(UIButton& button, const UIColor& color, const UIImage& withImageMask);
void setHighlightedColor(UIButton& button, const UIColor& color, const UIImage& withImageMask);
void setSelectedAndHighlightedColor(UIButton& button, const UIColor& color, const UIImage& withImageMask);

// One look for each of the two states, and for both together
constexpr unsigned JEUSelectedAndHighlightedStates[] = {UIControlStateHighlighted, UIControlStateSelected,
                                                        UIControlStateSelected | UIControlStateHighlighted};
void setSelectedAndHighlightedTitleColor(UIButton& button, const std::optional<UIColor>& color);
void setSelectedAndHighlightedImage(UIButton& button, const std::shared_ptr<UIImage>& image);
void setSelectedAndHighlightedBackgroundImage(UIButton& button, const std::shared_ptr<UIImage>& image);

/// The button is selected for half a second after its last tap.
void setShouldProlongSelectedState(UIButton& button, bool should);

}  // namespace dulm
