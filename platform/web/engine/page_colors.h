#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "platform/graphics/color.h"

namespace dulm {

/// A colour of a style sheet. Of a gradient, the first in it that hides most of what lies behind.
std::optional<UIColor> colorOfSheet(std::string_view text);
/// The same in the one notation that the engine reads well. Empty for none.
std::string colorForEngine(std::string_view text);

}  // namespace dulm
