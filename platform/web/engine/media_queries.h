#pragma once
#include <string>
#include <string_view>

namespace dulm {

// The page engine takes whatever it doesn't know about the screen for true, such as that it is dark, and reads "rem" as points.

/// The same question, with what it doesn't know answered.
std::string mediaForEngine(std::string_view media);
/// A style sheet whose "@media" it understands.
std::string sheetForEngine(std::string_view sheet);

}  // namespace dulm
