#pragma once
#include "platform/graphics/text_layout.h"

namespace dulm {

/// From places in a laid-out text (bytes) to points and back, for carets, selections and links. Within a line, all letters are taken
/// to run in the direction of the first.
class TextGeometry {
public:
    /// Lines are aligned in the width; without wrapping they may be longer than it, and then begin at 0.
    TextGeometry(NSAttributedString text, double width, bool wraps = true, size_t maximumNumberOfLines = 0);

    const std::vector<TextLayout::Line>& lines() const { return layout_.lines(); }
    CGSize size() const { return layout_.size(); }
    CGRect rectOfLine(const TextLayout::Line& line) const;
    CGRect caretRect(size_t index) const;  // without width; the text mustn't be empty
    size_t indexNearest(CGPoint point) const;
    std::vector<CGRect> rectsOfRange(NSRange range) const;  // one a line

    struct Link {
        std::string url;
        NSRange range;
        friend bool operator==(const Link&, const Link&) = default;
    };
    std::vector<Link> links() const;
    std::optional<Link> linkNear(CGPoint point) const;  // within a finger's width

private:
    double xOf(const TextLayout::Line& line, size_t index) const;
    NSAttributedString text_;
    double width_;
    TextLayout layout_;
};

/// Makes links of the web addresses in a text.
void detectLinks(NSAttributedString& text);

}  // namespace dulm
