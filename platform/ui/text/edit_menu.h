#pragma once
#include "platform/dispatch/process.h"
#include "platform/ui/view.h"

namespace dulm {

/// The small menu with Cut, Copy, Paste and Select All: it offers what the first responder, or one after it, can perform. It goes
/// with a choice, or with a touch anywhere else. Main thread.
class UIMenuController : public NSObject {
public:
    static UIMenuController& sharedMenuController() { return shared<UIMenuController>(); }

    void setTargetRect(const CGRect& rect, const std::shared_ptr<UIView>& inView);  // what it points at
    bool isMenuVisible() const { return !menu_.expired(); }
    void setMenuVisible(bool visible, bool animated = false);  // stays away when there is nothing to offer

private:
    std::shared_ptr<UIView> makeMenu();
    CGRect target_;
    std::weak_ptr<UIView> view_, menu_;
};

}  // namespace dulm
