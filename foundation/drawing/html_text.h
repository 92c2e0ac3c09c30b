#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "platform/graphics/attributed_string.h"

namespace dulm {

// Texts with HTML in them.

/// Understands bold, italic, underlined and smaller text, line breaks, colours and links; other tags vanish and what they
/// hold stays. Without a font, the system's of size 12; without a bold or italic one, the font's own family is asked.
NSAttributedString attributedStringFromHTMLString(std::string_view html, const std::optional<UIFont>& font = {},
                                                  const std::optional<UIFont>& boldFont = {}, const std::optional<UIFont>& italicFont = {},
                                                  const std::optional<UIColor>& defaultColor = {});
/// Bold text in one colour and font, all other text in another.
NSAttributedString attributedStringWithBoldAttributedText(std::string_view html, const std::optional<UIColor>& attributedColor,
                                                          const std::optional<UIFont>& attributedFont,
                                                          const std::optional<UIColor>& normalColor,
                                                          const std::optional<UIFont>& normalFont);

/// From the first "<" to the first ">" after it.
NSRange rangeOfFirstHTMLTag(std::string_view text);
std::string stringByStrippingHTMLTags(std::string_view text);
std::string stringByStrippingAndUnescapingSimpleHTML(std::string_view text);

}  // namespace dulm
