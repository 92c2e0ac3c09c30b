#pragma once
#include "platform/base/result.h"

namespace dulm {

/// Makes the phone's items below `area` ("/contacts2/contact/") just these, by the last part of their path. What is there already isn't
/// sent again. Does nothing before the link is brought up; what fails is logged.
void mirrorItems(const std::string& area, const std::map<std::string, Data>& payloads);

}  // namespace dulm
