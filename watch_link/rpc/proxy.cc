/*
 * Unpacks each message of the watch's proxy call and passes it on by its type: the three kinds of
 * TCP request go to the shared stream handler, datagrams to the handler this listener owns.
 * Nothing is answered here; what goes back to the watch is sent later as messages of their own.
 */
#include "watch_link/rpc/proxy.h"

#include "foundation/logging/log.h"
#include "watch_link/rpc/proxy_dns.h"
#include "watch_link/rpc/proxy_tcp.h"

namespace dulm {

// Defined here because the header only declares the handler's class, and making one needs the
// whole type.
std::shared_ptr<BXRProxyUdpHandler> BXRProxyRpcListener::newUdpHandler() { return make<BXRProxyUdpHandler>(); }

void BXRProxyRpcListener::handleMessageWithRequestId(int32_t, const std::shared_ptr<BFZAppKeyProto>&, const std::string&,
                                                     const Data& data) {
    const auto request = dataBundleFromData(data);
    if (!request) return logError("The watch's proxy request is no data bundle");
    auto& tcpHandler = BXRProxyTcpHandler::sharedInstance();
    switch (const int32_t type = valueInBundle(*request, "type")->valueInt()) {
        case ProxyOpenTcp:
            return tcpHandler.openConnection(*request);
        case ProxyCloseTcp:
            return tcpHandler.closeConnection(*request);
        case ProxyTcpData:
            return tcpHandler.write(*request);
        case ProxyDatagram:
            return udpHandler_->sendDatagram(request);
        default:
            logError("Unrecognized proxy action type: %d", type);
    }
}

}  // namespace dulm
