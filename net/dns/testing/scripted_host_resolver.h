#pragma once
#include <list>
#include <map>
#include <set>

#include "net/dns/host_resolver.h"
#include "net/runtime/timer.h"

namespace net {

/// Answers what a test has told it, and literals and the names of this machine; anything else isn't found. Needs a message loop.
///
///     resolver.hosts["a.test"] = {"10.0.0.1", "2001:db8::1"};
class ScriptedHostResolver : public HostResolver {
public:
    std::map<std::string, std::vector<std::string>> hosts;
    std::map<std::string, int> errors;  // by host
    std::set<std::string> silent;       // hosts whose answers wait for `AnswerWaiting`
    bool is_synchronous = false;        // answers without the callback
    Duration delay;                     // of the others

    struct Question {
        HostResolverRequestInfo info;
        PriorityLevel priority;
    };
    std::vector<Question> questions;  // what `Resolve` was asked, in order

    size_t waiting() const { return waiting_.size(); }
    /// Soon, all that wait now.
    void AnswerWaiting() {
        for (Waiting& request : waiting_) AnswerAfter({}, request);
    }

    int Resolve(const HostResolverRequestInfo& info, PriorityLevel priority, AddressList* addresses, CompletionCallback callback,
                RequestHandle* handle, const BoundNetLog&) override {
        questions.push_back({info, priority});
        const bool is_silent = silent.contains(info.host_port_pair.host);
        if (is_synchronous && !is_silent) return Answer(info, addresses);
        Waiting& request = waiting_.emplace_back();
        request.answer = [this, info, addresses] { return Answer(info, addresses); };
        request.callback = std::move(callback);
        if (!is_silent) AnswerAfter(delay, request);
        if (handle) *handle = &request;
        return ERR_IO_PENDING;
    }

    /// Everything that it knows counts as cached.
    int ResolveFromCache(const HostResolverRequestInfo& info, AddressList* addresses, const BoundNetLog&) override {
        return Answer(info, addresses) == OK ? OK : ERR_DNS_CACHE_MISS;
    }

    void CancelRequest(RequestHandle handle) override {
        Check(waiting_.remove_if([&](const Waiting& request) { return &request == handle; }) == 1, "the request still waits");
    }

private:
    struct Waiting : Request {
        std::function<int()> answer;
        CompletionCallback callback;
        OneShotTimer timer;
    };

    int Answer(const HostResolverRequestInfo& info, AddressList* addresses) const {
        const auto& [host, port] = info.host_port_pair;
        if (errors.contains(host)) return errors.at(host);
        AddressList found;
        if (!ResolveLocalhostName(host, port, found)) found = AddressList::FromTexts({host}, port);
        if (hosts.contains(host)) found = AddressList::FromTexts(hosts.at(host), port);
        if (const AddressFamily family = info.address_family; family != FAMILY_UNSPECIFIED)
            std::erase_if(found, [&](const IPAndPort& endpoint) { return endpoint.Family() != family; });
        if (found.empty()) return ERR_NAME_NOT_RESOLVED;
        *addresses = std::move(found);
        return OK;
    }

    void AnswerAfter(Duration time, Waiting& request) {
        request.timer.Start(time, [this, &request] {
            const int result = request.answer();
            const CompletionCallback callback = std::move(request.callback);
            CancelRequest(&request);
            callback(result);
        });
    }

    std::list<Waiting> waiting_;
};

}  // namespace net
