/*
 * Builds and copies messages and runs their handlers on the main queue, each followed by an
 * optional completion.
 */
#include "ui/kit/dialogs/messages/hud_message.h"

#include "ui/kit/dialogs/messages/hud_message_view.h"

namespace dulm {

void FUEHUDMessageProperties::setColorGroup(const BWLColorGroup& group) {
    buttonTextColor = group.regularColor();
    highlightedButtonTextColor = group.lighterColor();
}

FUEHUDMessage::Ref FUEHUDMessage::messageWithText(std::string text) {
    const auto message = make<FUEHUDMessage>();
    message->text = std::move(text);
    return message;
}

FUEHUDMessage::Ref FUEHUDMessage::withPropertiesCopiedTo(Ref copy) const {
    // Assigns the shared properties alone; whatever a subclass adds must already be in the object
    // passed in, which can't be null.
    static_cast<FUEHUDMessageProperties&>(*copy) = *this;
    return copy;
}

std::shared_ptr<FUEHUDMessageView> FUEHUDMessage::makeView(DismissHandler handler) {
    return make<FUEHUDMessageViewDefault>(strong(this), std::move(handler));
}

// Handler and completion share one job, so nothing else on the queue gets between them.
static void runMessageHandler(Job handler, Job completion) {
    if (handler)
        mainQueue()->async([handler = std::move(handler), completion = std::move(completion)] {
            handler();
            if (completion) completion();
        });
    else if (completion)
        completion();
}

void FUEHUDMessage::executeActionHandler(const FUEHUDMessageAction* action, Job completion) const {
    runMessageHandler(action ? action->handler : nullptr, std::move(completion));
}

void FUEHUDMessage::executeCompletionHandlerWithUserInteraction(bool userInteraction, Job completion) const {
    // Keeps its own copy of the handler, so the message may change or go before the job runs. An
    // empty handler is replaced by null below, as calling it would throw.
    const Job handler = [handler = completionHandler, userInteraction] { handler(userInteraction); };
    runMessageHandler(completionHandler ? handler : nullptr, std::move(completion));
}

}  // namespace dulm
