#pragma once
#include <limits>
#include <vector>

#include "platform/base/geometry.h"
#include "platform/graphics/attributed_string.h"

namespace dulm {

/// An attributed text broken into lines of a given width. What measures and what draws both ask it, so a text fits where it
/// was measured to fit.
class TextLayout {
public:
    struct Line {
        NSAttributedString text;  // with "…" where something was left out
        double width;
        double top, baseline, height;  // from the top of the whole
        NSTextAlignment alignment;     // left, centre or right
        NSRange range;                 // in the whole text: with the blanks and the line feed at its end, without what is left out there
        double ascent, descent;        // of its fonts, both above 0
        double leading() const { return std::max(height - ascent - descent, 0.0); }
        double offsetForIndex(size_t index) const;  // from the beginning of the line, of a place in the whole text
    };
    static constexpr double unlimited = std::numeric_limits<double>::max();

    /// 0 lines: as many as it takes. Where lines are left out, the last one shows it as its line-break mode says: by the
    /// token, or without one by "…" in the looks of the text around it.
    explicit TextLayout(const NSAttributedString& text, double width = unlimited, size_t maximumNumberOfLines = 0,
                        NSAttributedString truncationToken = {});

    const std::vector<Line>& lines() const { return lines_; }
    CGSize size() const;  // of the box around the lines
    /// Whether everything is shown.
    bool isComplete() const { return complete_; }

private:
    void addParagraph(NSAttributedString text, size_t start, bool moreFollows);
    void addLine(NSAttributedString text, NSRange range, const NSParagraphStyle& style);
    double width_;
    size_t maximum_;
    NSAttributedString token_;
    TextAttributes lookOfEmptyLine_;  // that of the line feed
    std::vector<Line> lines_;
    bool complete_ = true;
};

/// On one line. The height is the font's, also for an empty text.
CGSize sizeOfText(const std::string& text, const UIFont& font);
CGSize sizeOfText(const std::string& text, const UIFont& font, double width, size_t maximumNumberOfLines = 0);

/// The largest size, from the font's own down to the minimum, in which the text fits the width on one line; the minimum when
/// none does.
UIFont fontShrunkToFit(const std::string& text, const UIFont& font, double minimumSize, double width);

}  // namespace dulm
