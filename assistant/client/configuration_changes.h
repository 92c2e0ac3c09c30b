#pragma once
#include "assistant/card_rules/configuration.h"

namespace dulm {

// Changes to an account's settings are a configuration themselves: it holds only what differs, with a mark on what is to go. The elements
// of its lists are shared, and never changed in place.

/// Makes the changes come true. What is new goes to the front of its list, as at the server.
void applyConfigurationChanges(const HXBTarnwellConfiguration& changes, HXBTarnwellConfiguration& configuration);
/// Joins two sets of changes. Of two for one thing the later stays.
void addConfigurationChanges(const HXBTarnwellConfiguration& later, HXBTarnwellConfiguration& earlier);

/// Of a switch, a choice, a video provider or the line-up; null when it isn't set. Teams and stocks come as lists of their messages.
Value configurationValueForKey(const HXBTarnwellConfiguration& configuration, const std::string& key);
/// The change that gives the key that value. Lists are changed one element at a time, so for their keys it is empty.
std::shared_ptr<HXBTarnwellConfiguration> configurationChangeForKey(const std::string& key, const Value& value);

}  // namespace dulm
