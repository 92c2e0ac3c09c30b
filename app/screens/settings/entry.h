#pragma once
#include "platform/base/value.h"

namespace dulm {

// An entry of "Preferences.plist" is a dictionary that describes a group, a setting or a choice. These read what all of them have in
// common: what the user reads, and whether it shows. Main thread.

/// The name of an entry, or of a bare text, in the user's language; none for an entry that doesn't show.
std::optional<std::string> localizedInfoString(const Value& info);
std::string localizedDescriptionStringFromDictionary(const Dictionary& entry);  // empty where it has none
bool shouldShowDictionary(const Dictionary& entry);

std::optional<std::string> idOfEntry(const Dictionary& entry);  // the key of its setting
Value valueOfEntry(const Dictionary& entry);                    // its setting's; null where it has none

}  // namespace dulm
