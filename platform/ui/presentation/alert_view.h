#pragma once
#include "platform/ui/window.h"

namespace dulm {

class UIAlertView;

class UIAlertViewDelegate {
public:
    virtual ~UIAlertViewDelegate() = default;
    virtual void alertViewClickedButtonAtIndex(UIAlertView&, size_t /*index*/) {}
};

/// An alert that needs no controller to present it: it shows in a window of its own, and lives until it is answered. The cancel
/// button, if there is one, has the index 0. Main thread.
class UIAlertView : public NSObject {
public:
    UIAlertView(std::string title, std::string message, std::weak_ptr<UIAlertViewDelegate> delegate,
                std::optional<std::string> cancelButtonTitle, std::vector<std::string> otherButtonTitles = {});

    const std::string title, message;
    std::weak_ptr<UIAlertViewDelegate> delegate;
    const std::vector<std::string>& buttonTitles() const { return buttonTitles_; }
    std::optional<size_t> cancelButtonIndex() const { return cancelButtonIndex_; }

    void show();
    bool isVisible() const;
    void dismiss();  // without an answer

private:
    void answer(size_t index);
    std::vector<std::string> buttonTitles_;
    std::optional<size_t> cancelButtonIndex_;
    std::weak_ptr<UIWindow> window_;  // the screen holds the window, and that the alert
};

}  // namespace dulm
