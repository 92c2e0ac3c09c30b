/*
 * Keeps the keyboard in step with the first responder and tells observers about it. When the last
 * pause ends, the update compares what the responder wants with what is shown; if they differ, it
 * moves the accessory and posts the "will" notifications at once and the "did" one after the
 * animation. Typing and pressing keys don't depend on that state: they look up the first responder
 * themselves. The frames in the notifications include the accessory view.
 */
#include "platform/ui/keyboard.h"

#include "platform/base/text.h"
#include "platform/system/notification_center.h"
#include "platform/ui/window.h"

namespace dulm {

// A screen exactly 480 points high still gets 216; one of 320 gets 162.
double UIKeyboard::height() {
    constexpr double shortScreen = 480;
    return UIScreen::mainScreen().bounds().height < shortScreen ? 162 : 216;
}

CGRect UIKeyboard::frame() const {
    const CGRect screen = UIScreen::mainScreen().bounds();
    return {0, visible_ ? screen.height - height() : screen.height, screen.width, height()};
}

// Null both for no responder and for one that takes no keys. The result doesn't own the responder,
// so callers hold on to theirs while they use it.
static UIKeyInput* inputThatTakesKeys(UIResponder* responder) {
    auto* input = dynamic_cast<UIKeyInput*>(responder);
    return input && input->wantsKeyboard() ? input : nullptr;
}

// A negative inset at the top makes the frame grow upwards: with keys from 264 and an accessory of
// 44, it starts at 220.
CGRect UIKeyboard::frameWithAccessory() const { return frame().insetBy({accessory_ ? -accessory_->bounds().height : 0, 0, 0, 0}); }

/// In the first responder's window, from where it rises with the keys.
void UIKeyboard::showAccessory(const std::shared_ptr<UIView>& accessory) {
    if (const auto old = std::exchange(accessory_, accessory); old && old != accessory) old->removeFromSuperview();
    const auto typedIn = std::dynamic_pointer_cast<UIView>(UIResponder::firstResponder());
    const auto window = accessory && typedIn ? typedIn->window() : nullptr;
    if (!window) return;
    // Starts just below the window, so that the animation has a way up to the keys.
    accessory->setFrame({0, window->bounds().height, window->bounds().width, accessory->bounds().height});
    accessory->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleTopMargin;
    window->addSubview(accessory);
    UIView::animateWithDuration(animationDuration, [this] { putAccessoryOnKeys(); });
}

void UIKeyboard::putAccessoryOnKeys() {
    const auto window = accessory_ ? accessory_->window() : nullptr;
    if (!window) return;
    // The keyboard's frame is on the screen, but the accessory is placed in its window.
    const double top = window->layer()->convertRectFromLayer(frameWithAccessory(), nullptr).y;
    accessory_->setFrame({0, top, window->bounds().width, accessory_->bounds().height});
}

static Dictionary keyboardMove(const CGRect& from, const CGRect& to) {
    return {{UIKeyboardFrameBeginUserInfoKey, toValue(from)},
            {UIKeyboardFrameEndUserInfoKey, toValue(to)},
            {UIKeyboardAnimationDurationUserInfoKey, UIKeyboard::animationDuration},
            {UIKeyboardAnimationCurveUserInfoKey, int(UIViewAnimationCurveEaseInOut)}};
}

void UIKeyboard::update() {
    const auto responder = UIResponder::firstResponder();
    const bool wanted = inputThatTakesKeys(responder.get());
    const auto accessory = wanted ? responder->inputAccessoryView() : nullptr;
    // Going from one text field to another with the same accessory posts nothing. Another
    // accessory alone is enough to post the "will show" again.
    if (wanted == visible_ && accessory == accessory_) return;
    // Has to be read before the two fields below change, as it is worked out from both.
    const CGRect before = frameWithAccessory();
    visible_ = wanted;
    showAccessory(accessory);
    const Dictionary info = keyboardMove(before, frameWithAccessory());
    auto& center = NSNotificationCenter::defaultCenter();
    // An update while the keyboard stays up would otherwise leave two observers, and each turn
    // would be told twice.
    center.removeObserver(this);
    if (wanted)  // it turns with the screen
        center.addObserver(this, UIApplicationDidChangeStatusBarOrientationNotification, nullptr,
                           [this, from = frameWithAccessory()](auto&) mutable {
                               putAccessoryOnKeys();
                               // Keeps the new frame for the next turn and gives back the old one
                               // as the beginning of this move.
                               const Dictionary move = keyboardMove(std::exchange(from, frameWithAccessory()), frameWithAccessory());
                               NSNotificationCenter::defaultCenter().post(UIKeyboardWillChangeFrameNotification, nullptr, move);
                           });
    center.post(UIKeyboardWillChangeFrameNotification, nullptr, info);
    center.post(wanted ? UIKeyboardWillShowNotification : UIKeyboardWillHideNotification, nullptr, info);
    mainQueue()->after(durationFromSeconds(animationDuration), weakly(this, [this, wanted, info] {
                           // If the keyboard was hidden again within the quarter second, its "did
                           // show" is dropped.
                           if (wanted != visible_) return;  // it has turned round
                           NSNotificationCenter::defaultCenter().post(
                               wanted ? UIKeyboardDidShowNotification : UIKeyboardDidHideNotification, nullptr, info);
                       }));
}

bool UIKeyboard::press(UIEditKey key) {
    const auto responder = UIResponder::firstResponder();
    auto* input = inputThatTakesKeys(responder.get());
    if (input) input->pressKey(key);
    return input;
}

// Stops at the first character that nobody takes; those before it have already arrived. An empty
// text gives true even without a responder.
bool UIKeyboard::type(const std::string& text) {
    for (size_t at = 0; at < text.size();) {
        const auto responder = UIResponder::firstResponder();  // a key may change it
        auto* input = inputThatTakesKeys(responder.get());
        if (!input) return false;
        // Marks the start of a character that may have several bytes: an "é" of two bytes moves
        // `at` from 0 to 2, and both go in as one insertion.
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
