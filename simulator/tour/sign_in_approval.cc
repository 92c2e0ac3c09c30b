/*
 * Checks that the phone is enrolled to approve sign-ins for the sample user, then has it ask the
 * service for pending ones. An answer without an error ends the stop well; a 404 means that the
 * service doesn't know the phone, which then enrolls again.
 */
#include "foundation/config/service_locator.h"
#include "sign_in_approval/extension.h"
#include "simulator/services/users.h"
#include "simulator/tour/stops.h"

namespace dulm::tour {

Seen signInApproval() {
    const auto extension = serviceInstance<VOBSSOServiceExtension>();
    const std::string userID = services::sampleUser().id;
    const auto isEnrolled = [&] { return VOBCredentialStore::enrollmentForUserID(userID).value_or(VOBEnrollment()).verified; };
    if (!waitUntil(isEnrolled)) return wentWrong("the account wasn't enrolled");

    // Shared with the handler, which may still run after the wait has given up. Empty means no
    // answer yet, while an answer without an error is a value, too.
    const auto outcome = std::make_shared<std::optional<NSError>>();
    extension->kibronaService->syncTransactionRequestsForUserID(userID, [outcome](const NSError& error) { *outcome = error; });
    if (!waitUntil([&] { return outcome->has_value(); })) return wentWrong("the question for pending sign-ins got no answer");
    if (**outcome) {  // these services have never heard of an earlier run's enrolment
        const auto isEnrolledAnew = [&] {
            // Asked for again at each look. The phone's own record may still say verified from
            // before, so the service has to count an enrollment as well.
            extension->updateKibronaEnrollments();
            return isEnrolled() && reportOf("approval")["enrollments"].int64() > 0;
        };
        if ((*outcome)->code() != 404 || !waitUntil(isEnrolledAnew)) return **outcome;
        return std::string("the service had forgotten the phone, which has enrolled again as a second factor");
    }
    return std::string("the phone is enrolled as a second factor, and has asked for pending sign-ins in a sealed message");
}

}  // namespace dulm::tour
