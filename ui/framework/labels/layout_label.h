#pragma once
#include "platform/ui/label.h"

namespace dulm {

/// A label that constraints see with margins around it and, if it wishes, from the tops of its capitals. Without a text it has no margins.
/// Main thread.
class JEULayoutLabel : public UILabel {
public:
    using UILabel::UILabel;

    bool alignToTop() const { return alignToTop_; }
    void setAlignToTop(bool align) { change(alignToTop_, align); }
    const UIEdgeInsets& margins() const { return margins_; }
    void setTopMargin(double margin) { change(margins_.top, margin); }
    void setLeftMargin(double margin) { change(margins_.left, margin); }
    void setBottomMargin(double margin) { change(margins_.bottom, margin); }
    void setRightMargin(double margin) { change(margins_.right, margin); }
    UIEdgeInsets alignmentRectInsets() const override;

private:
    template <class T>
    void change(T& place, T value) {
        place = value;
        invalidateIntrinsicContentSize();
    }
    bool alignToTop_ = false;
    UIEdgeInsets margins_;
};

/// Where it may adjust its font, it first makes it smaller, point by point, to get its text onto one line; only then it wraps.
class JEUResizeableMultilineLabel : public JEULayoutLabel {
public:
    using Ref = std::shared_ptr<JEUResizeableMultilineLabel>;
    explicit JEUResizeableMultilineLabel(const CGRect& frame = {});
    static Ref multilineLabelAtOrigin(CGPoint origin, double width, size_t maximumNumberOfLines);
    static Ref multilineLabelWithWidth(double width, size_t maximumNumberOfLines) {
        return multilineLabelAtOrigin({}, width, maximumNumberOfLines);
    }
    static Ref singleLineLabelAtOrigin(CGPoint origin, double width) { return multilineLabelAtOrigin(origin, width, 1); }
    static Ref singleLineLabelWithWidth(double width) { return singleLineLabelAtOrigin({}, width); }

    double maximumFontSize = font().pointSize();  // that of the last font that was set
    double hiddenMinimumFontScale = 1;
    void setFont(const UIFont& font) override;
    void setText(const std::string& text) override;
    void setAttributedText(const NSAttributedString& text) override;
    void setMinimumScaleFactor(double factor) override { hiddenMinimumFontScale = factor; }
    void updateFontSizeWithWidth(double width) { UILabel::setFont(fontForWidth(width)); }

    CGSize sizeThatFits(CGSize size) const override;  // in the font that it would have there
    CGSize intrinsicContentSize() const override;
    void layoutSubviews() override { updateFontSizeWithWidth(bounds().width); }

private:
    UIFont fontForWidth(double width) const;
};

}  // namespace dulm
