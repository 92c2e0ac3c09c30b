#pragma once
#include "ui/framework/messages/snackbar_view.h"

namespace dulm {

enum JEUSnackbarStyle : uint64_t { JEUSnackbarStyleBlue, JEUSnackbarStyleYellow, JEUSnackbarStyleGreen, JEUSnackbarStyleRed };
enum JEUSnackbarAnimation : uint64_t { JEUSnackbarAnimationNone, JEUSnackbarAnimationFade, JEUSnackbarAnimationSlide };

/// A short message with one button, at the bottom of a view. That view keeps it while it shows. There is no queue: two in one view
/// overlap. Main thread.
class JEUSnackbar : public NSObject {
public:
    using OnDismiss = std::function<void(bool userDidTap)>;
    explicit JEUSnackbar(const std::string& message);  // with "OK"
    JEUSnackbar(const std::string& message, const std::string& dismissText, OnDismiss onDismiss = {});
    OnDismiss onDismiss;  // once for each showing

    const std::shared_ptr<JEUSnackbarView>& view() const { return toastView_; }
    void setReferenceView(std::weak_ptr<UIView> view) { toastView_->setReferenceView(std::move(view)); }  // what its arrow points at
    uint64_t style() const { return style_; }
    void setStyle(uint64_t style);  // the colour of its button
    const std::optional<UIColor>& highlightColor() const { return highlightColor_; }
    void setHighlightColor(std::optional<UIColor> color);

    bool isVisible() const { return visible_; }
    void showInView(UIView& container, std::shared_ptr<UIView> relativeToView, uint64_t animation);  // above that footer, if there is one
    void adjustBottomPaddingForFooterView();                                                         // when the footer has changed
    void dismiss() { dismissWithAnimation(JEUSnackbarAnimationNone); }
    void dismissWithAnimation(uint64_t animation, bool userDidTap = false);
    void dismissAfterDelay(double delay, uint64_t animation);

protected:
    void didMake() override;

private:
    void updateToastFrame();
    void didDismiss();

    const std::shared_ptr<JEUSnackbarView> toastView_;
    std::shared_ptr<UIView> relativeView_;
    std::optional<UIColor> highlightColor_;
    uint64_t style_ = JEUSnackbarStyleBlue, showings_ = 0;
    bool visible_ = false, isLeaving_ = false, userDidTap_ = false;
};

}  // namespace dulm
