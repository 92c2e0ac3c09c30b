#pragma once
#include <deque>

#include "platform/dispatch/process.h"
#include "watch_link/messages/data_bundle.h"

namespace dulm {

/// Reads the watch's questions to a name server and writes the answers. A question is the name (labels, each with its length
/// before it, and a zero at the end), then two bytes of type and two of class.
struct BXRUDPHijacker {
    static std::optional<std::string> extractDomainFromDnsRequest(const Data& request);  // "example.org"; none when malformed
    static std::optional<Data> getQuestion(const Data& request);
    static std::optional<std::string> extractDomain(const Data& question);
    /// Without an address it is 0.0.0.0. No bytes for a malformed request.
    static Data buildDnsResponse(const Data& request, const std::optional<std::string>& address);
    static Data getUdpResponseWithHeader(const Data& header, const Data& question, const std::string& ip);
};

/// Answers the watch's datagrams, each as a question to a name server. A name whose server is silent holds up no others. Lives on the main
/// thread.
class BXRProxyUdpHandler : public NSObject {
public:
    void sendDatagram(const std::shared_ptr<BFZDataBundle>& datagram);

private:
    void processNextFromQueue();

    std::deque<std::shared_ptr<BFZDataBundle>> udpRequestQueue_;  // those that wait
    size_t lookUps_ = 0;                                          // on their way
};

}  // namespace dulm
