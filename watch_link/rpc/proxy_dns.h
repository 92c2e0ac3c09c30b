#pragma once
#include <deque>

#include "platform/dispatch/process.h"
#include "watch_link/messages/data_bundle.h"

namespace dulm {

class BXEDNSDelegate {
public:
    virtual ~BXEDNSDelegate() = default;
    virtual void hostRequestDidFinish(const std::string& host, const std::optional<std::string>& address) = 0;
};

/// Looks up one host after the other. Lives on the main thread.
class BXRDNSResolver : public NSObject {
public:
    explicit BXRDNSResolver(std::weak_ptr<BXEDNSDelegate> delegate) : delegate_(std::move(delegate)) {}
    /// Tells the delegate the first IPv4 address, if there is one. False: nothing has begun, and nothing will be told.
    bool startGetAddressByName(const std::string& host);

private:
    const std::weak_ptr<BXEDNSDelegate> delegate_;
    bool isResolving_ = false;
};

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

/// Answers the watch's datagrams, each as a question to a name server, in their order and one at a time. Lives on the main
/// thread.
class BXRProxyUdpHandler : public NSObject, public BXEDNSDelegate {
public:
    void sendDatagram(const std::shared_ptr<BFZDataBundle>& datagram);
    void hostRequestDidFinish(const std::string& host, const std::optional<std::string>& address) override;

protected:
    void didMake() override { dnsResolver_ = make<BXRDNSResolver>(weak(this)); }

private:
    void processNextFromQueue();

    std::shared_ptr<BXRDNSResolver> dnsResolver_;
    std::deque<std::shared_ptr<BFZDataBundle>> udpRequestQueue_;  // the first is being answered
};

}  // namespace dulm
