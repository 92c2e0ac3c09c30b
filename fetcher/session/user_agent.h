#pragma once
#include <string>

#include "platform/system/bundle.h"

namespace dulm {

// How the application names itself to servers.

/// "com.quemba.dulm/1.6.10 iPhone/8.4 hw/iPhone7_2"
std::string StandardUserAgent(const NSBundle& bundle = NSBundle::mainBundle());
std::string UserAgentAppToken(const NSBundle& bundle = NSBundle::mainBundle());
std::string UserAgentSystemToken();
/// Text that can stand in a header as one word.
std::string CleanUserAgentToken(std::string_view text);

}  // namespace dulm
