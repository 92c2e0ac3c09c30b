#pragma once
#include <string>

namespace dulm {

// The applications that carry the library know each other by a URL scheme of each. For any thread.

enum class ULRAppInstallState { Unknown = -1, NotInstalled = 0, Installed = 1 };

/// Lower-case letters, digits, "+", "." and "-", a letter first.
bool ulrIsValidAppIdentifyingURLScheme(const std::string& scheme);
/// Whether the phone has the application; unknown when this one may not ask for it.
ULRAppInstallState ulrAppInstallStateForIdentifyingURLScheme(const std::string& scheme);

}  // namespace dulm
