#include "platform/ui/text/edit_menu.h"

#include "platform/ui/button.h"
#include "platform/ui/window.h"

namespace dulm {
namespace {

constexpr double editMenuHeight = 36, editMenuGap = 8, editMenuFadeDuration = 0.15;

struct EditCommand {
    UIEditAction action;
    const char* title;
    void (UIResponder::*perform)(NSObject*);
};
constexpr EditCommand editCommands[] = {{UIEditAction::Cut, "Cut", &UIResponder::cut},
                                        {UIEditAction::Copy, "Copy", &UIResponder::copy},
                                        {UIEditAction::Paste, "Paste", &UIResponder::paste},
                                        {UIEditAction::SelectAll, "Select All", &UIResponder::selectAll}};

std::shared_ptr<UIResponder> performerOf(UIEditAction action) {
    auto responder = UIResponder::firstResponder();
    while (responder && !responder->canPerformAction(action)) responder = responder->nextResponder();
    return responder;
}

/// Lies in front, and so is asked about every touch in its window.
class EditMenuView : public UIView {
    std::shared_ptr<UIView> hitTest(CGPoint point, const UIEvent* event) override {
        if (event && !pointInside(point, event)) mainQueue()->async(weakly(this, [this] { removeFromSuperview(); }));
        return UIView::hitTest(point, event);
    }
};

}  // namespace

void UIMenuController::setTargetRect(const CGRect& rect, const std::shared_ptr<UIView>& inView) {
    target_ = rect;
    view_ = inView;
}

std::shared_ptr<UIView> UIMenuController::makeMenu() {
    const auto menu = make<EditMenuView>();
    menu->setBackgroundColor(UIColor::colorWithWhite(0.15));
    menu->layer()->setCornerRadius(8);
    double width = 0;
    for (auto& command : editCommands) {
        if (!performerOf(command.action)) continue;
        const auto button = make<UIButton>();
        button->titleLabel()->setFont(UIFont::systemFontOfSize(14));
        button->setTitle(command.title, UIControlStateNormal);
        button->setFrame({width, 0, button->sizeThatFits({}).width + 3 * editMenuGap, editMenuHeight});
        const auto choose = [this, &command] {
            setMenuVisible(false);
            if (const auto performer = performerOf(command.action)) (performer.get()->*command.perform)(this);
            if (command.action == UIEditAction::SelectAll) setMenuVisible(true);  // for what is to be done with it
        };
        button->addTarget({this, choose}, UIControlEventTouchUpInside);
        menu->addSubview(button);
        width = button->frame().maxX();
    }
    menu->setFrame({0, 0, width, editMenuHeight});
    return menu;
}

void UIMenuController::setMenuVisible(bool visible, bool animated) {
    if (const auto old = std::exchange(menu_, {}).lock()) old->removeFromSuperview();
    const auto view = view_.lock();
    const auto window = visible && view ? view->window() : nullptr;
    if (!window) return;
    const auto menu = makeMenu();
    if (menu->subviews().empty()) return;
    const CGRect target = view->convertRectToView(target_, window.get());
    const double width = menu->bounds().width, above = target.y - editMenuGap - editMenuHeight;
    const double x = std::max(std::min(target.center().x - width / 2, window->bounds().width - width - editMenuGap), editMenuGap);
    const double y = above >= UIScreen::mainScreen().statusBarFrame().maxY() ? above : target.maxY() + editMenuGap;
    menu->setFrame({std::round(x), std::round(y), width, editMenuHeight});
    menu->setAlpha(0);
    window->addSubview(menu);
    menu_ = menu;
    UIView::animateWithDuration(animated ? editMenuFadeDuration : 0, 0, UIViewAnimationOptionAllowUserInteraction,
                                [&] { menu->setAlpha(1); });
}

}  // namespace dulm
