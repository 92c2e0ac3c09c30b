#pragma once
#include "ui/framework/messages/toast_view.h"

namespace dulm {

/// Shows a bubble for a moment in the middle of the application's window, to say that something was done or can't be. Nobody needs to
/// keep it meanwhile. Main thread.
class JEUConfirmationToastController : public NSObject {
public:
    /// Takes the place of the one that it shows. The picture is one of "Search.bundle".
    void startDisplayWithText(const std::string& text, const std::optional<std::string>& imageName = {});
    void dismissControllerAfterDelay(double delay);
    void resetToast();  // gone at once

    const std::shared_ptr<JEUToastView>& toast() const { return toast_; }
    const std::shared_ptr<UIView>& overlayView() const { return overlayView_; }

private:
    void startDisplay();

    std::shared_ptr<JEUToastView> toast_;
    std::shared_ptr<UIView> overlayView_;
    uint64_t resets_ = 0;  // what an earlier toast's animations say must not end a later one
};

}  // namespace dulm
