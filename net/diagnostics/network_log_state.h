#pragma once
#include "net/base/log/net_log_file_writer.h"
#include "net/url_request/url_request_context.h"

// What makes an event log readable for those who look for faults: the names of all codes at its head, and at its end what the stack knew.

namespace net {

/// Of all layers. For any thread.
DictValue BuildNetLogConstants();

/// What a snapshot may show.
enum NetInfoSource : int {
    kNetInfoProxySettings = 1,
    kNetInfoBadProxies = 2,
    kNetInfoHostResolver = 4,
    kNetInfoSocketPool = 8,
    kNetInfoQuic = 16,
    kNetInfoSpdySession = 32,
    kNetInfoSpdyStatus = 64,
    kNetInfoSpdyAlternateProtocolMappings = 128,
    kNetInfoHttpCache = 256,
    kNetInfoSdch = 512,
    kNetInfoAll = 1023,
};
DictValue BuildNetInfoSnapshot(const URLRequestContext& context, int sources);

/// Gives the observer a begin for each request that is under way, the oldest first, as if it had been there.
void LogActiveRequests(const std::vector<const URLRequestContext*>& contexts, NetLogObserverBase& observer, NetLogDetailLevel detail_level);

/// For a NetLogFileWriter. The context outlives it. Lives on the network thread.
class RequestContextState : public NetLogStateSource {
public:
    explicit RequestContextState(const URLRequestContext& context) : context_(context) {}
    void AddEntriesForActiveObjects(NetLogObserverBase& observer, NetLogDetailLevel detail_level) const override {
        LogActiveRequests({&context_}, observer, detail_level);
    }
    DictValue DescribeState() const override { return BuildNetInfoSnapshot(context_, kNetInfoAll); }

private:
    const URLRequestContext& context_;
};

}  // namespace net
