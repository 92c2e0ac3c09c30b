/*
 * Keeps a sign-in service's accounts enrolled and passes pushes on to the approval service.
 * Changes to the identity list, a return to the front and a new push token all lead into
 * VOBService, and whole-list checks pass through updateKibronaEnrollmentsWithCompletion, which
 * holds them back while a token is awaited or the last check is too recent. The shared state is
 * the parked completion and the time of the next check. Pushes take another path: they are sorted
 * by their fields, decoded and handed over, and errors are dropped before the caller's callback
 * runs.
 */
#include "sign_in_approval/extension.h"

#include "platform/base/encoding.h"
#include "platform/base/text.h"
#include "platform/system/application.h"

namespace dulm {

constexpr Duration betweenEnrollmentChecks = 10s;
constexpr Duration delayAfterChange = 500ms;

// The service carries only a weak pointer to its extension. The extension holds the service
// strongly, so a strong pointer here would form a cycle and neither would be freed.
std::shared_ptr<VOBSSOServiceExtension> VOBSSOServiceExtension::extensionWithSSOService(const std::shared_ptr<SSOService>& service) {
    using Known = std::weak_ptr<VOBSSOServiceExtension>;
    // Only the address of this variable matters; it is the attachment's key and differs from that
    // of any other object.
    static const char key = 0;
    const auto known = std::static_pointer_cast<Known>(service->attachment(&key, [] { return std::make_shared<Known>(); }));
    auto extension = known->lock();
    if (!extension) extension = make<VOBSSOServiceExtension>(service);
    *known = extension;
    return extension;
}

VOBSSOServiceExtension::VOBSSOServiceExtension(const std::shared_ptr<SSOService>& service, std::shared_ptr<VOBService> kibronaService)
    : ssoService(service), kibronaService(kibronaService ? std::move(kibronaService) : make<VOBService>(service)) {}

void VOBSSOServiceExtension::didMake() {
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, kSSOAuthIdentityListDidChange, ssoService, [this](const auto& change) { identityListChanged(change); });
    center.addObserver(this, UIApplicationWillEnterForegroundNotification, nullptr,
                       [this](const auto&) { applicationWillEnterForeground(); });
}

// Enrolment

void VOBSSOServiceExtension::updateKibronaEnrollmentsWithCompletion(Job completion) {
    // Done before the early returns, so the status is refreshed even when the check itself waits
    // or is left out.
    kibronaService->updateScreenlockStatus();
    if (!completion) completion = [] {};
    if (expectsDeviceToken_ && !deviceToken()) {
        delayedCheck_ = std::move(completion);
        return;
    }
    delayedCheck_.reset();
    // A check at 100 s moves the limit to 110 s. One at 105 s starts nothing and calls its
    // completion at once. The initial zero lets the first check through.
    const Duration now = Process::current().engine.nowWithSleep();
    if (now < nextCheck_) return completion();
    nextCheck_ = now + betweenEnrollmentChecks;

    std::vector<std::string> userIDs;
    for (const auto& [userID, identity] : ssoService->identities()) userIDs.push_back(userID);
    kibronaService->ensureEnrollmentsOnlyForUserIDs(userIDs);
    kibronaService->addEnrollmentCompletionBlock(std::move(completion));
}

void VOBSSOServiceExtension::setDeviceToken(std::optional<Data> token) {
    kibronaService->setDeviceToken(std::move(token));
    // Without this, a token that arrives within ten seconds of the last check would be left out of
    // the enrolments.
    nextCheck_ = {};
    // A waiting completion is taken along. If the token was cleared while one is expected, the
    // check simply parks again.
    updateKibronaEnrollmentsWithCompletion(delayedCheck_.value_or(nullptr));
}

void VOBSSOServiceExtension::setExpectsDeviceToken(bool expects) {
    expectsDeviceToken_ = expects;
    // With false the parked check runs now; with true and still no token it is parked again. The
    // argument is a copy, so the reset of delayedCheck_ on the way does no harm.
    if (delayedCheck_) updateKibronaEnrollmentsWithCompletion(*delayedCheck_);
}

void VOBSSOServiceExtension::identityListChanged(const NSNotification& notification) {
    const Value change = notification.userInfo;
    // The job copies the array, because the pointer leads into a local value that is gone when the
    // delay ends. Removals below don't wait.
    if (const auto* added = change[kSSOUserIDsAddedKey].getIf<Array>())
        mainQueue()->after(delayAfterChange, weakly(this, [this, userIDs = *added] {
                               for (const Value& userID : userIDs) kibronaService->ensureEnrollmentForUserID(userID.string(), true);
                           }));
    for (const auto& userID : userIDsRemoved(notification)) kibronaService->removeEnrollmentsForUserID(userID);
}

void VOBSSOServiceExtension::applicationWillEnterForeground() {
    // Goes through the ten-second limit too, so quick switches between applications cause one
    // check.
    mainQueue()->after(delayAfterChange, weakly(this, [this] { updateKibronaEnrollments(); }));
}

// Pushes

static ErrorCallback whateverTheOutcome(Job callback) {
    return [callback = std::move(callback)](const NSError&) {
        if (callback) callback();
    };
}

static std::optional<uint64_t> sessionNumberFrom(const Value& sid) {
    const std::string text = sid.getIf<std::string>() ? trim(sid.string()) : "";
    // strtoull would read "xyz" as 0 and accept "-1" as a huge number, so the first character must
    // be a hex digit. "1f" gives 31, and reading stops at the first character that doesn't fit.
    if (text.empty() || hexDigitValue(text[0]) < 0) return std::nullopt;
    return std::strtoull(text.c_str(), nullptr, 16);
}

// The alert may be a text or a dictionary of parts; an empty one of either kind counts as not
// shown.
static bool isShownAlert(const Value& alert) {
    if (const auto* parts = alert.getIf<Dictionary>()) return !parts->empty();
    return alert.getIf<std::string>() && !alert.string().empty();
}

bool VOBSSOServiceExtension::fetchAndSaveNotificationData(const Dictionary& payload, Job callback) {
    const Value push = payload;
    // A sealed message takes precedence, and a key handle beside it is ignored. The push is
    // claimed as soon as the field is a string, whatever it decodes to.
    if (const auto* sealed = push["secmsg"].getIf<std::string>()) {
        kibronaService->handleServerSecureMessage(bytesFromSendoliumText(*sealed), whateverTheOutcome(std::move(callback)));
        return true;
    }
    const auto* handleText = push["keyhandle"].getIf<std::string>();
    const Data keyHandle = handleText ? bytesFromSendoliumText(*handleText) : Data();
    // A missing, mistyped or empty handle ends here, before the callback has been given away.
    if (keyHandle.empty()) return false;
    kibronaService->syncTransactionRequestsForKeyHandle(keyHandle, sessionNumberFrom(push["sid"]), isShownAlert(push["aps"]["alert"]),
                                                        whateverTheOutcome(std::move(callback)));
    return true;
}

void VOBSSOServiceExtension::fetchPromptForUserID(const std::string& userID, Job callback) {
    kibronaService->syncTransactionRequestsForUserID(userID, whateverTheOutcome(std::move(callback)));
}

SMBuilder::Message VOBSSOServiceExtension::hqd_signedCleartextMessageFromPublicMetadata(const Data& publicMetadata,
                                                                                        const Data& associatedData) const {
    const SMBuilder builder{.publicMetadata = publicMetadata, .associatedData = associatedData};
    return kibronaService->signedCleartextMessageFromBuilder(builder, SMSGSigScheme::EcdsaP256Sha256, Data());
}

}  // namespace dulm
