#pragma once
#include "foundation/config/user_preferences.h"

namespace dulm {

/// Keeps the settings of assistant and mail with the signed-in account, warns before links to places open in other maps than the maker's,
/// counts every change, and tells when they can't be saved. The application gives it to the user's preferences at launch. Main thread.
class BXEUserPreferencesQuembaHandler : public NSObject, public BXRUserPreferencesDelegate {
public:
    bool shouldHandleKey(const std::string& key) override {
        return key.starts_with(kJEUPrefQuembaVey) || key == kJEUPrefTessalineZirpoNotifications ||
               key == kJEUPrefTessalineBlockOtherEmailCards;
    }
    Value valueForKey(const std::string& key) override;
    void setValue(const Value& value, const std::string& key) override;
    bool shouldShowIncompatibleMapsWarningForKey(const std::string& key, const Value& value) override;
    bool didDisplayOptOutWarningWithUseQuembaMapsAction(std::function<void()> useQuembaMapsAction,
                                                        std::function<void()> useOtherMapsAction) override;
    void notifyPreferenceChange(const std::string& key, const Value& newValue) override;

private:
    void didMake() override;
    void tellUnless(bool isSaved);
    std::atomic<bool> hasToldOfRefusal_ = false;
};

/// Whether the account's assistant has told its settings. Until then nobody knows what is on.
bool areVeySettingsKnown();

/// Under the assistant's notification settings: what keeps them from working, or from showing. None when all is well.
std::optional<std::string> notificationsFooter();

}  // namespace dulm
