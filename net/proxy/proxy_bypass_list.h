#pragma once
#include <algorithm>
#include <memory>
#include <vector>

#include "net/url/qurl.h"

namespace net {

/// Names URLs that go round the proxies. It never changes, so copies of a list share it.
class ProxyBypassRule {
public:
    virtual ~ProxyBypassRule() = default;
    virtual bool Matches(const QURL& url) const = 0;
    virtual std::string ToString() const = 0;
    bool Equals(const ProxyBypassRule& other) const { return ToString() == other.ToString(); }
};

/// A value. Lists are equal when their rules read the same, in the same order.
struct ProxyBypassList {
    std::vector<std::shared_ptr<const ProxyBypassRule>> rules;

    bool Matches(const QURL& url) const {
        return std::any_of(rules.begin(), rules.end(), [&](const auto& rule) { return rule->Matches(url); });
    }
    friend bool operator==(const ProxyBypassList& a, const ProxyBypassList& b) {
        const auto same = [](const auto& one, const auto& other) { return one->Equals(*other); };
        return std::equal(a.rules.begin(), a.rules.end(), b.rules.begin(), b.rules.end(), same);
    }
};

}  // namespace net
