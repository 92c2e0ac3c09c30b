#pragma once
#include "sign_in_approval/prompts/prompt.h"

namespace dulm {

/// The ten newest prompts, kept from one launch to the next. What it hands out are copies. A prompt's banner goes when the prompt does.
/// Main thread.
class VOBPromptStore : public NSObject {
public:
    static VOBPromptStore& promptStore() { return shared<VOBPromptStore>(); }

    /// Those that are stored already stay as they are. New ones get a banner, unless their push was one.
    void addPrompts(const VOBPrompts& prompts, bool hadAPNAlert);
    VOBPrompts sortedPrompts() const;  // the newest first
    VOBPrompt::Ref mostRecentPrompt() const;
    size_t numberOfPrompts() const { return sortedPrompts().size(); }

    bool removePrompt(VOBPrompt& prompt);  // whether it was there
    void clearExpiredPrompts();            // also by itself, when the application comes to the front or leaves it
    void clearPromptsOfUser(const std::string& userID);
    void clearAllPrompts();

private:
    void didMake() override;
    bool removePromptsIf(const std::function<bool(const VOBPrompt&)>& leaves);
    void storeNewPromptArray(VOBPrompts prompts);
};

}  // namespace dulm
