#pragma once
#include "platform/graphics/attributed_string.h"
#include "ui/kit/core/color_group.h"
#include "ui/kit/dialogs/messages/hud_resources.h"

namespace dulm {

class FUEHUDMessageView;

/// A button of a message.
struct FUEHUDMessageAction {
    std::string title;
    Job handler;
    std::string accessibilityIdentifier;
};

/// What every message has, as a value.
class FUEHUDMessageProperties {
public:
    std::string text;
    std::vector<NSRange> boldRanges;  // of the text, in bytes
    std::string accessibilityLabel;   // spoken instead of the text
    std::string voiceNotificationText() const { return accessibilityLabel.empty() ? text : accessibilityLabel; }
    std::vector<FUEHUDMessageAction> actions;

    /// It replaces messages of the same category; without one, it replaces all.
    std::optional<std::string> category;
    double duration() const { return duration_; }  // seconds
    void setDuration(double seconds) { duration_ = std::min(seconds, longestDuration); }
    /// Runs once, after the handler of a tapped action, when the message leaves the screen or is dropped from the queue.
    std::function<void(bool userInteraction)> completionHandler;

    UIColor backgroundColor = hudBackgroundColor();
    std::optional<UIColor> buttonTextColor, highlightedButtonTextColor;
    void setColorGroup(const BWLColorGroup& group);  // sets these two

    // For views of one's own; the standard one doesn't look at them
    std::shared_ptr<UIImage> image;
    int64_t displayType = 0;
    NSTextAlignment textAlignment() const {
        return textAlignment_.value_or(!image && actions.empty() ? NSTextAlignmentCenter : NSTextAlignmentLeft);
    }
    void setTextAlignment(NSTextAlignment alignment) { textAlignment_ = alignment; }

private:
    static constexpr double longestDuration = 10;
    double duration_ = 4;
    std::optional<NSTextAlignment> textAlignment_;
};

/// A line of text that shows at the bottom of the screen for a few seconds (hud_manager.h). It may be filled on any thread; its handlers
/// run on the main queue. A subclass with a view of its own overrides both virtual functions:
///
///     Ref copy() const override { return withPropertiesCopiedTo(make<Toast>(avatar, name)); }
class FUEHUDMessage : public NSObject, public FUEHUDMessageProperties {
public:
    using Ref = std::shared_ptr<FUEHUDMessage>;
    using DismissHandler = std::function<void(bool userInitiated, const FUEHUDMessageAction* action)>;
    static Ref messageWithText(std::string text);

    virtual Ref copy() const { return withPropertiesCopiedTo(make<FUEHUDMessage>()); }
    virtual std::shared_ptr<FUEHUDMessageView> makeView(DismissHandler handler);

    // A handler runs later, and the completion after it; without a handler, the completion runs at once.
    void executeActionHandler(const FUEHUDMessageAction* action, Job completion = {}) const;
    void executeCompletionHandlerWithUserInteraction(bool userInteraction, Job completion = {}) const;

protected:
    Ref withPropertiesCopiedTo(Ref copy) const;
};

}  // namespace dulm
