#pragma once
#include "platform/base/result.h"

namespace dulm {

/// Makes the phone's items below `area` ("/contacts2/contact/") just these, by the last part of their path. What is there already isn't
/// sent again. Does nothing before the link is brought up. What the disk refuses is logged, and tried again until it works or other items
/// take their place.
void mirrorItems(const std::string& area, const std::map<std::string, Data>& payloads);

}  // namespace dulm
