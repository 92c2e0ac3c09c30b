/*
 * Keeps the dictionaries that are known, and picks those that fit a URL by domain, port, path and
 * scheme. For a request, DictionariesForURL first asks CheckDomainAllowed, which uses up a little
 * of a host's block, and then collects what is usable and not expired. For a response,
 * DictionaryForServerHash looks up one dictionary by its hash. Both hand out groups that share
 * ownership of the entries. Blocks, dictionaries and observers belong to a store, while the switch
 * serves the whole process.
 */
#include "net/url_request/filters/sdch_dictionary_store.h"

#include <atomic>

#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/strings.h"
#include "platform/dispatch/process.h"

namespace net {

constexpr int32_t kBlockedForGood = INT32_MAX;
constexpr int32_t kSdchProblemBoundary = int32_t(SdchProblem::MAX_PROBLEM_CODE);

static const HistogramSite kSdchProblems = HistogramSite::Enumeration("Sdch3.ProblemCodes_5", kSdchProblemBoundary);
static const HistogramSite kSdchBlockReasons = HistogramSite::Enumeration("Sdch3.BlacklistReason", kSdchProblemBoundary);
static const HistogramSite kSdchAdvertised = HistogramSite::Counts("Sdch3.Advertisement_Count");
static const HistogramSite kSdchAdvertisedSecurely = HistogramSite::Boolean("Sdch3.AdvertisedWithSecureScheme");

struct SdchSwitch : dulm::NSObject {
    std::atomic<bool> is_on = true;
};

void SdchDictionaryStore::SetSdchEnabled(bool enabled) { dulm::shared<SdchSwitch>().is_on = enabled; }
bool SdchDictionaryStore::IsSdchEnabled() { return dulm::shared<SdchSwitch>().is_on; }
void SdchDictionaryStore::RecordProblem(SdchProblem problem) { kSdchProblems.Add(int32_t(problem)); }

static bool PathLiesBelow(std::string_view path, std::string_view dictionary_path) {
    if (!path.starts_with(dictionary_path)) return false;
    // For a dictionary path of /a, both /a and /a/b fit but /ab does not. The last index is in
    // range, as path is longer by then.
    return path.size() == dictionary_path.size() || dictionary_path.ends_with('/') || path[dictionary_path.size()] == '/';
}

// The first mismatch is the one reported. Expiry isn't looked at: DictionariesForURL does that
// itself, and DictionaryForServerHash accepts an expired entry.
SdchProblem SdchDictionaryEntry::CheckUsableFor(const QURL& target) const {
    if (!target.MatchesDomain(lowercaseAscii(domain))) return SdchProblem::DICTIONARY_FOUND_HAS_WRONG_DOMAIN;
    if (!ports.empty() && !ports.contains(target.PortOrSchemeDefault())) return SdchProblem::DICTIONARY_FOUND_HAS_WRONG_PORT_LIST;
    if (!path.empty() && !PathLiesBelow(target.Part(kPath), path)) return SdchProblem::DICTIONARY_FOUND_HAS_WRONG_PATH;
    if (target.IsSecureScheme() != url.IsSecureScheme()) return SdchProblem::DICTIONARY_FOUND_HAS_WRONG_SCHEME;
    return target.IsHTTPOrHTTPS() ? SdchProblem::OK : SdchProblem::ATTEMPT_TO_DECODE_NON_HTTP_DATA;
}

// The pointer is good for as long as the group keeps the entry, of which it shares ownership.
const SdchDictionaryEntry* SdchDictionaryGroup::Find(const std::string& server_hash) const {
    const auto found = entries_.find(server_hash);
    return found == entries_.end() ? nullptr : found->second.get();
}

std::string SdchDictionaryGroup::ClientHashList() const {
    std::vector<std::string> hashes;
    // The map is sorted by server hash, so the list doesn't depend on the order in which
    // dictionaries were added.
    for (const auto& [server_hash, entry] : entries_) hashes.push_back(entry->client_hash);
    return JoinStrings(hashes, ",");
}

SdchProblem SdchDictionaryStore::CheckDomainAllowed(const QURL& url) {
    if (!IsSdchEnabled()) return SdchProblem::DISABLED;
    const auto found = blocks_.find(lowercaseAscii(url.Part(kHost)));
    // An entry with nothing remaining stays in the map, because BlockDomain needs its
    // exponential_count for the next block.
    if (found == blocks_.end() || found->second.remaining_checks == 0) return SdchProblem::OK;
    DomainBlockEntry& block = found->second;
    kSdchBlockReasons.Add(int32_t(block.reason));
    // The check that brings the count to 0 is still refused: with 1 remaining, this one fails and
    // the next passes.
    if (--block.remaining_checks == 0) block.reason = SdchProblem::OK;
    return SdchProblem::DOMAIN_BLACKLIST_INCLUDES_TARGET;
}

void SdchDictionaryStore::BlockDomain(const QURL& url, SdchProblem reason) {
    SetLatencyExperimentAllowed(url, false);
    DomainBlockEntry& block = blocks_[lowercaseAscii(url.Part(kHost))];
    // A block under way is neither extended nor given another reason.
    if (block.remaining_checks > 0) return;
    // Longer after each time, also when it has worked in between.
    block.exponential_count = block.exponential_count < (1 << 30) ? 2 * block.exponential_count + 1 : kBlockedForGood;
    // Successive blocks last 1, 3, 7, 15 checks and so on. The largest count of this row that is
    // still doubled is 2^30 - 1, which gives exactly INT32_MAX and so doesn't overflow.
    block.remaining_checks = block.exponential_count;
    block.reason = reason;
}

void SdchDictionaryStore::BlockDomainPermanently(const QURL& url, SdchProblem reason) {
    SetLatencyExperimentAllowed(url, false);
    // Both counts are set, so that BlockDomain can't replace this with a shorter block.
    blocks_[lowercaseAscii(url.Part(kHost))] = {kBlockedForGood, kBlockedForGood, reason};
}

// Taking the permission away is reported as a problem just when the host had it.
void SdchDictionaryStore::SetLatencyExperimentAllowed(const QURL& url, bool allowed) {
    const std::string host(url.Part(kHost));
    if (allowed)
        latency_experiment_hosts_.insert(host);
    else if (latency_experiment_hosts_.erase(host) > 0)
        RecordProblem(SdchProblem::LATENCY_TEST_DISALLOWED);
}

std::unique_ptr<SdchDictionaryGroup> SdchDictionaryStore::DictionariesForURL(const QURL& url) {
    // Spends one check of a block even if no dictionary would fit the URL.
    if (CheckDomainAllowed(url) != SdchProblem::OK) return nullptr;
    auto group = std::make_unique<SdchDictionaryGroup>();
    for (const auto& [server_hash, entry] : dictionaries_)
        if (entry->CheckUsableFor(url) == SdchProblem::OK && !entry->IsExpired()) group->Add(entry);
    if (group->empty()) return nullptr;
    kSdchAdvertised.Add(int64_t(group->size()));
    kSdchAdvertisedSecurely.Add(url.IsSecureSchemeOrInner());
    return group;
}

std::unique_ptr<SdchDictionaryGroup> SdchDictionaryStore::DictionaryForServerHash(const QURL& url, const std::string& server_hash,
                                                                                  SdchProblem& problem) {
    const auto found = dictionaries_.find(server_hash);
    // Neither a block nor the switch is consulted here. problem is set in either case, and is OK
    // if a group is returned.
    problem = found == dictionaries_.end() ? SdchProblem::DICTIONARY_HASH_NOT_FOUND : found->second->CheckUsableFor(url);
    if (problem != SdchProblem::OK) return nullptr;
    auto group = std::make_unique<SdchDictionaryGroup>();
    group->Add(found->second);
    return group;
}

SdchProblem SdchDictionaryStore::CheckDictionaryFetch(const QURL& referring_url, const QURL& dictionary_url) {
    if (referring_url.Part(kHost) != dictionary_url.Part(kHost) || referring_url.Part(kScheme) != dictionary_url.Part(kScheme))
        return SdchProblem::DICTIONARY_LOAD_ATTEMPT_FROM_DIFFERENT_HOST;
    // Both URLs have the same scheme by now, so testing one is enough. Their ports are not
    // compared.
    return referring_url.IsHTTPOrHTTPS() ? SdchProblem::OK : SdchProblem::DICTIONARY_SELECTED_FROM_NON_HTTP;
}

SdchProblem SdchDictionaryStore::DictionaryOffered(const QURL& request_url, const QURL& dictionary_url) {
    const SdchProblem problem = CheckDictionaryFetch(request_url, dictionary_url);
    if (problem == SdchProblem::OK)
        observers_.ForEach([&](SdchStoreObserver& observer) { observer.OnDictionaryOffered(request_url, dictionary_url); });
    return problem;
}

void SdchDictionaryStore::DictionaryUsed(const std::string& server_hash) {
    observers_.ForEach([&](SdchStoreObserver& observer) { observer.OnDictionaryUsed(server_hash); });
}

DictValue SdchDictionaryStore::DescribeState() const {
    ArrayValue dictionaries, blocked;
    for (const auto& [server_hash, entry] : dictionaries_) {
        ArrayValue ports;
        for (const int port : entry->ports) ports.emplace_back(port);
        DictValue dictionary;
        dictionary.Set("url", entry->url.SpecOrEmpty());
        dictionary.Set("client_hash", entry->client_hash);
        dictionary.Set("domain", entry->domain);
        dictionary.Set("path", entry->path);
        dictionary.Set("ports", std::move(ports));
        dictionary.Set("server_hash", server_hash);
        dictionaries.emplace_back(std::move(dictionary));
    }
    for (const auto& [host, block] : blocks_) {
        // The block has run out, and the entry is there just for its count.
        if (block.remaining_checks == 0) continue;
        DictValue entry;
        entry.Set("domain", host);
        if (block.remaining_checks != kBlockedForGood) entry.Set("tries", block.remaining_checks);
        entry.Set("reason", int32_t(block.reason));
        blocked.emplace_back(std::move(entry));
    }
    DictValue state;
    state.Set("sdch_enabled", IsSdchEnabled());
    state.Set("dictionaries", std::move(dictionaries));
    state.Set("blacklisted", std::move(blocked));
    return state;
}

}  // namespace net
