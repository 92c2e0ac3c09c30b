#include "net/proxy/proxy_list.h"

#include "net/runtime/logging.h"
#include "net/runtime/strings.h"

namespace net {

constexpr Duration kBadProxyDelay = std::chrono::minutes(5);

void ProxyList::SetFromText(std::string_view text) {
    Clear();
    for (TextTokenizer items(text, ";"); items.Next();) Add(ProxyServer::FromURI(items.Token()));
}

void ProxyList::SetSingle(ProxyServer server) {
    Clear();
    Add(server);
}

void ProxyList::Add(const ProxyServer& server) {
    if (server.IsValid()) proxies_.push_back(server);
}

const ProxyServer& ProxyList::First() const {
    Check(!IsEmpty(), "!proxies_.empty()");
    return proxies_.front();
}

void ProxyList::KeepSchemes(int mask) {
    std::erase_if(proxies_, [&](const ProxyServer& server) { return !(server.scheme() & mask); });
}

void ProxyList::DemoteBadProxies(const ProxyRetryInfoMap& bad) {
    if (bad.empty()) return;
    std::vector<ProxyServer> good, last;
    for (const ProxyServer& server : proxies_) {
        const auto found = bad.find(server.AsURI());
        if (found == bad.end() || found->second.bad_until < TimeTicks::Now())
            good.push_back(server);
        else if (found->second.try_while_bad)
            last.push_back(server);
    }
    good.insert(good.end(), last.begin(), last.end());
    proxies_ = std::move(good);
}

bool ProxyList::FallBack(ProxyRetryInfoMap* bad, int error, const BoundNetLog& net_log) {
    if (IsEmpty()) return false;
    MarkFirstBad(bad, kBadProxyDelay, true, {}, error, net_log);
    proxies_.erase(proxies_.begin());
    return !IsEmpty();
}

void ProxyList::MarkFirstBad(ProxyRetryInfoMap* bad, Duration delay, bool try_while_bad, const std::vector<ProxyServer>& extra, int error,
                             const BoundNetLog& net_log) const {
    if (IsEmpty() || First().IsDirect()) return;
    AddToRetryMap(bad, delay, try_while_bad, First(), error, net_log);
    for (const ProxyServer& server : extra) AddToRetryMap(bad, delay, try_while_bad, server, error, net_log);
}

void ProxyList::AddToRetryMap(ProxyRetryInfoMap* bad, Duration delay, bool try_while_bad, const ProxyServer& server, int error,
                              const BoundNetLog& net_log) {
    const ProxyRetryInfo info{TimeTicks::Now() + delay, delay, try_while_bad, error};
    const std::string key = server.AsURI();
    ProxyRetryInfo& known = bad->try_emplace(key, info).first->second;
    if (known.bad_until < info.bad_until) known = info;
    net_log.LogEventWithParameters(NetLogEventType::PROXY_LIST_FALLBACK, NetLog::MakeStringParameterCallback("bad_proxy", &key));
}

std::string ProxyList::PacText() const {
    std::vector<std::string> items;
    for (const ProxyServer& server : proxies_) items.push_back(server.AsPacItem());
    return JoinStrings(items, ";");
}

ArrayValue ProxyList::ToValue() const {
    ArrayValue texts;
    for (const ProxyServer& server : proxies_) texts.emplace_back(server.AsURI());
    return texts;
}

}  // namespace net
