/*
 * Turns byte places in a laid-out text into points and back. xOf does the measuring within a line
 * and is the base for carets, for the search in indexNearest and for the rectangles of ranges,
 * which in turn serve to find links near a finger. For carets, a place where one line ends and
 * another begins belongs to the later line.
 */
#include "platform/ui/text/text_geometry.h"

#include "platform/text/regular_expression.h"
#include "platform/text/unicode.h"

namespace dulm {

// layout_ is made from text_, so text_ must stay declared before it.
TextGeometry::TextGeometry(NSAttributedString text, double width, bool wraps, size_t maximumNumberOfLines)
    : text_(std::move(text)), width_(width), layout_(text_, wraps ? width : TextLayout::unlimited, maximumNumberOfLines) {}

CGRect TextGeometry::rectOfLine(const TextLayout::Line& line) const {
    const double part = line.alignment == NSTextAlignmentCenter ? 0.5 : line.alignment == NSTextAlignmentRight ? 1 : 0;
    // In a width of 100, a line of 60 starts at 40 * 0.5 = 20 when centred and at 40 when
    // right-aligned; a longer line starts at 0.
    return {std::max(width_ - line.width, 0.0) * part, line.top, line.width, line.height};
}

double TextGeometry::xOf(const TextLayout::Line& line, size_t index) const {
    double offset = line.offsetForIndex(index);
    const std::string& all = text_.string();
    for (size_t at = line.range.location + line.text.string().size(); at < index && all[at] == ' '; ++at)  // blanks that hang over
        offset += sizeOfText(" ", text_.attributesAtIndex(at).fontOrDefault()).width;
    const CGRect rect = rectOfLine(line);
    return beginsRightToLeft(line.text.string()) ? rect.maxX() - offset : rect.x + offset;
}

CGRect TextGeometry::caretRect(size_t index) const {
    // The search stops before the last line, which so takes whatever the others didn't, including
    // the end of the text.
    const auto line = std::find_if(lines().begin(), lines().end() - 1, [&](auto& one) { return index < one.range.end(); });
    return {xOf(*line, index), line->top, 0, line->height};
}

size_t TextGeometry::indexNearest(CGPoint point) const {
    if (lines().empty()) return 0;
    const auto line = std::find_if(lines().begin(), lines().end() - 1, [&](auto& one) { return point.y < one.top + one.height; });
    const bool isLast = line + 1 == lines().end();  // the end of any other is the beginning of the next
    std::vector<size_t> places{line->range.location};
    while (places.back() < line->range.end()) places.push_back(composedCharacterAt(text_.string(), places.back()).end());
    if (!isLast && places.size() > 1) places.pop_back();

    // They lie in a row. Each look measures the line up to there, so a long one allows only a few.
    const bool isMirrored = beginsRightToLeft(line->text.string());
    // Halving works since x runs in one direction along the line; the result is the first place
    // past the point.
    const auto beyond = std::partition_point(places.begin(), places.end(), [&](size_t index) {
        const double x = xOf(*line, index);
        return isMirrored ? x >= point.x : x <= point.x;
    });
    if (beyond == places.begin()) return places.front();
    const auto distance = [&](size_t index) { return std::abs(xOf(*line, index) - point.x); };
    // With places at 0, 10 and 20, a point at 14 picks 10, while 15 lies halfway and goes on to
    // 20.
    return beyond != places.end() && distance(*beyond) <= distance(*(beyond - 1)) ? *beyond : *(beyond - 1);
}

std::vector<CGRect> TextGeometry::rectsOfRange(NSRange range) const {
    std::vector<CGRect> rects;
    for (auto& line : lines()) {
        const size_t from = std::max(range.location, line.range.location), to = std::min(range.end(), line.range.end());
        if (from >= to) continue;
        const double start = xOf(line, from), end = xOf(line, to);
        // In a mirrored line the end lies left of the start, hence the minimum and the absolute
        // width.
        rects.emplace_back(std::min(start, end), line.top, std::abs(end - start), line.height);
    }
    return rects;
}

std::vector<TextGeometry::Link> TextGeometry::links() const {
    std::vector<Link> links;
    for (auto& run : text_.runs()) {
        if (run.attributes.link.empty()) continue;
        // A link in two fonts makes two runs; neighbours with the same address count as one link.
        if (!links.empty() && links.back().range.end() == run.range.location && links.back().url == run.attributes.link)
            links.back().range.length += run.range.length;
        else
            links.push_back({run.attributes.link, run.range});
    }
    return links;
}

std::optional<TextGeometry::Link> TextGeometry::linkNear(CGPoint point) const {
    double shortest = 8;
    std::optional<Link> nearest;
    for (auto& link : links())
        for (auto& rect : rectsOfRange(link.range)) {
            const double distance =
                std::hypot(point.x - std::clamp(point.x, rect.x, rect.maxX()), point.y - std::clamp(point.y, rect.y, rect.maxY()));
            // Inside a rectangle the distance is 0. Exactly 8 is too far, and of two equally near
            // links the first wins.
            if (distance >= shortest) continue;
            shortest = distance;
            nearest = link;
        }
    return nearest;
}

void detectLinks(NSAttributedString& text) {
    const NSRegularExpression address(R"((?i)\b(https?://|www\.)[^\s<>"]*[^\s<>".,;:!?)'])");
    for (auto& match : address.matchesInString(text.string())) {
        const std::string found(match.range().in(text.string()));
        // The first group is either a scheme, which ends in a slash, or the www and its dot, which
        // needs a scheme put in front.
        const bool hasScheme = match.ranges[1].in(text.string()).ends_with('/');
        text.changeAttributes(match.range(), [&](TextAttributes& look) {
            if (look.link.empty()) look.link = hasScheme ? found : "http://" + found;
        });
    }
}

}  // namespace dulm
