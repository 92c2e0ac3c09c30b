#pragma once
#include "watch_link/rpc/rpc_service.h"

namespace dulm {

class BXRProxyUdpHandler;

/// The call by which watch and phone exchange the watch's internet traffic, and what each message of it is.
inline constexpr const char* proxyAction = "/tessaline_proxy/proxy";
enum ProxyMessageType : int32_t { ProxyOpenTcp = 3, ProxyCloseTcp = 4, ProxyTcpData = 5, ProxyDatagram = 6 };

/// The watch's way to the internet while it is linked to the phone: opens its TCP connections and answers its questions for
/// the addresses of hosts. Lives on the main thread.
class BXRProxyRpcListener : public NSObject, public BXRRPCServiceListener {
public:
    void handleMessageWithRequestId(int32_t requestId, const std::shared_ptr<BFZAppKeyProto>& appKey, const std::string& action,
                                    const Data& data) override;

private:
    const std::shared_ptr<BXRProxyUdpHandler> udpHandler_ = newUdpHandler();
    static std::shared_ptr<BXRProxyUdpHandler> newUdpHandler();
};

}  // namespace dulm
