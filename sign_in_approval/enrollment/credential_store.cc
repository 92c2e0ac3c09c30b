/*
 * Keeps the device's key pair and the accounts' enrolments, and opens service messages with them.
 * sortedEnrollmentsForUserID mends dates and sets the order that choosing, limiting and pruning
 * rely on. An enrolment is added unverified; it becomes verified through
 * updateLifetimeForKeyHandle, or when payloadFromServerMessage decrypts a message with its key,
 * which also prunes older ones. Nothing is cached here: a record is a copy, and a change to it
 * counts once updateEnrollment has written it back.
 */
#include "sign_in_approval/enrollment/credential_store.h"

#include <algorithm>

#include "platform/storage/keychain.h"
#include "sign_in_approval/app_info.h"
#include "sign_in_approval/date_provider.h"
#include "sign_in_approval/errors.h"

namespace dulm {

constexpr const char *privateDeviceKeyName = "deviceKey", *publicDeviceKeyName = "devicePubKey";
constexpr size_t mostEnrollments = 20;
constexpr double toleratedSecondsAhead = 60;

// The device's key pair

static bool isPublicKeyForPrivateKey(const SMKeyPair& pair) {
    // Signs a fixed text with one half and verifies it with the other, which shows that the two
    // belong together.
    const Data probe(std::string("paired"));
    const auto signature = SMCryptoOps::signData(probe, pair.privateKey);
    return signature && SMCryptoOps::verifyData(probe, *signature, pair.publicKey);
}

/// None when there is no sound one; an error while the keychain can't be read.
static Result<std::optional<SMKeyPair>> userKeyPairStoredForDevice() {
    const auto privateBytes = VOBKeychain::kibronaDataForKey(privateDeviceKeyName);
    const auto publicBytes = VOBKeychain::kibronaDataForKey(publicDeviceKeyName);
    for (const auto* bytes : {&privateBytes, &publicBytes}) {
        if (*bytes) continue;
        // Only a missing item may count as "no pair". Other failures have to reach the caller as
        // an error, or userKeyPairForDevice would replace a pair that is still good.
        if (bytes->error().code() != errSecItemNotFound) return bytes->error();
        return std::optional<SMKeyPair>();
    }
    const SMKeyPair pair{VOBKeyEncoding::publicKeyFromKeyData(*publicBytes), VOBKeyEncoding::privateKeyFromKeyData(*privateBytes)};
    return isPublicKeyForPrivateKey(pair) ? std::optional(pair) : std::nullopt;
}

static bool saveUserKeyPairForDevice(const SMKeyPair& pair) {
    const auto privateBytes = VOBKeyEncoding::encodePrivateKey(pair.privateKey);
    const auto publicBytes = VOBKeyEncoding::encodePublicKey(pair.publicKey);
    // If the second write fails, a new private half lies beside an old public one or none.
    // userKeyPairStoredForDevice notices at the next read, and a new pair is made.
    return privateBytes && publicBytes && VOBKeychain::setKibronaData(*privateBytes, privateDeviceKeyName) &&
           VOBKeychain::setKibronaData(*publicBytes, publicDeviceKeyName);
}

std::optional<SMKeyPair> VOBCredentialStore::userKeyPairForDevice() {
    const auto stored = userKeyPairStoredForDevice();
    if (!stored) return std::nullopt;  // another pair would make the enrolments worthless
    if (*stored) return *stored;
    const auto pair = SMCryptoOps::generateEcP256KeyPair();
    // A pair that couldn't be saved isn't handed out, since the next call would come up with a
    // different one.
    return pair && saveUserKeyPairForDevice(*pair) ? pair : std::nullopt;
}

// Enrolments

static void limitKeysForUserID(const std::string& userID) {
    const auto sorted = VOBCredentialStore::sortedEnrollmentsForUserID(userID);
    // Starts at index 19, so that 19 stay and the one about to be added makes 20. With 21 stored,
    // the last two in the order go.
    for (size_t place = mostEnrollments - 1; place < sorted.size(); ++place)
        VOBKeychain::removeEnrollmentForKeyHandle(sorted[place].keyHandle);
}

std::optional<VOBEnrollment> VOBCredentialStore::enrollmentAddedForUserID(const std::string& userID, const SMSecretKey::Ref& masterKey,
                                                                          double lifetime, std::optional<std::string> appURLScheme,
                                                                          std::optional<Data> deviceAPNToken) {
    VOBEnrollment enrollment{
        .userID = userID,
        .counter = int64_t(randomBits() & INT64_MAX),
        .creationDate = VOBDateProvider::currentDate(),
        .lifetime = lifetime,
        .appBundleId = VOBAppInfo::currentBundleIdentifier(),
        .appURLScheme = std::move(appURLScheme),
        .deviceAPNToken = std::move(deviceAPNToken),
    };
    // Before the add: a new record is unverified and sorts behind the verified ones, so afterwards
    // it could be the very one removed.
    limitKeysForUserID(userID);
    return VOBKeychain::addNewEnrollment(enrollment, masterKey) ? std::optional(enrollment) : std::nullopt;
}

bool VOBCredentialStore::updateLifetimeForKeyHandle(const Data& keyHandle, double lifetime) {
    auto enrollment = enrollmentForKeyHandle(keyHandle);
    if (!enrollment) return false;
    // The creation date stays, so the new lifetime counts from then and not from now.
    enrollment->lifetime = lifetime;
    enrollment->verified = true;
    return VOBKeychain::updateEnrollment(*enrollment);
}

void VOBCredentialStore::incrementEnrollmentCounter(VOBEnrollment& enrollment) {
    // The sum is unsigned because signed overflow is undefined. INT64_MAX + 1 turns negative in
    // the cast, and max makes it 0.
    enrollment.counter = std::max<int64_t>(0, int64_t(uint64_t(enrollment.counter) + 1));
    VOBKeychain::updateEnrollment(enrollment);
}

std::vector<VOBEnrollment> VOBCredentialStore::sortedEnrollmentsForUserID(const std::string& userID) {
    // A keychain that can't be read gives an empty list, the same as an account without
    // enrolments.
    auto enrollments = VOBKeychain::enrollmentsForUserID(userID).value_or(std::vector<VOBEnrollment>());
    const Date now = VOBDateProvider::currentDate();
    for (auto& enrollment : enrollments) {
        const double ahead = enrollment.created() - now;
        if (ahead <= toleratedSecondsAhead) continue;
        // Here ahead is over 60, so the quotient lies between 0 and 1: 120 seconds ahead becomes
        // now - 0.5, and 600 becomes now - 0.1. What was later stays later.
        enrollment.creationDate = now - toleratedSecondsAhead / ahead;  // just before now, and in the same order
        VOBKeychain::updateEnrollment(enrollment);
    }
    std::stable_sort(enrollments.begin(), enrollments.end(), [](const VOBEnrollment& a, const VOBEnrollment& b) {
        return a.verified != b.verified ? a.verified : a.created() > b.created();
    });
    return enrollments;
}

std::optional<VOBEnrollment> VOBCredentialStore::enrollmentForUserID(const std::string& userID) {
    const auto sorted = sortedEnrollmentsForUserID(userID);
    return sorted.empty() ? std::nullopt : enrollmentForKeyHandle(sorted.front().keyHandle);
}

bool VOBCredentialStore::isEnrollmentNeededForUserID(const std::string& userID) {
    const auto enrollment = enrollmentForUserID(userID);
    return !enrollment || enrollment->runsOut() <= VOBDateProvider::currentDate();
}

void VOBCredentialStore::deleteKeysForUserID(const std::string& userID, const Data& olderThanKeyHandle) {
    const auto sorted = sortedEnrollmentsForUserID(userID);  // first: it may move the reference's date
    auto reference = enrollmentForKeyHandle(olderThanKeyHandle);
    if (!reference || reference->userID != userID) return;
    int older = 0;
    // Verified ones come first, each group from new to old, so the first older record met is the
    // newest verified one, if there is any, and it stays. With verified ones of days 5, 3 and 1
    // and day 5 as the reference, day 3 stays and day 1 goes. Newer ones aren't touched.
    for (const auto& enrollment : sorted)
        if (enrollment.created() < reference->created() && ++older > 1) deleteEnrollmentForKeyHandle(enrollment.keyHandle);
    if (!std::exchange(reference->verified, true)) VOBKeychain::updateEnrollment(*reference);
}

Result<VOBTransportPayload> VOBProtocolManager::payloadFromServerMessage(const Data& bytes) {
    const auto keyHandle = VOBTransportCrypto::keyHandleFromServerMessage(bytes);
    if (!keyHandle) return errorOf(VOBError::UnexpectedResponse);
    const auto masterKey = VOBCredentialStore::masterKeyForKeyHandle(*keyHandle);
    const auto enrollment = VOBCredentialStore::enrollmentForKeyHandle(*keyHandle);
    if (!masterKey || !enrollment) return errorOf(VOBError::MissingKeys);
    const auto payload = VOBTransportCrypto::payloadFromServerMessage(bytes, masterKey);
    if (!payload) return errorOf(VOBError::Crypto);
    // Pruning waits until decryption has worked, as that is what shows that the service holds this
    // master key.
    VOBCredentialStore::deleteKeysForUserID(enrollment->userID, *keyHandle);
    return *payload;
}

}  // namespace dulm
