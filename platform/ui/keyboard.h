#pragma once
#include "platform/dispatch/process.h"
#include "platform/system/screen_notifications.h"
#include "platform/ui/responder.h"

namespace dulm {

/// Comes up while the first responder takes text, and brings it what the user types.
class UIKeyboard : public NSObject {
public:
    static UIKeyboard& current() { return shared<UIKeyboard>(); }
    static constexpr double animationDuration = 0.25;
    static double height();  // less on a phone that lies on its side, or no room would be left above it

    bool isVisible() const { return visible_; }
    CGRect frame() const;  // of its keys, on the screen; below it while the keyboard is hidden
    /// What the user types: character by character, "\n" for the return key and "\b" to delete. False when nobody takes it.
    bool type(const std::string& text);
    bool press(UIEditKey key);

    /// While the first responder changes.
    class Pause {
    public:
        Pause() { ++current().pauses_; }
        ~Pause() {
            if (!--current().pauses_) current().update();
        }
        Pause(const Pause&) = delete;
    };

private:
    void update();
    CGRect frameWithAccessory() const;
    void showAccessory(const std::shared_ptr<UIView>& accessory);
    void putAccessoryOnKeys();
    std::shared_ptr<UIView> accessory_;
    bool visible_ = false;
    int pauses_ = 0;
};

}  // namespace dulm
