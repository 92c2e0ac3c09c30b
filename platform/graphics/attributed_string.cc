/*
 * Keeps a text as one string, and its looks as runs over the bytes of that string. Text is added
 * through `addRun`, which joins neighbours that look the same. A change in the middle cuts out
 * what lies before and after it, puts a new string together and assigns that to this one; only an
 * addition at the end works in place.
 */
#include "platform/graphics/attributed_string.h"

namespace dulm {

NSAttributedString::NSAttributedString(std::string text, TextAttributes attributes) { addRun(text, attributes); }

void NSAttributedString::addRun(std::string_view text, const TextAttributes& attributes) {
    if (text.empty()) return;
    if (!runs_.empty() && runs_.back().attributes == attributes)
        runs_.back().range.length += text.size();
    else
        runs_.push_back({{text_.size(), text.size()}, attributes});
    // Grows last, because the new run above starts at the old size.
    text_ += text;
}

NSRange NSAttributedString::cut(NSRange range) const {
    // Of 5 bytes, {3, 10} becomes {3, 2}, and {9, 1} becomes {5, 0}.
    const size_t from = std::min(range.location, text_.size());
    return {from, std::min(range.length, text_.size() - from)};
}

const TextAttributes& NSAttributedString::attributesAtIndex(size_t index) const {
    for (auto& run : runs_)
        if (run.range.contains(index)) return run.attributes;
    throw NSException(NSException::range, "there is no character at " + std::to_string(index));
}

NSAttributedString NSAttributedString::attributedSubstring(NSRange range) const {
    range = cut(range);
    NSAttributedString result;
    for (auto& run : runs_) {
        const size_t from = std::max(run.range.location, range.location), to = std::min(run.range.end(), range.end());
        if (from < to) result.addRun(std::string_view(text_).substr(from, to - from), run.attributes);
    }
    return result;
}

void NSAttributedString::replaceCharacters(NSRange range, const NSAttributedString& with) {
    range = cut(range);
    if (range.location == text_.size()) {  // the common case, and cheap
        // Text and runs are copied since `with` may be this very string, which grows in the loop.
        const std::string added = with.text_;
        for (auto& run : std::vector<Run>(with.runs_)) addRun(run.range.in(added), run.attributes);
        return;
    }
    NSAttributedString result = attributedSubstring({0, range.location});
    result.append(with);
    // The length is too great on purpose: the substring cuts it to what is left.
    result.append(attributedSubstring({range.end(), text_.size()}));
    *this = std::move(result);
}

void NSAttributedString::replaceCharacters(NSRange range, std::string with) {
    range = cut(range);
    // {4, 2} takes the look of byte 4, {4, 0} that of byte 3, and {0, 0} that of byte 0; an empty
    // text gives the default look.
    const size_t model = range.length || !range.location ? range.location : range.location - 1;
    replaceCharacters(range, NSAttributedString(std::move(with), model < text_.size() ? attributesAtIndex(model) : TextAttributes()));
}

void NSAttributedString::setAttributes(TextAttributes attributes, NSRange range) {
    changeAttributes(range, [&](TextAttributes& old) { old = attributes; });
}

void NSAttributedString::changeAttributes(NSRange range, const std::function<void(TextAttributes&)>& change) {
    range = cut(range);
    NSAttributedString changed = attributedSubstring(range);
    for (auto& run : changed.runs_) change(run.attributes);
    NSAttributedString merged;
    // The change may have made neighbours alike, so the runs are added anew, which joins them.
    for (auto& run : changed.runs_) merged.addRun(run.range.in(changed.text_), run.attributes);
    NSAttributedString result = attributedSubstring({0, range.location});
    result.append(merged);
    result.append(attributedSubstring({range.end(), text_.size()}));
    *this = std::move(result);
}

}  // namespace dulm
