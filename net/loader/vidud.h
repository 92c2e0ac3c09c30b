#pragma once
#include <memory>
#include <optional>

#include "net/loader/environment.h"
#include "platform/url/session.h"

namespace net {

/// The application's one way to its network stack: from `install` on, connections and web views go through it, whatever they were written
/// for. For the main thread.
///
///     ViDud::setPartialUserAgent("Name/1.0");
///     ViDud::install();
class ViDud {
public:
    // Before it is installed; later they change nothing.
    static void setSpdyEnabled(bool enabled);
    static void setQuicEnabled(bool enabled);
    static void setPartialUserAgent(const std::string& product);
    static void setAlternateProtocolThreshold(double threshold);
    /// The maker's domain, and the families among its hosts: see StackSettings.
    static void setFirstPartyHosts(const std::string& domain, std::vector<std::string> families);

    /// Once; again does nothing.
    static void install();
    static void installWithPartialUserAgent(const std::string& product);
    static void installWithPartialUserAgent(const std::string& product, bool enable_saving_proxy);  // which counts for nothing any more
    static void installWithPartialUserAgent(const std::string& product, ProtocolHandlerPolicy::RequestFilter filter);
    /// Which requests the stack may take. At any time; the phone loads the others itself.
    static void setRequestFilterBlock(ProtocolHandlerPolicy::RequestFilter filter);
    /// For a session of one's own, which then has no other protocol classes.
    static void installIntoSessionConfiguration(dulm::NSURLSessionConfiguration& configuration);
    /// Requests go the phone's own way again. The threads stay, and `install` doesn't undo it.
    static void uninstall();

    // Without a stack these do nothing.
    static void startNetLogToFile(const std::string& file_name, bool log_bytes);
    static void stopNetLog();
    static std::optional<std::string> userAgent();
    static void closeAllSpdySessions();
    static void clearCacheWithCompletionCallback(std::function<void(int result)> done);
};

}  // namespace net
