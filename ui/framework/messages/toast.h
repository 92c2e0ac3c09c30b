#pragma once
#include "platform/ui/label.h"

namespace dulm {

/// A line of text in a dark bar at the bottom of the key window. It stays until it is dismissed or released, and touches go through it.
/// Main thread.
class BXEToast : public NSObject {
public:
    explicit BXEToast(std::string title) : title(std::move(title)) {}
    ~BXEToast() override;
    const std::string title;

    void showAnimated(bool animated);  // nothing without a key window
    void dismissAnimated(bool animated);
    bool isVisible() const { return toastView_ && toastView_->alpha() > 0; }

    // Null until it has been shown
    const std::shared_ptr<UIView>& toastView() const { return toastView_; }
    const std::shared_ptr<UILabel>& toastLabel() const { return toastLabel_; }

private:
    void build(UIView& window);
    void fadeTo(double alpha, bool animated);

    std::shared_ptr<UIView> backgroundView_, toastView_;
    std::shared_ptr<UILabel> toastLabel_;
};

}  // namespace dulm
