/*
 * Holds the assistant's members that do more than make an object or return a field.
 */
#include "assistant/client/assistant.h"

#include "assistant/client/account_preferences.h"
#include "foundation/logging/log.h"

namespace dulm {

void JEUReminderManager::setEnabled(bool enabled) {
    // Logs only when the switch goes from true to false, so a second setEnabled(false) stays
    // quiet.
    if (std::exchange(enabled_, enabled) && !enabled) logError("Disabling the reminder manager");
}

std::shared_ptr<JEUVeyAccountPreferencesProtocol> JEUAssistant::makeVeyPreferences(const std::shared_ptr<JEUAccount>& account) {
    return make<JEUVeyAccountPreferences>(account);
}

std::shared_ptr<NSObject> JEUAssistant::parsePlaceSuggestion(const Data& data) {
    try {
        return parseFromData<HXBPlaceSuggestion>(data);
    } catch (const NSException&) { return nullptr; }
}

}  // namespace dulm
