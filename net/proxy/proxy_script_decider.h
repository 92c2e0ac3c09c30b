#pragma once
#include "net/dns/host_resolver.h"
#include "net/proxy/proxy_config.h"
#include "net/proxy/proxy_resolver.h"
#include "net/runtime/timer.h"

namespace net {

/// Downloads one script at a time.
class PacFileFetcher {
public:
    virtual ~PacFileFetcher() = default;
    virtual int Fetch(const QURL& url, std::u16string* text, CompletionCallback callback) = 0;
    virtual void Cancel() = 0;
    virtual HostResolver* GetHostResolver() const = 0;  // that of its requests, or null
};

/// Downloads the script that DHCP announces.
class DhcpPacFileFetcher {
public:
    virtual ~DhcpPacFileFetcher() = default;
    virtual int Fetch(std::u16string* text, CompletionCallback callback) = 0;
    virtual void Cancel() = 0;
    virtual QURL GetPacURL() const = 0;  // after a success
};

/// How scripts are looked for. The fetchers are borrowed, and may be null.
struct PacSearch {
    PacFileFetcher* fetcher = nullptr;
    DhcpPacFileFetcher* dhcp_fetcher = nullptr;
    bool fetch_bytes = false;  // else the first source is taken unseen
    bool quick_check = true;   // give the discovery's host name one second before anything is fetched from there
};

/// What counts only when the result is OK.
struct PacDecision {
    ProxyConfig effective_config;  // names the one source that worked
    PacScriptData script_data;
};

/// Settles which script a configuration with automatic settings stands for. Used once, on the network thread; destroying it cancels it.
///
///     wait → for each source (DHCP, DNS, the named URL): [quick check] → [fetch → verify] → done, or on to the next source
class ProxyScriptDecider {
public:
    ProxyScriptDecider(const PacSearch& search, NetLog* net_log);
    ~ProxyScriptDecider();

    /// The error is the last source's. After ERR_IO_PENDING the callback tells, and may destroy this.
    int Start(const ProxyConfig& config, Duration wait_delay, CompletionCallback callback);
    const PacDecision& decision() const { return decision_; }

private:
    struct PacSource {
        enum Type { WPAD_DHCP, WPAD_DNS, CUSTOM } type;
        QURL url;  // DHCP has none of its own
    };
    enum class State { NONE, WAIT, QUICK_CHECK, FETCH_SCRIPT };  // what is under way

    CompletionCallback ResumeWith(int (ProxyScriptDecider::*step)(int));
    int DoWaitComplete(int result);
    int TrySource();
    int DoQuickCheck();
    int DoQuickCheckComplete(int result);
    int DoFetchScript();
    int DoFetchScriptComplete(int result);
    int FallBack(int error);
    int Decide();
    void End();
    const PacSource& source() const { return sources_[source_index_]; }

    const PacSearch search_;
    HostResolver* const host_resolver_;
    const BoundNetLog net_log_;
    CompletionCallback callback_;
    State state_ = State::NONE;
    bool pac_mandatory_ = false;
    std::vector<PacSource> sources_;
    size_t source_index_ = 0;
    std::u16string script_text_;
    PacDecision decision_;
    OneShotTimer timer_;  // of the wait, or of the quick check
    Time quick_check_start_;
    AddressList wpad_addresses_;
    HostResolver::RequestHandle lookup_ = nullptr;
};

}  // namespace net
