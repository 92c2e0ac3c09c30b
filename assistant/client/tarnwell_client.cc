/*
 * Sends a payload to the assistant's server and turns whatever comes back into a response or a
 * JEUVeyError. The request is put together in two steps: the client's description and the pending
 * settings go in at once, the sensor signals only when the authorizer is done and the request is
 * about to leave. Failures of signing, of the fetch and of the server all end in the same handler,
 * which tells the preferences first and then the caller.
 */
#include "assistant/client/tarnwell_client.h"

#include "accounts/authorization.h"
#include "analytics/gateway/analytics.h"
#include "assistant/card_rules/support.h"
#include "assistant/client/account_preferences.h"
#include "assistant/client/request_payload.h"
#include "fetcher/session/session_fetcher.h"
#include "foundation/config/hosts.h"
#include "foundation/config/vey_locale.h"
#include "foundation/logging/app_version.h"
#include "platform/system/device.h"
#include "platform/text/time_zone.h"
#include "platform/url/url_error.h"

namespace dulm {

constexpr const char* tarnwellPath = "/tarnwell/v1/request";

// Also gets the errors of signing. A URL error counts as Network, status 401 as NotSignedIn, and
// everything else, such as status 500, as Server.
static NSError errorOfFailedFetch(const NSError& error) {
    JEUAnalytics::quembaVeyDataFetchErrorTarnwellRequestFailedWithDomain(error.domain(), error.code());
    if (error.domain() == NSURLErrorDomain) return JEUVeyError::errorWithType(JEUVeyError::Network, error);
    const bool isUnauthorized = error.domain() == BVKSessionFetcherStatusDomain && error.code() == 401;
    return JEUVeyError::errorWithType(isUnauthorized ? JEUVeyError::NotSignedIn : JEUVeyError::Server, error);
}

static JEUTarnwellClient::Response responseFromBody(const Data& body) {
    try {
        auto response = parseFromData<HXBResponsePayload>(body);
        // A body that parses can still carry an error code, which makes it a failure for the
        // caller.
        if (!response->hasErrorCode()) return response;
        JEUAnalytics::quembaVeyDataFetchErrorInTarnwellResponse(response->errorCode());
        return JEUVeyError::errorWithType(JEUVeyError::Server);
    } catch (const NSException&) {
        JEUAnalytics::quembaVeyDataFetchErrorParsingTarnwellResponse();
        return JEUVeyError::errorWithType(JEUVeyError::BadResponse);
    }
}

/// What a user has decided is told for them also while somebody else has the phone.
JEUAccount::Authorizer JEUTarnwellClient::authorizerFor(const HXBRequestPayload& payload) const {
    if (!account_) return signer_;
    // An opt-in or opt-out is signed by the account's user ID alone, without asking
    // account_->authorization(), whose null means that the request can't be sent.
    if (payload.configurationQuery()->hasOptInToTarnwell()) return make<JEUAuthorization>(account_->identityUserID());
    return account_->authorization();
}

void JEUTarnwellClient::sendTarnwellRequestWithPayload(const HXBRequestPayload& given, Completion completion) {
    livesOn(mainQueue());
    const auto authorizer = authorizerFor(given);
    // Only the end of pushes may go out unsigned. The answer is put on the queue so that the
    // completion doesn't run before this method has returned.
    if (!authorizer && !given.hasUnregisterPushesQuery())
        return mainQueue()->async([completion] { completion(JEUVeyError::errorWithType(JEUVeyError::NotSignedIn)); });

    // The caller's payload stays as it is; the additions go into a copy, which also has to last
    // until the token is there.
    const auto payload = deepCopyOf(given);
    addClientDescription(*payload);
    // An unsigned request takes no pending changes along.
    const auto preferences = authorizer ? JEUVeyAccountPreferences::ofAccount(account_) : nullptr;
    const Completion changesWereAnswered = preferences ? preferences->addPendingChangesToPayload(*payload) : nullptr;

    const auto fetcher = BVKSessionFetcher::fetcherWithURLString(hosts::https(hosts::apis, tarnwellPath));
    fetcher->mutableRequest()->setValue("application/x-protobuf", "Content-Type");
    fetcher->setAuthorizer(authorizer);
    const auto answered = [changesWereAnswered, completion](const std::optional<Data>& body, const NSError& error) {
        const Response response = error ? errorOfFailedFetch(error) : responseFromBody(body.value_or(Data()));
        // The preferences come first, so that the caller finds them already settled by this
        // answer.
        if (changesWereAnswered) changesWereAnswered(response);
        completion(response);
    };
    // Holding the client strongly lets a request finish whose maker has dropped it.
    const auto send = [self = strong(this), payload, fetcher, answered](const NSError& notSigned) {
        if (notSigned) return answered({}, notSigned);
        self->addSensorSignals(*payload);
        // The body is written after the signals are added; written earlier, it would lack them.
        fetcher->setBodyData(payload->data());
        fetcher->beginFetchWithCompletionHandler(answered);
    };
    if (!authorizer) return send({});
    // A token may take its time, and the user say meanwhile that nobody is to know where the phone is.
    authorizer->authorizeRequest(fetcher->mutableRequest(),
                                 [send](const NSError& notSigned) { mainQueue()->async([send, notSigned] { send(notSigned); }); });
}

void JEUTarnwellClient::addSensorSignals(HXBRequestPayload& payload) const {
    const auto signals = payload.sensorSignals();
    const auto now = int64_t(Date::now().since1970());
    // All four must hold: a user who reports locations but isn't the current one sends no
    // position.
    const bool reportsLocation =
        account_ && account_->isCurrentAccount() && account_->isOptedInToVey() && account_->isLocationReportingEnabled();
    signals->setLocale(bxe_veyServerLocaleString(NSLocale::currentLocale()));
    signals->setCurrentTimeSeconds(now);
    signals->setTimeZoneId(NSTimeZone::defaultTimeZone().name());
    signals->setLocationReportingEnabled(reportsLocation);

    // There is always an entry, but a place in it only where the caller or the user wants that.
    if (signals->timestampedLocationArray().empty() && reportsLocation) jeu_addCurrentLocation(payload);
    // Asked again because jeu_addCurrentLocation adds nothing when there is no fix. The entry made
    // below then has a time but no place.
    if (!signals->timestampedLocationArray().empty()) return;
    const auto nowhere = make<HXBTimestampedLocation>();
    nowhere->setTimestampSeconds(now);
    signals->timestampedLocationArray().add(nowhere);
}

void JEUTarnwellClient::addClientDescription(HXBRequestPayload& payload) const {
    const auto description = payload.clientDescription();
    description->setOsName(UIDevice::current().systemName);
    description->setOsVersion(UIDevice::current().systemVersion);
    description->setDeviceModel(UIDevice::current().machine);
    description->setAppVersion(BXRAppVersion::appVersionString());
    if (const auto session = account_ ? account_->veySessionRefreshedIfNecessary() : std::nullopt)
        description->setSessionId(session->sessionId);
}

}  // namespace dulm
