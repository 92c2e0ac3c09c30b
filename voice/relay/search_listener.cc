#include "voice/relay/search_listener.h"

#include "accounts/account.h"
#include "accounts/auth_service.h"
#include "fetcher/session/session_fetcher_log.h"
#include "foundation/config/service_locator.h"
#include "foundation/logging/log.h"
#include "platform/base/encoding.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/security.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr const char* askersKey = "BXEAskersOfQueries";
constexpr size_t mostKnownQueriesOfOne = 50;
constexpr size_t bytesOfAsker = 8;

std::shared_ptr<BXRRpcService> BXESearchListener::rpcService() { return BXRWearableService::sharedInstance().rpcService(); }

std::shared_ptr<BFZDataBundle> BXESearchListener::requestFromData(const Data& data) {
    const auto request = dataBundleFromData(data);
    return request ? request : make<BFZDataBundle>();
}

void BXESearchListener::startRecognitionSessionWithConfig(std::shared_ptr<PNTSessionConfig> config) {
    if (const auto previous = std::exchange(session_, make<PNTSession>(std::move(config), weak(this)))) {
        previous->stopSession();
        previous->disconnect();
    }
    session_->startSession();
    outputSessionDebugLogAndClear();
    sessionStartTime_ = Date::now();
}

namespace {
struct LastQuery : NSObject {
    std::string id;
    uint64_t number = 0;
};
}  // namespace

BXESearchListener::Query::Query(std::string name) : id(std::move(name)), number(++shared<LastQuery>().number) {
    shared<LastQuery>().id = id;
}

bool BXESearchListener::Query::isAwaited() const {
    const auto& last = shared<LastQuery>();
    return watch == currentWatch() && (number == last.number || id != last.id);
}

std::string BXESearchListener::currentWatch() { return BXRSettingsManager::sharedInstance().connectedDeviceUUID().value_or(""); }

std::string BXESearchListener::currentUserID() {
    const auto account = JEUAccount::currentAccount();
    return account ? account->identityUserID() : "";
}

/// Tells one account from the other, and names none: it may outlast the account.
static std::string askerWithID(const std::string& userID) { return lowercaseHex(sha1(userID).substr(0, bytesOfAsker)); }

/// Of the watches' last queries, the newest first.
static Array askersOfQueries() { return NSUserDefaults::standardUserDefaults().arrayForKey(askersKey).value_or(Array()); }

void BXESearchListener::rememberWhoAsks(const Query& query) {
    Array askers = askersOfQueries();
    const Value asker = askerWithID(query.account);
    askers.insert(askers.begin(), Dictionary{{"watch", query.watch}, {"query", query.id}, {"asker", asker}});
    size_t own = 0;  // however much one asks, others' offers stay theirs
    std::erase_if(askers, [&](const Value& one) { return one["asker"] == asker && ++own > mostKnownQueriesOfOne; });
    NSUserDefaults::standardUserDefaults().setObject(askers, askersKey);
    NSUserDefaults::standardUserDefaults().synchronize();  // the program may be killed before the offer is confirmed
}

bool BXESearchListener::hasCurrentAccountAsked(const std::string& queryID) {
    Array askers = askersOfQueries();
    std::erase_if(askers, [watch = currentWatch()](const Value& one) { return one["watch"] != watch; });
    const auto named = std::ranges::find_if(askers, [&](const Value& one) { return !queryID.empty() && one["query"] == queryID; });
    const Value asker = askers.empty() ? askerWithID("") : (named == askers.end() ? askers.front() : *named)["asker"];
    return asker == askerWithID(currentUserID());
}

void BXESearchListener::sendEndOfData() {
    if (!sessionIsStarted()) return logToSessionDebugLog("Cannot send end of data before session has started");
    logToSessionDebugLog("Sending end of data");
    session_->stopSession();
}

void BXESearchListener::sessionDidReceiveResponse(PNTSession& session, const std::shared_ptr<messages::W6Response>& response) {
    if (&session != session_.get()) return;
    logToSessionDebugLog("Recieved W6 response");
    currentSessionReceivedResponse(*response);
}

/// The service may have refused it: tokens can be taken back before their time. The wearer's next try then has a new one.
static void replaceToken() {
    constexpr double howeverLongItWouldLast = std::numeric_limits<double>::infinity();
    if (const auto tokens = serviceInstance<JEUAuthService>())
        tokens->refreshAuthTokenForScope(JEUAuthService::veyScope(), howeverLongItWouldLast);
}

void BXESearchListener::sessionDidFailWithError(PNTSession& session, const PNTError& error) {
    if (&session != session_.get()) return;
    logToSessionDebugLog(format("W6 session failed with error %@", error.description()));
    if (error.type() == PNTErrorTypeServer) replaceToken();
    currentSessionFailed();
    outputSessionDebugLogAndClear();
    session_ = nullptr;
}

void BXESearchListener::sessionDidFinish(PNTSession& session) {
    if (&session != session_.get()) return;
    logToSessionDebugLog("W6 session did finish");
    currentSessionFinished();
    outputSessionDebugLogAndClear();
    session_ = nullptr;
}

void BXESearchListener::logToSessionDebugLog(const std::string& message) {
    if (sessionStartTime_) sessionDebugLog_.push_back(format("%f: %@", Date::now() - *sessionStartTime_, message));
}

void BXESearchListener::outputSessionDebugLogAndClear() {
    if (shared<BVKSessionFetcherLog>().isLoggingEnabled())
        for (const std::string& line : sessionDebugLog_) logDebug("%@", line);
    sessionDebugLog_.clear();
    sessionStartTime_.reset();
}

}  // namespace dulm
