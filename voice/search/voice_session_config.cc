#include "voice/search/voice_session_config.h"

#include "accounts/account.h"
#include "analytics/gateway/analytics.h"
#include "foundation/config/flags.h"
#include "foundation/config/user_preferences.h"
#include "net/loader/vidud.h"
#include "platform/storage/file_manager.h"
#include "platform/url/cookie.h"
#include "platform/url/shared_cookies.h"
#include "voice/search/search_query.h"
#include "voice/search/voice_preferences.h"

namespace dulm {

static std::string nameOfTransport(const PNTTransport* transport) { return transport ? transport->name() : "(null)"; }

void JEUW6Logger::sessionDidOpenWithTransport(PNTSession&, const PNTTransport* transport) {
    JEUAnalytics::voiceSearchConnectionOpenedWithTransport(nameOfTransport(transport));
}

void JEUW6Logger::sessionDidFailWithError(PNTSession&, const PNTError& error, const PNTTransport* transport) {
    JEUAnalytics::voiceSearchConnectionError(error, nameOfTransport(transport));
}

void JEUW6Logger::sessionDidCloseWithTransport(PNTSession&, const PNTTransport* transport) {
    JEUAnalytics::voiceSearchConnectionClosedWithTransport(nameOfTransport(transport));
}

std::optional<std::string> JEUVoiceSearchSessionConfig::serviceType() const {
    return JEUVoiceSearchPreferences::sharedPreferences().isW6DragsetEnabled() ? "voicesearch-web" : "recognizer";
}

std::shared_ptr<messages::W6Request> JEUVoiceSearchSessionConfig::initialRequest() const {
    auto request = PNTSpeechSessionConfig::initialRequest();
    if (JEUVoiceSearchPreferences::sharedPreferences().isW6DragsetEnabled())
        request->setExtension(messages::DragsetParams::dragsetParams(), dragsetParams());
    return request;
}

PNTLanguage::Ref JEUVoiceSearchSessionConfig::spokenLanguage() const {
    return JEUVoiceSearchPreferences::sharedPreferences().voiceSearchLanguage();
}

std::optional<std::string> JEUVoiceSearchSessionConfig::utteranceLogDirectory() const {
    if (!BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefLogUtterances).boolean()) return std::nullopt;
    return NSFileManager::defaultManager().documentsFolder();
}

bool JEUVoiceSearchSessionConfig::enableTcp() const { return BXRFlags::flags().w6IsTCPEnabled(); }
bool JEUVoiceSearchSessionConfig::enableHttp() const { return BXRFlags::flags().w6IsHTTPSEnabled(); }
std::optional<std::string> JEUVoiceSearchSessionConfig::userAgent() const { return net::ViDud::userAgent(); }

/// Of an account, exactly those that the search has confirmed as its user's: others, such as a page's, may be there for this address alone.
static void addCookies(const std::shared_ptr<NSMutableURLRequest>& request) {
    if (const auto account = JEUAccount::currentAccount()) {
        const auto authorization = account->searchCookieAuthorization();
        if (authorization->isAuthorizedRequest({})) authorization->authorizeRequest(request, {});
    } else if (!areSharedCookiesLent()) {
        const auto cookies = NSHTTPCookieStorage::sharedHTTPCookieStorage()->cookiesForURL(request->URL);
        if (!cookies.empty()) request->setValue(NSHTTPCookie::requestHeader(cookies), "Cookie");
    }
}

/// With what the system's URL loading would add on the way.
static HTTPHeaderFields headersAsSent(const std::shared_ptr<NSMutableURLRequest>& request) {
    if (!request->URL) return request->allHTTPHeaderFields;
    addCookies(request);
    HTTPHeaderFields headers = request->allHTTPHeaderFields;
    headers.set("Host", std::string(request->URL.host()));
    return headers;
}

template <class Pair>
static std::shared_ptr<Pair> dragsetPair(const std::string& key, const std::string& value) {
    auto pair = make<Pair>();
    pair->setKey(key);
    pair->setValue(value);
    return pair;
}

std::shared_ptr<messages::DragsetParams> JEUVoiceSearchSessionConfig::dragsetParams() const {
    const auto query = JEUSearchQuery::voiceSearchQueryWithQueryString(std::nullopt);
    query->requestSegmentedResponse = true;
    query->explicitLocation = place_;
    HTTPHeaderFields headers = headersAsSent(query->request());
    fillCustomHttpHeaders(headers);
    Dictionary parameters = query->quembaSearchQueryParameters();
    fillCustomQueryParameters(parameters);

    auto params = make<messages::DragsetParams>();
    for (const auto& [key, value] : headers) params->headersArray().add(dragsetPair<messages::DragsetHeader>(key, value));
    for (const auto& [key, value] : parameters) params->cgiParamsArray().add(dragsetPair<messages::DragsetCgiParam>(key, value.string()));
    return params;
}

}  // namespace dulm
