#include "platform/ui/keyboard.h"

#include "platform/base/text.h"
#include "platform/system/notification_center.h"
#include "platform/ui/window.h"

namespace dulm {

CGRect UIKeyboard::frame() const {
    const CGRect screen = UIScreen::mainScreen().bounds();
    return {0, visible_ ? screen.height - height : screen.height, screen.width, height};
}

void UIKeyboard::update() {
    const bool wanted = dynamic_cast<UIKeyInput*>(UIResponder::firstResponder().get());
    if (wanted == std::exchange(visible_, wanted)) return;
    const Dictionary info{{UIKeyboardFrameEndUserInfoKey, toValue(frame())},
                          {UIKeyboardAnimationDurationUserInfoKey, animationDuration},
                          {UIKeyboardAnimationCurveUserInfoKey, int(UIViewAnimationCurveEaseInOut)}};
    auto& center = NSNotificationCenter::defaultCenter();
    center.post(UIKeyboardWillChangeFrameNotification, nullptr, info);
    center.post(wanted ? UIKeyboardWillShowNotification : UIKeyboardWillHideNotification, nullptr, info);
    mainQueue()->after(durationFromSeconds(animationDuration), weakly(this, [this, wanted, info] {
                           if (wanted != visible_) return;  // it has turned round
                           NSNotificationCenter::defaultCenter().post(
                               wanted ? UIKeyboardDidShowNotification : UIKeyboardDidHideNotification, nullptr, info);
                       }));
}

bool UIKeyboard::type(const std::string& text) {
    for (size_t at = 0; at < text.size();) {
        const auto responder = UIResponder::firstResponder();  // a key may change it
        auto* input = dynamic_cast<UIKeyInput*>(responder.get());
        if (!input) return false;
        const size_t from = at;
        nextCodePoint(text, at);
        if (text[from] == '\b')
            input->deleteBackward();
        else
            input->insertText(text.substr(from, at - from));
    }
    return true;
}

}  // namespace dulm
