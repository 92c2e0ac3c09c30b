#pragma once
#include <optional>
#include <string>

#include "platform/base/result.h"

namespace dulm {

/// Whether this application may use the keychain group that the maker's applications share for the location library, and what it is called.
/// Found out by way of two probing items. A yes holds for the whole process; before it, the keychain may only be locked, and is asked
/// again. For any thread.
struct ULRKeychainAccess {
    /// Gives the program its right to the group. At launch, before any other thread uses the keychain.
    static void joinSharedAccessGroup();

    static std::optional<std::string> currentAppIdentifierPrefix();
    static std::optional<std::string> accessGroup();
    static bool appHasULRKeychainGroupAccess();
    static Result<> appMeetsKeychainConstraints();
};

}  // namespace dulm
