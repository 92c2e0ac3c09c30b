/*
 * Keeps the list of log components and stores which of their console switches differ from the
 * built-in default. The user defaults hold just the hash tags of those that differ: loading flips
 * the switches named there, and saving builds the array anew by comparing each switch with its
 * default.
 */
#include "foundation/logging/log_component.h"

#include "platform/storage/user_defaults.h"

namespace dulm {

constexpr const char* changedSettingsKey = "kBXEConsoleLoggingChangedSettings";

namespace {
struct ComponentList : NSObject {
    const std::vector<std::shared_ptr<BXRLogComponent>> all{make<BXRLogComponent>("BLE Connectivity", "#ble", true)};
};
}  // namespace

const std::vector<std::shared_ptr<BXRLogComponent>>& BXRLogComponent::components() { return shared<ComponentList>().all; }

void BXRLogComponent::loadLogToConsoleChangesFromUserDefaults() {
    // Without a stored array nothing is flipped.
    const auto changed = NSUserDefaults::standardUserDefaults().arrayForKey(changedSettingsKey).value_or(Array());
    for (auto& component : components())
        if (std::find(changed.begin(), changed.end(), Value(component->hashTag)) != changed.end())
            component->logToConsole = !component->logToConsole;
}

void BXRLogComponent::saveLogToConsoleChangesToUserDefaults() {
    Array changed;
    // With a default of on, "#ble" is listed once it is switched off and disappears from the array
    // when it is on again.
    for (auto& component : components())
        if (component->logToConsole != component->logToConsoleStaticDefault) changed.push_back(component->hashTag);
    NSUserDefaults::standardUserDefaults().setObject(changed, changedSettingsKey);
}

std::string BXRLogComponent::description() const { return format("<%@: %@ \"%@\" %d>", isa(), componentName, hashTag, logToConsole.get()); }

}  // namespace dulm
