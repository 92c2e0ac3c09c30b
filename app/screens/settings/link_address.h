#pragma once
#include "platform/url/url.h"

namespace dulm {

/// Where an entry of "Preferences.plist" leads that is a link: its address, or a path on the user's search domain, with what the page wants
/// to know of this phone. Empty for an address that is none.
NSURL bxe_urlForQuembaPreference(const Dictionary& entry);

}  // namespace dulm
