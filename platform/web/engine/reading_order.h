#pragma once
#include <string>
#include <string_view>

namespace litehtml {
class box;
class element;
}  // namespace litehtml

namespace dulm {

bool hasRightToLeft(std::string_view text);
/// Whether the lines of an element do.
bool beginsRight(const litehtml::element& element);
/// The page engine sets every word to the right of the one before.
void putInReadingOrder(litehtml::box& line, bool beginsRight);

}  // namespace dulm
