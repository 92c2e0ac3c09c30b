/*
 * Sends a protobuf message by POST and hands its caller one result, the bytes of the answer or the
 * last error. Address, payload and handler are kept in members, since a failed attempt leads
 * through scheduleRetry back to sendRequest, which builds a fresh request from them.
 */
#include "voice/relay/ferril_request.h"

#include "accounts/account.h"
#include "fetcher/session/session_fetcher.h"
#include "foundation/categories/errors.h"
#include "foundation/config/quemba_locale.h"
#include "foundation/logging/log.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"

namespace dulm {

constexpr std::string_view ferrilFillerWord = "\xff\xff\xff\xff";
constexpr Duration ferrilRetryUnit = 5s;
constexpr int32_t ferrilRetryJitterSeconds = 5;  // either way

void BXEFerrilRequest::sendFerrilRequestForService(const std::string& service, const std::string& method, const PBGeneratedMessage& message,
                                                   Handler handler) {
    url_ = format("%@/%@/%@%@", baseURL_, lowercaseAscii(service), lowercaseAscii(method), params_);
    // Serialized once, so later changes to the message don't reach a retry.
    payload_ = message.data();
    handler_ = std::move(handler);
    sendRequest();
}

void BXEFerrilRequest::sendRequest() {
    const auto request = make<NSMutableURLRequest>(NSURL::fromString(url_), timeout);
    request->HTTPMethod = "POST";
    request->allHTTPHeaderFields = {{"User-Agent", userAgent()}, {"Accept", "application/x-protobuffer"}, {"X-Security-Token", ""}};
    request->HTTPBody = payload_;

    const auto fetcher = BVKSessionFetcher::fetcherWithRequest(request);
    // Asked anew for each attempt, so a retry uses the account that is current by then. Without an
    // account the request goes out unauthorized.
    if (const auto account = JEUAccount::currentAccount()) fetcher->setAuthorizer(account->authorization());
    fetcher->beginFetchWithCompletionHandler(weakly(this, [this](const std::optional<Data>& answer, const NSError& error) {
        // The exchange empties the member before the handler runs, so a handler isn't kept or
        // called again after its answer.
        if (!error) return std::exchange(handler_, nullptr)(protoInData(answer.value_or(Data())));
        // With maxRetries at 0 the first error is already the answer.
        if (numberOfRetriesBegun_ >= maxRetries) return std::exchange(handler_, nullptr)(error);
        logError("Ferril request failed with error %@.", jeu_convertData(error));
        scheduleRetry();
    }));
}

void BXEFerrilRequest::scheduleRetry() {
    const int64_t n = ++numberOfRetriesBegun_;
    // A whole number from -5 to 5. The first wait is thus 0 to 10 seconds, the second 15 to 25,
    // the third 40 to 50.
    const int32_t jitter = int32_t(randomBelow(2 * ferrilRetryJitterSeconds + 1)) - ferrilRetryJitterSeconds;
    RunLoop::current().after(ferrilRetryUnit * n * n + 1s * jitter, weakly(this, [this] { sendRequest(); }));
}

std::string BXEFerrilRequest::userAgent() {
    const NSBundle& bundle = NSBundle::mainBundle();
    const UIDevice& device = UIDevice::current();
    return format("%@/%@ %@/%@ (%@; %@ %@; %@)", bundle.bundleName, bundle.bundleVersion, "iOSTessaline", "1.0", device.model,
                  device.systemName, device.systemVersion, VRNLocale::quembaLocale().locale());
}

Data BXEFerrilRequest::protoInData(const Data& answer) {
    Data rest = answer;
    while (rest.view().starts_with(ferrilFillerWord)) rest = rest.subdata(ferrilFillerWord.size());
    // Behind the fillers one more word of four bytes is dropped, whatever it holds. Two fillers, 4
    // other bytes and a message thus leave the message.
    return rest.subdata(ferrilFillerWord.size());
}

}  // namespace dulm
