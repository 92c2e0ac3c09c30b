#pragma once
#include <map>
#include <memory>
#include <set>
#include <string>

#include "net/runtime/observer_list.h"
#include "net/runtime/time.h"
#include "net/runtime/values.h"
#include "net/url/qurl.h"

namespace net {

enum class SdchProblem : int32_t {
#define SDCH_PROBLEM(name, code) name = code,
#include "net/url_request/filters/sdch_problem_list.inc"
#undef SDCH_PROBLEM
};

/// A text that a server and this phone both have, so that responses need to say only what is different.
struct SdchDictionaryEntry {
    std::string text;
    std::string client_hash, server_hash;  // how each side names it
    QURL url;                              // where it came from
    std::string domain, path;              // for whose responses it is
    Time expiry;
    std::set<int> ports;  // none: any

    SdchProblem CheckUsableFor(const QURL& target) const;
    bool IsExpired() const { return expiry < Time::Now(); }
};

/// Some dictionaries by the servers' names for them. It keeps them, whatever the store does.
class SdchDictionaryGroup {
public:
    void Add(std::shared_ptr<const SdchDictionaryEntry> entry) { entries_[entry->server_hash] = std::move(entry); }
    const SdchDictionaryEntry* Find(const std::string& server_hash) const;
    std::string ClientHashList() const;  // for a request's header
    bool empty() const { return entries_.empty(); }
    size_t size() const { return entries_.size(); }

private:
    std::map<std::string, std::shared_ptr<const SdchDictionaryEntry>> entries_;
};

class SdchStoreObserver {
public:
    virtual ~SdchStoreObserver() = default;
    virtual void OnDictionaryUsed(const std::string& server_hash) = 0;
    virtual void OnDictionaryOffered(const QURL& request_url, const QURL& dictionary_url) = 0;
};

/// What a request context knows of shared dictionaries, and of hosts that get them wrong: each time one does, it is left in peace for
/// longer. Nobody fetches dictionaries yet; whoever does adds them here. Lives on the network thread.
class SdchDictionaryStore {
public:
    /// For the whole process; on unless somebody switches it off.
    static void SetSdchEnabled(bool enabled);
    static bool IsSdchEnabled();
    static void RecordProblem(SdchProblem problem);

    void AddDictionary(std::shared_ptr<const SdchDictionaryEntry> entry) { dictionaries_[entry->server_hash] = std::move(entry); }

    /// Whether a request may name dictionaries. Each question brings the end of a host's block nearer.
    SdchProblem CheckDomainAllowed(const QURL& url);
    void BlockDomain(const QURL& url, SdchProblem reason);
    void BlockDomainPermanently(const QURL& url, SdchProblem reason);

    // Hosts with which it has worked can take part in an experiment.
    void SetLatencyExperimentAllowed(const QURL& url, bool allowed);
    bool LatencyExperimentAllowed(const QURL& url) const { return latency_experiment_hosts_.contains(std::string(url.Part(kHost))); }

    std::unique_ptr<SdchDictionaryGroup> DictionariesForURL(const QURL& url);  // null for none
    std::unique_ptr<SdchDictionaryGroup> DictionaryForServerHash(const QURL& url, const std::string& server_hash, SdchProblem& problem);

    /// A response names a dictionary that may be fetched.
    SdchProblem DictionaryOffered(const QURL& request_url, const QURL& dictionary_url);
    static SdchProblem CheckDictionaryFetch(const QURL& referring_url, const QURL& dictionary_url);
    void DictionaryUsed(const std::string& server_hash);

    void AddObserver(SdchStoreObserver* observer) { observers_.AddObserver(observer); }
    void RemoveObserver(SdchStoreObserver* observer) { observers_.RemoveObserver(observer); }
    DictValue DescribeState() const;  // for those who look for faults

private:
    struct DomainBlockEntry {
        int32_t remaining_checks = 0;  // 0: not blocked
        int32_t exponential_count = 0;
        SdchProblem reason = SdchProblem::OK;
    };

    std::map<std::string, std::shared_ptr<const SdchDictionaryEntry>> dictionaries_;  // by server hash
    std::map<std::string, DomainBlockEntry> blocks_;                                  // by host, in lower case
    std::set<std::string> latency_experiment_hosts_;
    ObserverList<SdchStoreObserver> observers_{ObserverList<SdchStoreObserver>::kExistingOnly};
};

}  // namespace net
