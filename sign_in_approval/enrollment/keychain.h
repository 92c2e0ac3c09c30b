#pragma once
#include "sign_in_approval/enrollment/enrollment.h"
#include "sign_in_approval/secure_message/keys.h"

namespace dulm {

/// How the library's secrets lie in the keychain: an item for each enrolment, and items with a name. Only a failed write of the latter
/// is logged. Main thread.
struct VOBKeychain {
    static constexpr uint32_t enrollmentKeychainType = 1801613934;  // "kbrn"

    /// Gives the record its key handle. Refuses one that has a handle, or is verified.
    static bool addNewEnrollment(VOBEnrollment& enrollment, const SMSecretKey::Ref& masterKey);
    static bool updateEnrollment(const VOBEnrollment& enrollment);
    static std::optional<std::vector<VOBEnrollment>> enrollmentsForUserID(const std::string& userID);  // none: the keychain has failed
    static std::optional<VOBEnrollment> enrollmentForKeyHandle(const Data& keyHandle);
    static SMSecretKey::Ref masterKeyForKeyHandle(const Data& keyHandle);
    static bool removeEnrollmentForKeyHandle(const Data& keyHandle);
    static bool removeEnrollmentsForUserID(const std::string& userID);  // true also when there were none
    static bool removeAllEnrollments();

    static constexpr const char* allUsers = "All";
    static Result<> setKibronaData(const Data& data, const std::string& key, const std::string& userID = allUsers);
    /// That there is none is an error, `errSecItemNotFound`.
    static Result<Data> kibronaDataForKey(const std::string& key, const std::string& userID = allUsers);
    static void removeKibronaDataForKey(const std::string& key, const std::string& userID = allUsers);

    static std::string kibronaServiceNameForKey(const std::string& key);
    static std::optional<std::string> kibronaEnrollmentServiceNameForUserID(const std::string& userID);  // one that is free
    static std::optional<std::string> appAccessGroup();
    static std::optional<std::string> accessGroup();  // the same, remembered
};

}  // namespace dulm
