#include "net/proxy/proxy_config.h"

namespace net {
namespace {

constexpr const char* kProxyConfigSourceNames[] = {"UNKNOWN", "SYSTEM", "SYSTEM FAILED", "GCONF", "GSETTINGS",
                                                   "KDE",     "ENV",    "CUSTOM",        "TEST"};

const ProxyList* ProxyListForScheme(const ProxyConfig::Rules& rules, const QURL& url) {
    const std::pair<bool, const ProxyList*> choices[] = {
        {url.HasScheme("http"), &rules.http},    {url.HasScheme("https"), &rules.https},
        {url.HasScheme("ftp"), &rules.ftp},      {true, &rules.fallback},
        {url.IsWebSocketScheme(), &rules.https}, {url.IsWebSocketScheme(), &rules.http},
    };
    for (const auto& [fits, list] : choices)
        if (fits && !list->IsEmpty()) return list;
    return nullptr;
}

void DescribeProxyList(const char* name, const ProxyList& list, DictValue& into) {
    if (!list.IsEmpty()) into.Set(name, list.ToValue());
}

void DescribeProxyRules(const ProxyConfig::Rules& rules, DictValue& into) {
    if (rules.type == ProxyConfig::Rules::NO_RULES) return;
    if (rules.type == ProxyConfig::Rules::SINGLE_PROXY) {
        DescribeProxyList("single_proxy", rules.single_proxy, into);
    } else {
        DictValue lists;
        DescribeProxyList("http", rules.http, lists);
        DescribeProxyList("https", rules.https, lists);
        DescribeProxyList("ftp", rules.ftp, lists);
        DescribeProxyList("fallback", rules.fallback, lists);
        into.Set("proxy_per_scheme", std::move(lists));
    }
    if (rules.bypass_list.rules.empty()) return;
    if (rules.reverse_bypass) into.Set("reverse_bypass", true);
    ArrayValue texts;
    for (const auto& rule : rules.bypass_list.rules) texts.emplace_back(rule->ToString());
    into.Set("bypass_list", std::move(texts));
}

}  // namespace

void ProxyConfig::Rules::Apply(const QURL& url, ProxyResolution* result) const {
    if (type == NO_RULES) return result->SetDirect();
    if (reverse_bypass != bypass_list.Matches(url)) return result->SetDirectWithBypass();
    const ProxyList* list = type == SINGLE_PROXY ? &single_proxy : ProxyListForScheme(*this, url);
    if (!list) return result->SetDirect();
    result->SetProxyList(*list);
}

bool ProxyConfig::Equals(const ProxyConfig& other) const {
    return auto_detect == other.auto_detect && pac_url == other.pac_url && pac_mandatory == other.pac_mandatory && rules == other.rules;
}

void ProxyConfig::ClearAutomaticSettings() {
    auto_detect = false;
    pac_url = {};
}

DictValue ProxyConfig::ToLogValue() const {
    DictValue value;
    if (auto_detect) value.Set("auto_detect", true);
    if (pac_url.IsValid()) {
        value.Set("pac_url", pac_url.SpecWithoutCredentialsAndRef());
        if (pac_mandatory) value.Set("pac_mandatory", true);
    }
    DescribeProxyRules(rules, value);
    value.Set("source", kProxyConfigSourceNames[size_t(source)]);
    return value;
}

}  // namespace net
