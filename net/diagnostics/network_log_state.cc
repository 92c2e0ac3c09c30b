/*
 * Turns the codes and the state of the network stack into values for an event log. Constant tables
 * of names and numbers become dictionaries through DictOf, and BuildNetLogConstants adds them to
 * the basic constants. BuildNetInfoSnapshot starts from a URLRequestContext, takes the session
 * from its transaction factory and adds a section for each bit asked for. The table that names
 * those sections is also published among the constants, so a reader can match the two.
 * LogActiveRequests hands entries for live requests straight to the observer.
 */
#include "net/diagnostics/network_log_state.h"

#include <algorithm>

#include "net/base/load_flags.h"
#include "net/base/load_states.h"
#include "net/cert/cert_status.h"
#include "net/dns/host_cache.h"
#include "net/http/cache/http_cache.h"
#include "net/http/session/http_network_session.h"
#include "net/quic/protocol/quic_errors.h"
#include "net/runtime/metrics/field_trial.h"
#include "net/url_request/filters/sdch_dictionary_store.h"
#include "net/url_request/url_request.h"

namespace net {

namespace {

using Codes = std::initializer_list<std::pair<const char*, int32_t>>;

// The name goes into the log without its prefix: CODE(CERT_STATUS_, REVOKED) gives "REVOKED" with
// the value of CERT_STATUS_REVOKED. Renaming a constant therefore changes what readers of the log
// see.
#define CODE(prefix, name) \
    { #name, int32_t(prefix##name) }
constexpr Codes kCertStatusFlags = {
    CODE(CERT_STATUS_, COMMON_NAME_INVALID),
    CODE(CERT_STATUS_, DATE_INVALID),
    CODE(CERT_STATUS_, AUTHORITY_INVALID),
    CODE(CERT_STATUS_, NO_REVOCATION_MECHANISM),
    CODE(CERT_STATUS_, UNABLE_TO_CHECK_REVOCATION),
    CODE(CERT_STATUS_, REVOKED),
    CODE(CERT_STATUS_, INVALID),
    CODE(CERT_STATUS_, WEAK_SIGNATURE_ALGORITHM),
    CODE(CERT_STATUS_, NON_UNIQUE_NAME),
    CODE(CERT_STATUS_, WEAK_KEY),
    CODE(CERT_STATUS_, PINNED_KEY_MISSING),
    CODE(CERT_STATUS_, NAME_CONSTRAINT_VIOLATION),
    CODE(CERT_STATUS_, VALIDITY_TOO_LONG),
    CODE(CERT_STATUS_, IS_EV),
    CODE(CERT_STATUS_, REV_CHECKING_ENABLED),
    CODE(CERT_STATUS_, SHA1_SIGNATURE_PRESENT),
};
constexpr Codes kLoadFlags = {
    CODE(LOAD_, NORMAL),
    CODE(LOAD_, VALIDATE_CACHE),
    CODE(LOAD_, BYPASS_CACHE),
    CODE(LOAD_, PREFERRING_CACHE),
    CODE(LOAD_, ONLY_FROM_CACHE),
    CODE(LOAD_, DISABLE_CACHE),
    CODE(LOAD_, DISABLE_CERT_REVOCATION_CHECKING),
    CODE(LOAD_, DO_NOT_SAVE_COOKIES),
    CODE(LOAD_, BYPASS_PROXY),
    CODE(LOAD_, VERIFY_EV_CERT),
    CODE(LOAD_, DO_NOT_SEND_COOKIES),
    CODE(LOAD_, DO_NOT_SEND_AUTH_DATA),
    CODE(LOAD_, IGNORE_ALL_CERT_ERRORS),
    CODE(LOAD_, MAIN_FRAME),
    CODE(LOAD_, REPORT_RAW_HEADERS),
    CODE(LOAD_, PREFETCH),
    CODE(LOAD_, IGNORE_LIMITS),
    CODE(LOAD_, MAYBE_USER_GESTURE),
    CODE(LOAD_, DO_NOT_USE_EMBEDDED_IDENTITY),
};
#undef CODE
#define STATE(name) \
    { #name, int32_t(LoadState::name) }
constexpr Codes kLoadStates = {
    STATE(IDLE),
    STATE(WAITING_FOR_STALLED_SOCKET_POOL),
    STATE(WAITING_FOR_AVAILABLE_SOCKET),
    STATE(WAITING_FOR_DELEGATE),
    STATE(WAITING_FOR_CACHE),
    STATE(WAITING_FOR_APPCACHE),
    STATE(DOWNLOADING_PROXY_SCRIPT),
    STATE(RESOLVING_PROXY_FOR_URL),
    STATE(RESOLVING_HOST_IN_PROXY_SCRIPT),
    STATE(ESTABLISHING_PROXY_TUNNEL),
    STATE(RESOLVING_HOST),
    STATE(CONNECTING),
    STATE(SSL_HANDSHAKE),
    STATE(SENDING_REQUEST),
    STATE(WAITING_FOR_RESPONSE),
    STATE(READING_RESPONSE),
};
#undef STATE
// Serves in two directions: DictOf publishes it as it is, and BuildNetInfoSnapshot searches it by
// number for the key of a section. The result of that search is used without a test for the end,
// so a new NetInfoSource needs its row here before it is passed to add.
constexpr Codes kNetInfoSources = {
    {"proxySettings", kNetInfoProxySettings},
    {"badProxies", kNetInfoBadProxies},
    {"hostResolverInfo", kNetInfoHostResolver},
    {"socketPoolInfo", kNetInfoSocketPool},
    {"quicInfo", kNetInfoQuic},
    {"spdySessionInfo", kNetInfoSpdySession},
    {"spdyStatus", kNetInfoSpdyStatus},
    {"spdyAlternateProtocolMappings", kNetInfoSpdyAlternateProtocolMappings},
    {"httpCacheInfo", kNetInfoHttpCache},
    {"sdchInfo", kNetInfoSdch},
};
constexpr Codes kAddressFamilies = {
    {"ADDRESS_FAMILY_UNSPECIFIED", FAMILY_UNSPECIFIED}, {"ADDRESS_FAMILY_IPV4", FAMILY_IPV4}, {"ADDRESS_FAMILY_IPV6", FAMILY_IPV6}};

// The included list is expanded with QUIC_ERROR as defined here, and the prefix is glued on as a
// string literal: NO_ERROR becomes "QUIC_NO_ERROR". The macro has to be defined before the
// include.
constexpr Codes kQuicErrors = {
#define QUIC_ERROR(name, code) {"QUIC_" #name, code},
#include "net/quic/protocol/quic_error_list.inc"
#undef QUIC_ERROR
};
constexpr Codes kSdchProblems = {
#define SDCH_PROBLEM(name, code) {#name, code},
#include "net/url_request/filters/sdch_problem_list.inc"
#undef SDCH_PROBLEM
};

DictValue DictOf(const Codes& codes) {
    DictValue dictionary;
    for (const auto& [name, code] : codes) dictionary.Set(name, code);
    return dictionary;
}

/// What has to be added to a log's times, which are ticks, so that they count from the start of 1970.
std::string TimeTickOffset() {
    // Both clocks are read one right after the other, and their difference is the offset. If the
    // calendar clock stands at 1000000 ms and the ticks at 400 ms, the result is 999600, and an
    // event at tick 500 happened at 1000100. Milliseconds since 1970 would not fit the int32_t
    // that the codes use, so the number travels as text.
    const Duration since_unix_epoch = Time::Now() - Time::UnixEpoch();
    return std::to_string((since_unix_epoch - (TimeTicks::Now() - TimeTicks())).InMilliseconds());
}

DictValue DescribeProxySettings(const ProxyService& service) {
    DictValue settings;
    // An id of 0 counts as no configuration, and its key is then left out rather than given an
    // empty value.
    if (service.fetched_config().id != 0) settings.Set("original", service.fetched_config().ToLogValue());
    if (service.config().id != 0) settings.Set("effective", service.config().ToLogValue());
    return settings;
}

ArrayValue DescribeBadProxies(const ProxyService& service) {
    ArrayValue list;
    for (const auto& [uri, info] : service.bad_proxies()) {
        DictValue proxy;
        proxy.Set("proxy_uri", uri);
        proxy.Set("bad_until", NetLog::TickCountToString(info.bad_until));
        list.emplace_back(std::move(proxy));
    }
    return list;
}

DictValue DescribeHostResolver(const HostResolver& resolver, const HostCache& host_cache) {
    DictValue info, cache;
    if (auto config = resolver.GetDnsConfigAsValue()) info.Set("dns_config", std::move(*config));
    cache.Set("capacity", int32_t(host_cache.max_entries()));
    cache.Set("entries", host_cache.DescribeEntries());
    info.Set("cache", std::move(cache));
    return info;
}

DictValue DescribeSpdyStatus(const HttpNetworkSession& session) {
    DictValue status;
    status.Set("spdy_enabled", IsSpdyEnabledForProcess());
    status.Set("use_alternate_protocols", session.settings().use_alternate_protocols);
    std::string names;
    // The test for an empty string runs before anything is added, so commas stand between names
    // and not in front: a and b give "a,b". append returns the same string, which += then extends.
    for (const NextProtocol protocol : session.settings().next_protocols)
        names.append(names.empty() ? "" : ",") += NextProtocolName(protocol);
    if (!names.empty()) status.Set("next_protos", std::move(names));
    return status;
}

DictValue DescribeHttpCache(HttpTransactionFactoryBase* factory) {
    std::vector<std::pair<std::string, std::string>> stats;
    // The cast gives null both for a missing factory and for one that is no HttpCache. The section
    // is then still written, with empty "stats".
    const auto* const cache = dynamic_cast<HttpCache*>(factory);
    if (cache && cache->CurrentBackend()) cache->CurrentBackend()->GetStats(stats);
    DictValue shown, info;
    for (auto& [name, value] : stats) shown.Set(name, std::move(value));
    info.Set("stats", std::move(shown));
    return info;
}

}  // namespace

DictValue BuildNetLogConstants() {
    DictValue constants = BuildBasicNetLogConstants();
    constants.Set("certStatusFlag", DictOf(kCertStatusFlags));
    constants.Set("loadFlag", DictOf(kLoadFlags));
    constants.Set("loadState", DictOf(kLoadStates));
    constants.Set("netInfoSources", DictOf(kNetInfoSources));
    constants.Set("quicError", DictOf(kQuicErrors));
    DictValue quic_stream_errors;
    // The names come from a function and not from a table, so the numbers from 0 up to, but
    // without, QUIC_STREAM_LAST_ERROR are asked for one by one.
    for (uint32_t code = 0; code < QUIC_STREAM_LAST_ERROR; ++code) quic_stream_errors.Set(RstStreamErrorCodeName(code), int32_t(code));
    constants.Set("quicRstStreamError", std::move(quic_stream_errors));
    constants.Set("sdchProblemCode", DictOf(kSdchProblems));
    constants.Set("addressFamily", DictOf(kAddressFamilies));
    constants.Set("timeTickOffset", TimeTickOffset());
    constants.Set("logLevelType", DictValue());
    constants.Set("clientInfo", DictValue());
    ArrayValue groups;
    for (const auto& group : FieldTrialRegistry::CollectActiveGroups()) groups.emplace_back(group.trial_name + ":" + group.group_name);
    constants.Set("activeFieldTrialGroups", std::move(groups));
    return constants;
}

DictValue BuildNetInfoSnapshot(const URLRequestContext& context, int sources) {
    DictValue snapshot;
    // The description is passed as a function so that a section nobody asked for costs nothing:
    // with sources = 64 only DescribeSpdyStatus runs. Each call must name a single source, as the
    // search compares for equality.
    const auto add = [&](NetInfoSource source, const auto& describe) {
        if (!(sources & source)) return;
        const auto name =
            std::find_if(kNetInfoSources.begin(), kNetInfoSources.end(), [&](const auto& one) { return one.second == source; });
        snapshot.Set(name->first, describe());
    };
    // Without a factory or a session the eight sections of this block are missing, and a snapshot
    // of everything holds just "httpCacheInfo" and "sdchInfo".
    if (HttpNetworkSession* const session = context.http_transaction_factory ? context.http_transaction_factory->Session() : nullptr) {
        // Dereferenced whatever sources asks for, so a session must have been given a resolver.
        HostResolver& resolver = *session->settings().host_resolver;
        add(kNetInfoProxySettings, [&] { return DescribeProxySettings(session->proxy_service()); });
        add(kNetInfoBadProxies, [&] { return DescribeBadProxies(session->proxy_service()); });
        if (const HostCache* const cache = resolver.GetHostCache())
            add(kNetInfoHostResolver, [&] { return DescribeHostResolver(resolver, *cache); });
        add(kNetInfoSocketPool, [&] { return session->DescribeSocketPools(); });
        add(kNetInfoSpdySession, [&] { return session->DescribeSpdySessions(); });
        add(kNetInfoSpdyStatus, [&] { return DescribeSpdyStatus(*session); });
        add(kNetInfoSpdyAlternateProtocolMappings, [&] { return session->http_server_properties().DescribeAlternativeServices(); });
        add(kNetInfoQuic, [&] { return session->BuildQuicInfoValue(); });
    }
    add(kNetInfoHttpCache, [&] { return DescribeHttpCache(context.http_transaction_factory); });
    add(kNetInfoSdch, [&] { return context.sdch_dictionary_store ? context.sdch_dictionary_store->DescribeState() : DictValue(); });
    return snapshot;
}

void LogActiveRequests(const std::vector<const URLRequestContext*>& contexts, NetLogObserverBase& observer,
                       NetLogDetailLevel detail_level) {
    std::vector<const URLRequest*> requests;
    for (const URLRequestContext* context : contexts)
        requests.insert(requests.end(), context->live_requests().begin(), context->live_requests().end());
    // Creation time comes first, and the identifier decides between requests made at the same
    // moment: (5, 2), (5, 3), (7, 1). Without it their order would be left to std::sort, which
    // isn't stable.
    const auto order = [](const URLRequest* request) { return std::pair(request->CreationTime(), request->identifier()); };
    std::sort(requests.begin(), requests.end(), [&](const URLRequest* a, const URLRequest* b) { return order(a) < order(b); });
    for (const URLRequest* request : requests) {
        // The entry carries a pointer to this local function object, and the function a plain
        // pointer to the request. An observer therefore has to read the parameters inside
        // OnAddEntry, since the object is gone after this round of the loop.
        const NetLogParametersCallback parameters = [request](NetLogDetailLevel) { return request->DescribeState(); };
        observer.OnAddEntry({.type = NetLogEventType::REQUEST_ALIVE,
                             .source = request->net_log().source(),
                             .phase = NetLogEventPhase::PHASE_BEGIN,
                             .time = request->CreationTime(),
                             .parameters = &parameters,
                             .detail_level = detail_level});
    }
}

}  // namespace net
