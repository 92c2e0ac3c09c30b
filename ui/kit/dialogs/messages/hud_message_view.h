#pragma once
#include "platform/ui/button.h"
#include "ui/kit/dialogs/messages/hud_message.h"

namespace dulm {

inline constexpr const char* FUEHUDMessageTitleAutomationIdentifier = "FUEHUDMessageTitleAutomationIdentifier";
inline constexpr const char* FUEHUDMessageButtonPrefix = "FUEHUDMessageButtonPrefix";  // "_0" follows for the first action

/// Shows one message. Constraints place it, so its height comes from its own constraints or its intrinsic size. Main thread.
class FUEHUDMessageView : public UIView {
public:
    FUEHUDMessageView(FUEHUDMessage::Ref message, FUEHUDMessage::DismissHandler dismissHandler)
        : message_(std::move(message)), dismissalHandler_(std::move(dismissHandler)) {}

    const FUEHUDMessage::Ref& message() const { return message_; }
    void dismissWithAction(const FUEHUDMessageAction* action, bool userInitiated);  // only the first call counts
    bool isDismissing() const { return !dismissalHandler_; }

    virtual double maximumWidth() const = 0;                         // on a tablet
    virtual bool shouldWaitForDismissalDuringVoiceover() const = 0;  // instead of leaving when its time is up

private:
    const FUEHUDMessage::Ref message_;
    FUEHUDMessage::DismissHandler dismissalHandler_;
};

/// A dark strip with the text on the left and the buttons on the right. A tap anywhere on it sends it away.
class FUEHUDMessageViewDefault : public FUEHUDMessageView {
public:
    using FUEHUDMessageView::FUEHUDMessageView;
    const std::shared_ptr<UILabel>& label() const { return label_; }

    double maximumWidth() const override;
    bool shouldWaitForDismissalDuringVoiceover() const override { return !message()->actions.empty(); }
    CGSize intrinsicContentSize() const override;
    void layoutSubviews() override;

protected:
    void didMake() override;
    // For subclasses
    virtual bool usesVerticalButtonLayout() const { return false; }  // each button in a row of its own, under the text
    std::shared_ptr<UIImageView> imageView_;                         // left of the text; to be made by the constructor

private:
    void setUpLabel();
    std::shared_ptr<UIButton> makeButton(size_t index);
    void constrainContainer();
    void constrainContent();
    void addButtons();

    const std::shared_ptr<UIControl> containerView_ = make<UIControl>();
    const std::shared_ptr<UIView> contentView_ = make<UIView>(), buttonView_ = make<UIView>();
    const std::shared_ptr<UILabel> label_ = make<UILabel>();
};

}  // namespace dulm
