#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "platform/graphics/color.h"

namespace dulm {

struct ElementStyle;

/// A colour of a style sheet. Of a gradient or a mixture, the first in it that hides most of what lies behind.
std::optional<UIColor> colorOfSheet(std::string_view text);
/// Corrects the colours of an element: the engine takes each that it can't read for black, such as a mixture, or a variable that the same
/// element sets.
void readColors(const ElementStyle& style);

}  // namespace dulm
