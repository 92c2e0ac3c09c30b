#pragma once
#include "platform/ui/image_view.h"
#include "platform/ui/label.h"

namespace dulm {

class JEUHelpPopupView;

class JEUHelpPopupViewDelegate {
public:
    virtual ~JEUHelpPopupViewDelegate() = default;
    virtual void helpPopupViewDidHide(JEUHelpPopupView&) {}  // not when another has taken its place
};

/// A bubble with a picture, a title and perhaps more, in the middle of the screen, until it is tapped. There is one at a time. Main thread.
class JEUHelpPopupView : public UIView {
public:
    static void showPopupInView(UIView& view, std::shared_ptr<UIImage> image, const std::string& title, const std::string& body = "",
                                std::weak_ptr<JEUHelpPopupViewDelegate> delegate = {});
    static void hidePopupAfterDelay(double delay);
    static std::shared_ptr<JEUHelpPopupView> currentPopup();
    static bool isPopupVisible() { return currentPopup() != nullptr; }

    /// Centred, with any number of lines and a shadow below its letters.
    static std::shared_ptr<UILabel> labelWithFont(const UIFont& font, const UIColor& textColor, const UIColor& shadowColor);

    JEUHelpPopupView();
    const std::shared_ptr<UIImageView> innerView = make<UIImageView>(), imageView = make<UIImageView>();
    const std::shared_ptr<UILabel> titleView, bodyTextView;
    std::weak_ptr<JEUHelpPopupViewDelegate> delegate;

    void hideAfterDelay(double delay);  // only the first call counts
    void touchesEnded(const UITouches&, const UIEvent&) override { hideAfterDelay(0); }

private:
    void doLayout();
    bool isHiding_ = false;
};

}  // namespace dulm
