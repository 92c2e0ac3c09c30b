#pragma once
#include "net/base/log/net_log_file_writer.h"
#include "net/dns/network_change_notifier.h"
#include "net/loader/protocol/policy.h"
#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/threading/thread.h"

namespace net {

/// What the application decides about the stack, before it is installed.
struct StackSettings {
    bool spdy_enabled = true;
    bool quic_enabled = false;
    double alternate_protocol_threshold = 1;  // how sure it must be that a server's other service can be reached
    std::string partial_user_agent;           // its product, such as "Name/1.0"
    std::string first_party_domain;           // the maker's own, whose hosts are measured apart
    std::vector<std::string> host_families;   // ".cdn.example": what one of those hosts offers, all do
};

/// Everything that the stack needs while the application runs: its threads, and on the network thread the services of all requests. Made on
/// the main thread, and there for as long as the process.
class ViDudEnvironment {
public:
    explicit ViDudEnvironment(StackSettings settings);
    ~ViDudEnvironment();

    /// From the moment on which this returns, requests can be made: those that come early wait for the services.
    void Install();
    void SetHandlerRegistration(bool registered);  // with the phone's URL loading
    void ReplaceRequestPolicy(ProtocolHandlerPolicy::RequestFilter filter);
    const std::string& FullUserAgent() const { return full_user_agent_; }

    // For faults. Each returns at once.
    /// Into the folder for temporary files, for its owner only; the file has all cookies and passwords if it has bytes.
    void StartNetLog(const std::string& file_name, bool log_bytes);
    void StopNetLog();
    void CloseAllSpdySessions();
    void ClearCache(std::function<void(int result)> done);  // which may be null; called once, on the network thread

private:
    struct Services;
    class NetworkThread;

    const StackSettings settings_;
    const std::string full_user_agent_;
    NetLog net_log_;
    std::unique_ptr<MessageLoop> main_loop_;  // unless the main thread has one
    std::unique_ptr<NetworkChangeNotifier> network_change_notifier_;
    std::unique_ptr<NetLogFileWriter> log_writer_;  // the file thread's, while a log is written

    // The last ends first.
    Thread file_user_blocking_thread_{"Vastel File User Blocking Thread"};
    Thread file_thread_{"Vastel File Thread"};
    Thread cache_thread_{"Vastel Network Cache Thread"};
    std::unique_ptr<NetworkThread> network_thread_;
    std::shared_ptr<URLRequestContextGetter> context_getter_;
};

}  // namespace net
