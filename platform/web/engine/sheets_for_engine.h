#pragma once
#include <string>
#include <string_view>

namespace dulm {

// The page engine takes whatever it doesn't know about the screen for true, such as that it is dark, and reads "rem" as points.

/// The same question, with what it doesn't know answered.
std::string mediaForEngine(std::string_view media);
/// A style sheet as it understands it.
std::string sheetForEngine(std::string_view sheet);
/// The same for what an element says of itself.
std::string styleForEngine(std::string_view style);
/// The classes of an element. What a sheet writes behind a backslash, as in "md\:w-1\/2", is "_" in both.
std::string classesForEngine(std::string names);
/// Where an element's colour has "var(" there. The engine would look it up at once, and not notice when a later rule sets that variable.
inline constexpr std::string_view variableOfColor = "VAR(";

}  // namespace dulm
