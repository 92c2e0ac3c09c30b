#pragma once
#include <string>
#include <vector>

#include "platform/base/property.h"

namespace dulm {

/// An area of the program whose lines carry a hash tag, and whether they reach the console. The switches are flipped on the
/// main thread, at start-up.
class BXRLogComponent : public NSObject {
public:
    static const std::vector<std::shared_ptr<BXRLogComponent>>& components();

    /// Flips the switch of every component that the user defaults name. Once, at start-up: a second time flips them back.
    static void loadLogToConsoleChangesFromUserDefaults();
    static void saveLogToConsoleChangesToUserDefaults();

    BXRLogComponent(std::string name, std::string tag, bool logs)
        : componentName(std::move(name)), hashTag(std::move(tag)), logToConsoleStaticDefault(logs), logToConsole(logs) {}
    std::string description() const override;

    std::string componentName, hashTag;
    const bool logToConsoleStaticDefault;
    Property<bool> logToConsole;
};

}  // namespace dulm
