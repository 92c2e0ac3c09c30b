#pragma once
#include "sign_in_approval/enrollment/credential_store.h"
#include "sign_in_approval/sendolium.h"

namespace dulm {

/// Enrols the phone for an account. "setup" brings the service's half of a master key; "finish" sends the phone's half, and the device's
/// key sealed with the whole. In between the enrolment is stored with a short life, so that a failure leads to another attempt, but not
/// at once. Main thread; once it is gone it calls nobody back.
class VOBEnrollmentManager : public NSObject {
public:
    using Auth = std::shared_ptr<SSOAuthorization>;
    using Callback = std::function<void(const std::optional<VOBEnrollment>&, const NSError&)>;  // both, when "finish" has failed

    // For new enrolments.
    std::optional<Data> deviceToken;
    std::optional<std::string> appURLScheme;

    void enrollWithAuth(const Auth& auth, THZVInvocationReason reason, Callback callback);
    /// When it isn't, `reason` says why a new one is made.
    bool isValidEnrollment(const std::optional<VOBEnrollment>& enrollment, THZVInvocationReason& reason) const;

private:
    void finalizeEnrollmentWithResponse(const std::shared_ptr<PWXDSendolium_SetupEnrollmentResponse>& response, const Auth& auth,
                                        PWXDSendoliumService& service, const Callback& callback);
    std::optional<VOBEnrollment> enrollmentCreatedForUserID(const std::string& userID, const SMSecretKey::Ref& masterKey) const;
    void handleFinishResponse(const NSError& error, VOBEnrollment enrollment, const Callback& callback);

    int64_t failureCount_ = 0;  // since the last that was finished
};

}  // namespace dulm
