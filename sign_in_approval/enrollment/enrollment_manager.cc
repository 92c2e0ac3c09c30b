/*
 * Runs an enrolment as two queries to the service. The answer to the first goes from
 * enrollWithAuth to finalizeEnrollmentWithResponse, which derives the master key, stores a
 * short-lived enrolment and sends the second; handleFinishResponse then extends the stored record
 * or leaves it to run out. failureCount_ spans the attempts and decides how long an unfinished
 * record lives. isValidEnrollment accepts such a record while it lives, so its life is also the
 * wait before a caller that asks there tries again.
 */
#include "sign_in_approval/enrollment/enrollment_manager.h"

#include "foundation/config/hosts.h"
#include "sign_in_approval/app_info.h"
#include "sign_in_approval/date_provider.h"
#include "sign_in_approval/device_info.h"
#include "sign_in_approval/errors.h"

namespace dulm {

constexpr double longestSetupSeconds = 120;
// One minute, 6 hours and 30 days.
constexpr double unfinishedLifetimeSeconds = 60, lifetimeAfterManyFailuresSeconds = 21600, finishedLifetimeSeconds = 2592000;
// 60 days, twice the life of a finished enrolment.
constexpr double trustInNewerRecordsSeconds = 5184000;
constexpr int64_t manyEnrollmentFailures = 5;

static auto queryToSetUp(THZVInvocationReason reason) {
    const auto device = VOBDeviceInfo::defaultDeviceInfo();
    const auto classifier = make<PWXDSendolium_DeviceClassifier>();
    // Taken from defaultDeviceInfo, as is the record in enrollmentMessageWithAccessToken, so that
    // both queries describe the phone alike.
    classifier->setDeviceOsVersionCode(device->deviceOsVersionCode());
    classifier->setDeviceSoftwarePackage(device->deviceSoftwarePackage());
    classifier->setDeviceSoftwareVersionCode(device->deviceSoftwareVersionCode());
    classifier->setDeviceType("ios");

    const auto request = make<PWXDSendolium_SetupEnrollmentRequest>();
    request->setApplicationId(hosts::domain);
    request->setDeviceClassifier(classifier);
    request->setInvocationReason(int32_t(reason));
    request->setTypes({"hzvV1"});
    request->setUseLegacyCrypto(false);
    return PWXDSendoliumQuery_EnrollmentSetup::queryWithObject(request);
}

static std::optional<Data> enrollmentMessageWithAccessToken(const std::string& accessToken, const VOBEnrollment& enrollment,
                                                            const SMSecretKey::Ref& masterKey, const std::string& sessionId,
                                                            const SMKeyPair& deviceKeys) {
    const auto info = VOBDeviceInfo::defaultDeviceInfo();
    // The session id travels as bytes in here and as text in the request around the message; both
    // come from the same string.
    info->setEnrollmentSessionId(bytesFromSendoliumText(sessionId));
    info->setUserPublicKey(VOBKeyEncoding::encodePublicKey(deviceKeys.publicKey).value());
    info->setDeviceMasterKeyHash(VOBEnrollmentCrypto::hashFromMasterKey(*masterKey));
    info->setOauthToken(accessToken);
    info->setKeyHandle(enrollment.keyHandle);
    info->setCounter(enrollment.counter);
    if (enrollment.deviceAPNToken) info->setApnRegistrationId(*enrollment.deviceAPNToken);
    // A token alone isn't enough: the app must also be able to display what arrives.
    info->setNotificationEnabled(enrollment.deviceAPNToken && VOBAppInfo::canDisplayNotifications());
    return VOBEnrollmentCrypto::encryptedMessageWithDeviceInfo(*info, masterKey, deviceKeys.privateKey);
}

static auto queryToFinishWithEphemeralKeyPair(const SMKeyPair& ephemeral, const std::string& sessionId, const Data& enrollmentMessage) {
    const auto request = make<PWXDSendolium_FinishEnrollmentRequest>();
    // Goes beside the message and not inside it, since the service needs this key to derive the
    // master key that the message is sealed with.
    request->setDeviceEphemeralKey(sendoliumTextFromBytes(VOBKeyEncoding::encodePublicKey(ephemeral.publicKey).value()));
    request->setEnrollmentSessionId(sessionId);
    request->setEnrollmentMessage(sendoliumTextFromBytes(enrollmentMessage));
    return PWXDSendoliumQuery_EnrollmentFinish::queryWithObject(request);
}

void VOBEnrollmentManager::enrollWithAuth(const Auth& auth, THZVInvocationReason reason, Callback callback) {
    const auto service = VOBServiceSendoliumFactory::serviceFactory().serviceWithAuthorization(auth);
    const Date start = VOBDateProvider::currentDate();
    // The closure's copy of service keeps it alive until the answer is there, when it is needed
    // for the second query.
    const auto answered = [=, this](const auto&, const std::shared_ptr<PWXDObject>& response, const NSError& error) {
        if (error) {
            ++failureCount_;
            return callback({}, error);
        }
        // Counted from before the request was sent. A late answer, like a malformed one, is
        // reported but doesn't raise failureCount_.
        if (VOBDateProvider::currentDate() - start > longestSetupSeconds) return callback({}, errorOf(VOBError::ExpiredEnrollment));
        finalizeEnrollmentWithResponse(std::dynamic_pointer_cast<PWXDSendolium_SetupEnrollmentResponse>(response), auth, *service,
                                       callback);
    };
    service->run(queryToSetUp(reason), weakly(this, answered));
}

void VOBEnrollmentManager::finalizeEnrollmentWithResponse(const std::shared_ptr<PWXDSendolium_SetupEnrollmentResponse>& response,
                                                          const Auth& auth, PWXDSendoliumService& service, const Callback& callback) {
    // A response of another type is null after the cast and ends like an empty one. Infos after
    // the first are ignored.
    const auto info = response && !response->infos().empty() ? response->infos().front() : nullptr;
    if (!info) return callback({}, errorOf(VOBError::UnexpectedResponse));
    const std::string sessionId = info->enrollmentSessionId().value_or("");
    const auto serverKey = VOBKeyEncoding::publicKeyFromKeyData(bytesFromSendoliumText(info->serverEphemeralKey()));
    // Checked before keys are made or a record is stored, so an unusable answer leaves the
    // keychain as it was.
    if (sessionId.empty() || !serverKey) return callback({}, errorOf(VOBError::UnexpectedResponse));

    const auto deviceKeys = VOBCredentialStore::userKeyPairForDevice();
    const auto ephemeral = VOBEnrollmentCrypto::generateEnrollmentKeyAgreementKeyPair();
    if (!deviceKeys || !ephemeral) return callback({}, errorOf(VOBError::MissingKeys));
    // The secret comes from the ephemeral pair and the service's key; the device's lasting pair
    // has no part in it.
    const auto masterKey = VOBEnrollmentCrypto::secretKeyAgreementWithMyKey(ephemeral->privateKey, serverKey);
    // Stored before the message is built, because the message carries the key handle, and the
    // keychain gives that out on storing.
    const auto enrollment = enrollmentCreatedForUserID(auth->identity()->userID(), masterKey);
    if (!enrollment) return callback({}, errorOf(VOBError::CredentialStore));
    const auto message = enrollmentMessageWithAccessToken(auth->accessToken(), *enrollment, masterKey, sessionId, *deviceKeys);
    // From here on a record exists, so the callback gets it along with the error.
    if (!message) return callback(enrollment, errorOf(VOBError::Crypto));

    // Begun before the query goes out and ended after handleFinishResponse, so that the keychain
    // update falls within it too.
    const auto task = VOBAppInfo::beginBestEffortBackgroundTask();
    const auto finished = [=, this](const auto&, const auto&, const NSError& error) {
        handleFinishResponse(error, *enrollment, callback);
        VOBAppInfo::endBackgroundTask(*task);
    };
    service.run(queryToFinishWithEphemeralKeyPair(*ephemeral, sessionId, *message), weakly(this, finished));
}

std::optional<VOBEnrollment> VOBEnrollmentManager::enrollmentCreatedForUserID(const std::string& userID,
                                                                              const SMSecretKey::Ref& masterKey) const {
    // With four failures counted a new record lives 60 seconds, with five it lives 6 hours.
    const double lifetime = failureCount_ < manyEnrollmentFailures ? unfinishedLifetimeSeconds : lifetimeAfterManyFailuresSeconds;
    return VOBCredentialStore::enrollmentAddedForUserID(userID, masterKey, lifetime, appURLScheme, deviceToken);
}

void VOBEnrollmentManager::handleFinishResponse(const NSError& error, VOBEnrollment enrollment, const Callback& callback) {
    // The service's answer decides: a success resets the count even if the keychain update below
    // then fails.
    failureCount_ = error ? failureCount_ + 1 : 0;
    // The stored record keeps its short life and stays unverified. If the service did take the key
    // and only its reply was lost, a later message sealed with that key verifies the record in
    // deleteKeysForUserID.
    if (error) return callback(enrollment, error);
    if (!VOBCredentialStore::updateLifetimeForKeyHandle(enrollment.keyHandle, finishedLifetimeSeconds))
        return callback(enrollment, errorOf(VOBError::CredentialStore));
    // Brings the caller's copy in line with what has just been stored.
    enrollment.lifetime = finishedLifetimeSeconds;
    enrollment.verified = true;
    callback(enrollment, {});
}

bool VOBEnrollmentManager::isValidEnrollment(const std::optional<VOBEnrollment>& enrollment, THZVInvocationReason& reason) const {
    const auto invalidFor = [&reason](THZVInvocationReason why) {
        reason = why;
        return false;
    };
    const Date now = VOBDateProvider::currentDate();
    if (!enrollment) return invalidFor(THZVInvocationReason::ReasonUnknown);
    // Records made by this code have version 0. One with a higher version is accepted for 60 days
    // from its creation, whatever its token and lifetime say, so this has to come before those
    // checks.
    if (enrollment->version > 0 && now - enrollment->created() < trustInNewerRecordsSeconds) return true;
    // Without a token at hand there is nothing to compare, and the stored one stands.
    if (deviceToken && deviceToken != enrollment->deviceAPNToken) return invalidFor(THZVInvocationReason::ReasonAddressChange);
    // This code gives no life above 30 days, so a longer one is treated as due for renewal, just
    // like one that has run out.
    if (enrollment->runsOut() < now || enrollment->lifetime > finishedLifetimeSeconds)
        return invalidFor(THZVInvocationReason::ReasonPeriodic);
    return true;
}

}  // namespace dulm
