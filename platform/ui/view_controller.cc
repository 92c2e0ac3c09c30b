#include "platform/ui/view_controller.h"

namespace dulm {

UIViewController::~UIViewController() {
    if (view_) view_->controller_ = nullptr;
}

const std::shared_ptr<UIView>& UIViewController::view() {
    if (!view_) {
        loadView();
        if (!view_) fail("a view controller's loadView has set no view");
        viewDidLoad();
    }
    return view_;
}

void UIViewController::setView(std::shared_ptr<UIView> view) {
    if (view_) view_->controller_ = nullptr;
    view_ = std::move(view);
    if (view_) view_->controller_ = this;
}

std::shared_ptr<UIResponder> UIViewController::nextResponder() const { return view_ ? view_->superview() : nullptr; }

}  // namespace dulm
