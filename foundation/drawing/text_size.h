/*
 * Declares helpers that measure text in a font, on one line or wrapped within a width, and one
 * that makes underlined text.
 */
#pragma once
#include <string_view>

#include "platform/base/geometry.h"
#include "platform/graphics/attributed_string.h"

namespace dulm {

NSAttributedString underlinedAttributedStringWithFont(std::string_view text, const UIFont& font, const UIColor& color);
CGSize jeu_sizeWithFont(std::string_view text, const UIFont& font);  // on one line, in whole points
CGSize jeu_sizeWithFont(std::string_view text, const UIFont& font, double constrainedToWidth,
                        size_t maximumNumberOfLines);  // 0: any number
size_t jeu_numberOfLinesWithFont(std::string_view text, const UIFont& font, double constrainedToWidth);

}  // namespace dulm
