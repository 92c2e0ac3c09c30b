/*
 * Moves the words of a laid-out line to where a reader of Hebrew or Arabic expects them.
 * putInReadingOrder collects the words in the order of the text, has ICU's bidirectional algorithm
 * tell how they stand from left to right, and shifts each along the line. It counts on the words
 * standing as the page engine set them, so a line goes through it once per layout.
 */
#include "platform/web/engine/reading_order.h"

#include <litehtml/litehtml.h>
#include <unicode/ubidi.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <memory>
#include <numeric>

#include "platform/base/text.h"

namespace dulm {

bool hasRightToLeft(std::string_view text) {
    for (size_t at = 0; at < text.size();) {
        UChar32 character;
        U8_NEXT_OR_FFFD(text.data(), at, text.size(), character);
        const UCharDirection direction = u_charDirection(character);
        if (direction == U_RIGHT_TO_LEFT || direction == U_RIGHT_TO_LEFT_ARABIC) return true;
    }
    return false;
}

bool beginsRight(const litehtml::element& element) {
    std::shared_ptr<const litehtml::element> around = element.shared_from_this();
    // The nearest dir decides, whatever its value: "ltr" within "rtl" gives false.
    for (; around; around = around->parent())
        if (const char* direction = around->get_attr("dir")) return equalIgnoringAsciiCase(direction, "rtl");
    return false;
}

/// How the words of one line stand from left to right: the number of each. An empty one is a picture or the like.
static std::vector<size_t> orderFromLeft(const std::vector<std::string>& words, bool lineBeginsRight) {
    std::u16string line;
    std::vector<int32_t> begins;
    for (const std::string& word : words) {
        begins.push_back(int32_t(line.size()));
        // U+FFFC has no direction of its own, so a picture takes its level from what surrounds it,
        // and its begin is a valid index.
        line += word.empty() ? u"\uFFFC" : utf16FromUtf8(word);
    }
    std::vector<size_t> order(words.size());
    std::iota(order.begin(), order.end(), 0);
    const std::unique_ptr<UBiDi, decltype(&ubidi_close)> text(ubidi_open(), ubidi_close);
    UErrorCode status = U_ZERO_ERROR;
    ubidi_setPara(text.get(), line.data(), int32_t(line.size()), lineBeginsRight ? 1 : 0, nullptr, &status);
    if (U_FAILURE(status)) return order;
    std::vector<UBiDiLevel> levels;
    // A word goes by the level of its first character: levels 0, 1, 1, 0 give the order 0, 2, 1,
    // 3.
    for (const int32_t begin : begins) levels.push_back(ubidi_getLevelAt(text.get(), begin));
    std::vector<int32_t> places(words.size());
    ubidi_reorderVisual(levels.data(), int32_t(levels.size()), places.data());
    std::copy(places.begin(), places.end(), order.begin());
    return order;
}

void putInReadingOrder(litehtml::box& line, bool beginsRight) {
    litehtml::elements_vector all;
    line.get_elements(all);
    std::erase_if(all, [](const auto& part) { return part->skip(); });
    std::vector<std::string> words;
    for (const auto& part : all) {
        words.emplace_back();
        if (!part->is_replaced()) part->get_text(words.back());
    }
    // An empty line leaves here too, so begins[0] exists below.
    if (std::none_of(words.begin(), words.end(), hasRightToLeft)) return;
    std::vector<int> begins, widths;
    for (size_t i = 0; i < all.size(); ++i) {
        begins.push_back(all[i]->left());
        // Each width includes the gap up to the next word, and is taken before any word moves.
        // Begins 0, 40, 70 and an end at 100 give 40, 30, 30; in the order 2, 1, 0 the words then
        // begin at 60, 30, 0.
        widths.push_back((i + 1 < all.size() ? all[i + 1]->left() : all[i]->right()) - begins[i]);
    }
    int left = begins[0];
    for (const size_t i : orderFromLeft(words, beginsRight)) {
        all[i]->get_position().x += left - begins[i];
        left += widths[i];
    }
}

}  // namespace dulm
