#pragma once
#include "platform/ui/text/text_view.h"

namespace dulm {

/// A text with links below the rows of a group. It opens no link: it says which one was tapped. Main thread.
class JEUConsentFooterView : public UIView, public UITextViewDelegate {
public:
    using LinkHandler = std::function<void(const std::string& url)>;
    JEUConsentFooterView(const NSAttributedString& text, LinkHandler linkHandler, double width, double horizontalPadding,
                         double topPadding);
    const std::shared_ptr<UITextView>& textView() const { return textView_; }

    CGSize sizeThatFits(CGSize size) const override;
    void layoutSubviews() override;
    bool textViewShouldInteractWithURL(UITextView&, const std::string& url, NSRange) override;

protected:
    void didMake() override;

private:
    CGRect frameOfText(double width) const;
    const LinkHandler linkHandler_;
    const double horizontalPadding_, topPadding_;
    const std::shared_ptr<UITextView> textView_ = make<UITextView>();
};

}  // namespace dulm
