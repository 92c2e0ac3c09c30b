#pragma once
#include "sign_in_approval/service.h"

namespace dulm {

/// The application's door to sign-in approval. Keeps all accounts of one sign-in service enrolled: when it is told to, when an account is
/// added, and when the application comes to the front. Main thread. Callbacks may be empty, and say only that something has ended.
class VOBSSOServiceExtension : public NSObject {
public:
    /// The same one for as long as somebody holds it.
    static std::shared_ptr<VOBSSOServiceExtension> extensionWithSSOService(const std::shared_ptr<SSOService>& service);
    explicit VOBSSOServiceExtension(const std::shared_ptr<SSOService>& service, std::shared_ptr<VOBService> kibronaService = nullptr);
    const std::shared_ptr<SSOService> ssoService;
    const std::shared_ptr<VOBService> kibronaService;

    // Enrolment. A check within ten seconds of the last is left out.

    void updateKibronaEnrollments() { updateKibronaEnrollmentsWithCompletion({}); }
    void updateKibronaEnrollmentsWithCompletion(Job completion);
    /// Then checks wait for the push token. Of those that wait only the latest completion is ever called.
    bool expectsDeviceToken() const { return expectsDeviceToken_; }
    void setExpectsDeviceToken(bool expects);
    const std::optional<Data>& deviceToken() const { return kibronaService->deviceToken(); }
    void setDeviceToken(std::optional<Data> token);  // checks at once
    const std::optional<std::string>& appURLScheme() const { return kibronaService->appURLScheme(); }
    void setAppURLScheme(std::optional<std::string> scheme) { kibronaService->setAppURLScheme(std::move(scheme)); }

    // Prompts and codes

    /// False, and no callback, for a push that isn't this library's.
    bool fetchAndSaveNotificationData(const Dictionary& payload, Job callback);
    void fetchPromptForUserID(const std::string& userID, Job callback);
    std::optional<std::string> offlineOTPForUserID(const std::string& userID) { return appSpecificOTPForUserID(userID, ""); }
    std::optional<std::string> appSpecificOTPForUserID(const std::string& userID, const std::string& package) {
        return kibronaService->offlineOTPForUserID(userID, Data(package));
    }

    // The device's key, for other libraries

    SMPublicKey::Ref hqd_publicKey() const { return kibronaService->publicKey(); }
    SMSecretKey::Ref hqd_symmetricKeyFromPublicKey(const SMPublicKey::Ref& key) const {
        return kibronaService->symmetricKeyFromPublicKey(key);
    }
    SMBuilder::Message hqd_signedCleartextMessageFromPublicMetadata(const Data& publicMetadata, const Data& associatedData) const;

private:
    void didMake() override;
    void identityListChanged(const NSNotification& notification);
    void applicationWillEnterForeground();

    bool expectsDeviceToken_ = false;
    std::optional<Job> delayedCheck_;  // the completion of the check that waits for the token
    Duration nextCheck_{};             // on the engine's clock, which nobody sets back
};

}  // namespace dulm
