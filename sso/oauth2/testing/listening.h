#pragma once
#include "platform/system/notification_center.h"
#include "platform/url/request.h"
#include "sso/oauth2/errors.h"

namespace dulm {

/// A callback that keeps what it is told; its copies share that. `Heard<>` is for those that get only an error.
template <class T = void>
struct Heard {
    void operator()(const Result<T>& answer) const { all->push_back(answer); }
    size_t calls() const { return all->size(); }
    /// Of the one answer; 0 for success, and an impossible code when there was none or several.
    int64_t code() const { return calls() != 1 ? INT64_MIN + int64_t(calls()) : error() ? error().code() : 0; }
    NSError error() const { return all->at(0).error(); }
    auto value() const { return *all->at(0); }
    std::shared_ptr<std::vector<Result<T>>> all = std::make_shared<std::vector<Result<T>>>();
};

/// The notifications of one name, for as long as it lives.
class Posted {
public:
    explicit Posted(const std::string& name) {
        NSNotificationCenter::defaultCenter().addObserver(observer_.get(), name, nullptr, [this](auto& one) { all.push_back(one); });
    }
    size_t count() const { return all.size(); }
    Value last(const std::string& key) const { return all.empty() ? Value() : Value(all.back().userInfo)[key]; }
    std::vector<NSNotification> all;

private:
    const std::shared_ptr<NSObject> observer_ = make<NSObject>();
};

inline std::shared_ptr<NSMutableURLRequest> requestTo(const std::string& url = "https://somewhere.test/") {
    return make<NSMutableURLRequest>(NSURL::fromString(url));
}

inline std::string signatureOf(const std::shared_ptr<NSURLRequest>& request) {
    return request->valueForHTTPHeaderField("Authorization").value_or("");
}

}  // namespace dulm
