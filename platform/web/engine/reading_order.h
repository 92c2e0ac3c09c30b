#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace dulm {

bool hasRightToLeft(std::string_view text);
/// How the words of one line stand from left to right: the number of each. An empty one is a picture or the like.
std::vector<size_t> orderFromLeft(const std::vector<std::string>& words, bool lineBeginsRight);

}  // namespace dulm
