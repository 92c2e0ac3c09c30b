#pragma once
#include "platform/ui/view.h"
#include "ui/kit/core/text_frame.h"

namespace dulm {

/// Shows what somebody says while it is still being recognised: dark words that stay, and lighter ones that may change. Where the end of
/// the old text is wrong it fades, from the last line up; then the new text is wiped in, line after line. Meanwhile newer versions wait,
/// and only the last of them is shown. Main thread.
///
///     at rest ─ old words go ─→ backward ─→ forward ─→ at rest
///        └────────── words are only added ──────┘
class PNTStreamingTextView : public UIView {
public:
    explicit PNTStreamingTextView(const CGRect& frame = {});

    UIColor stableColor = UIColor::colorWithWhite(0.13), unstableColor = UIColor::colorWithWhite(0.3);
    std::optional<UIFont> font;
    bool isRightToLeft = false;  // then nothing is animated
    double lineHeight() const { return textFrame_->lineHeight; }
    void setLineHeight(double height) { textFrame_->lineHeight = height; }
    bool hasExtraParagraphLineSpacing() const { return textFrame_->hasExtraParagraphLineSpacing; }
    void setHasExtraParagraphLineSpacing(bool has) { textFrame_->hasExtraParagraphLineSpacing = has; }

    void setStablePrefix(const std::string& prefix, const std::string& unstableSuffix, bool shouldAnimate);
    std::string text() const { return currentString_.value_or(""); }
    void layoutText();  // after the view has got another size
    size_t currentLineCount() const { return textFrame_->lineCount(); }
    double heightWithMaximumLineCount(size_t count) const { return textFrame_->heightWithMaximumLineCount(count); }
    bool isAnimating() const { return phase_ != Phase::AtRest; }
    virtual UIColor coverViewColor() const { return UIColor::whiteColor(); }

    std::optional<std::string> accessibilityLabel() const override { return text(); }
    bool drawsItself() const override { return true; }
    void drawRect(CGContext& context, const CGRect& rect) override;

private:
    enum class Phase { AtRest, Backward, Forward };
    struct Change {
        std::string text;
        bool animated;
    };
    void showNextChange();
    size_t commonPrefixIndex() const;
    void animateBackwardTo(size_t index);
    void animateForward();
    void animationFinished();
    bool addCoverViews(const PNTTextPosition& from);
    void animateTextWipe();
    void removeAllOldCoverViews();

    const std::shared_ptr<PNTTextFrame> textFrame_ = make<PNTTextFrame>();
    std::optional<std::string> currentString_;
    std::string previousString_;
    Phase phase_ = Phase::AtRest;
    std::optional<Change> next_;
};

}  // namespace dulm
