#pragma once
#include "sign_in_approval/enrollment/keychain.h"
#include "sign_in_approval/transport_crypto.h"

namespace dulm {

/// The device's key pair and the accounts' enrolments. An account may have several: the service may still use an older one when a newer
/// one is made. All state lies in the keychain. Main thread.
struct VOBCredentialStore {
    /// Made on first use, and again when the stored halves don't belong together; none when it can't be saved.
    static std::optional<SMKeyPair> userKeyPairForDevice();

    /// Stored, and not yet verified. Where the account has 20, the last in order makes room.
    static std::optional<VOBEnrollment> enrollmentAddedForUserID(const std::string& userID, const SMSecretKey::Ref& masterKey,
                                                                 double lifetime, std::optional<std::string> appURLScheme = {},
                                                                 std::optional<Data> deviceAPNToken = {});
    static bool updateLifetimeForKeyHandle(const Data& keyHandle, double lifetime);  // which verifies it
    static void incrementEnrollmentCounter(VOBEnrollment& enrollment);

    /// Verified ones first, then the newest. Dates of creation that lie in the future are mended on the way.
    static std::vector<VOBEnrollment> sortedEnrollmentsForUserID(const std::string& userID);
    static std::optional<VOBEnrollment> enrollmentForUserID(const std::string& userID);  // the first of them
    static bool isEnrollmentNeededForUserID(const std::string& userID);
    static std::optional<VOBEnrollment> enrollmentForKeyHandle(const Data& handle) { return VOBKeychain::enrollmentForKeyHandle(handle); }
    static SMSecretKey::Ref masterKeyForKeyHandle(const Data& handle) { return VOBKeychain::masterKeyForKeyHandle(handle); }

    /// The service has shown that it knows this key: it is verified, and of the older ones only one stays.
    static void deleteKeysForUserID(const std::string& userID, const Data& olderThanKeyHandle);
    static bool deleteEnrollmentForKeyHandle(const Data& handle) { return VOBKeychain::removeEnrollmentForKeyHandle(handle); }
    static bool removeAllEnrollmentsForUserID(const std::string& userID) { return VOBKeychain::removeEnrollmentsForUserID(userID); }
    static bool removeAllEnrollments() { return VOBKeychain::removeAllEnrollments(); }
};

struct VOBProtocolManager {
    /// Opens a message of the service with the key of whichever enrolment it names, and prunes those that are older.
    static Result<VOBTransportPayload> payloadFromServerMessage(const Data& bytes);
};

}  // namespace dulm
