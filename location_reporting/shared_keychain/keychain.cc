/*
 * Creates a store only for a valid scheme and a positive level, builds the accounts under which
 * items are filed, and runs the tests' contention block.
 */
#include "location_reporting/shared_keychain/keychain.h"

#include "location_reporting/rules/identifying_url_scheme.h"
#include "location_reporting/runtime/logger.h"
#include "location_reporting/shared_keychain/items.h"

namespace dulm {

std::shared_ptr<ULRKeychain> ULRKeychain::create(const std::string& identifyingURLScheme, int64_t libraryLevel) {
    ULRRequirements require(typeid(ULRKeychain));
    require(ulrIsValidAppIdentifyingURLScheme(identifyingURLScheme), "%@ requires identifying URL scheme.");
    require(libraryLevel > 0, "%@ requires library level.");
    return require.met() ? make<ULRKeychain>(identifyingURLScheme, libraryLevel) : nullptr;
}

Result<std::string> ULRKeychain::accountForUser(const std::string& userID) {
    if (userID.empty()) return ULRKeychainError(ULRErrorMissingUserID, "SSO identity missing user ID.");
    return userID;
}

Result<std::string> ULRKeychain::accountForUserID(const std::string& userID, const Device& device) {
    const auto account = accountForUser(userID);
    if (!account) return account;
    if (!device) return ULRKeychainError(ULRErrorInvalidDevice, "invalid ULR identity device.");
    // User "42" on device 7 gives "42:7". The user was checked first, so an empty ID is reported
    // even when the device is null too.
    return format("%@:%d", userID, device->deviceID);
}

bool ULRKeychain::isOfMissingApplication(const std::string& scheme) const {
    // The application itself never counts as missing, and another one only when its state is
    // NotInstalled, so doubt keeps a record.
    return scheme != identifyingURLScheme_ && ulrAppInstallStateForIdentifyingURLScheme(scheme) == ULRAppInstallState::NotInstalled;
}

void ULRKeychain::setTestingContentionBlock(Job block) {
    std::lock_guard guard(lock_);
    testingContentionBlock_ = std::move(block);
}

void ULRKeychain::letOthersIn() {
    // Copied under the lock and run outside it, so the block may call this store again, as the
    // tests' blocks do.
    Job block;
    {
        std::lock_guard guard(lock_);
        block = testingContentionBlock_;
    }
    if (block) block();
}

}  // namespace dulm
