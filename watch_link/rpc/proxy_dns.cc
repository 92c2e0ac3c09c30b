/*
 * Answers the DNS questions in the watch's datagrams through the phone's own resolver. A datagram
 * waits in a queue until a look-up is free; then the host name is cut out of it and resolved, and
 * the first IPv4 address found is written into a DNS response. The address the datagram was meant
 * for serves only as the sender of that response. Each look-up that ends frees its place and
 * starts the next.
 */
#include "watch_link/rpc/proxy_dns.h"

#include "foundation/logging/log.h"
#include "platform/base/text.h"
#include "platform/sockets/network.h"
#include "watch_link/rpc/proxy.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr size_t headerSize = 12, typeAndClassSize = 4;
constexpr size_t mostLookUps = 20;  // each may keep a thread for half a minute
constexpr size_t mostWaiting = 200, mostBytesOfQuestion = 4096;

// Questions and answers

std::optional<Data> BXRUDPHijacker::getQuestion(const Data& request) {
    const Data rest = request.subdata(headerSize);
    // A search without a hit gives the largest size_t, and adding 1 wraps it to 0. For
    // "example.org" the zero stands at 12, so the name takes 13 bytes and the question 17.
    const size_t nameSize = rest.view().find('\0') + 1;  // 0 when there is no end
    if (nameSize == 0 || rest.size() < nameSize + typeAndClassSize) {
        logError("Invalid dnsRequest: %@", request);
        return {};
    }
    return rest.subdata(0, nameSize + typeAndClassSize);
}

std::optional<std::string> BXRUDPHijacker::extractDomain(const Data& question) {
    // For the 17 bytes of "example.org" this is 12. The minimum keeps a question shorter than 5
    // bytes from wrapping around; it gives an empty domain.
    const size_t end = question.size() - std::min(question.size(), typeAndClassSize + 1);  // where the zero stands
    std::string domain;
    for (size_t at = 0; at < end;) {
        const size_t size = question[at++];
        // A label may not reach past the zero: a length of 5 with 3 bytes left makes the whole
        // name unreadable.
        if (size > end - at) return {};
        if (!domain.empty()) domain += '.';
        for (const size_t next = at + size; at < next; ++at) appendUtf8(domain, question[at]);
    }
    return domain;
}

std::optional<std::string> BXRUDPHijacker::extractDomainFromDnsRequest(const Data& request) {
    const auto question = getQuestion(request);
    return question ? extractDomain(*question) : std::nullopt;
}

Data BXRUDPHijacker::buildDnsResponse(const Data& request, const std::optional<std::string>& address) {
    const auto question = getQuestion(request);
    if (!question) return {};
    auto parts = split(address.value_or(""), ".");
    parts.resize(4);
    std::string ip;
    for (auto& part : parts) ip += char(integerFromText(part));
    return getUdpResponseWithHeader(request.subdata(0, headerSize), *question, ip);
}

Data BXRUDPHijacker::getUdpResponseWithHeader(const Data& header, const Data& question, const std::string& ip) {
    // The lengths are spelled out because a view made from the bare literal would end at its first
    // zero byte. The hour is 0x0e10, or 3600 seconds.
    constexpr std::string_view flagsAndCounts("\x81\x80\0\1\0\1\0\0\0\0", 10);    // an answer without error; one question, one answer
    constexpr std::string_view anHour("\0\0\x0e\x10", 4), noTime("\0\0\0\0", 4);  // to keep the answer
    constexpr std::string_view size("\0\4", 2);
    std::string response(header.view().substr(0, 2));  // the question's number
    response += flagsAndCounts;
    response += question.view();
    response += question.view();                 // the answer repeats name, type and class
    // `noTime` does double duty here: its four zero bytes are also the address 0.0.0.0.
    response += ip == noTime ? noTime : anHour;  // what isn't found while there is no network is there a moment later
    response += size;
    return Data(response + ip);
}

// Datagrams

/// Datagrams may get lost: a watch that wants to know asks again.
void BXRProxyUdpHandler::sendDatagram(const std::shared_ptr<BFZDataBundle>& datagram) {
    if (udpRequestQueue_.size() == mostWaiting || datagram->serializedSize() > mostBytesOfQuestion) return;
    udpRequestQueue_.push_back(datagram);
    processNextFromQueue();
}

static void answer(const BFZDataBundle& request, const std::optional<std::string>& address) {
    using Util = BXRDataBundleUtil;
    auto bytes = [&](const char* name) { return valueInBundle(request, name)->valueByteArray(); };
    auto port = [&](const char* name) { return valueInBundle(request, name)->valueInt(); };
    auto answer = make<BFZDataBundle>();  // goes back to where the question came from
    answer->setFieldArray(
        {Util::buildIntFieldWithName("type", ProxyDatagram), Util::buildByteArrayFieldWithName("srcaddr", bytes("dstaddr")),
         Util::buildIntFieldWithName("srcport", port("dstport")), Util::buildByteArrayFieldWithName("dstaddr", bytes("srcaddr")),
         Util::buildIntFieldWithName("dstport", port("srcport")),
         Util::buildByteArrayFieldWithName("data", BXRUDPHijacker::buildDnsResponse(bytes("data"), address))});
    BXRWearableService::sharedInstance().rpcService()->sendMessageWithAppKey(*appKeyProtoForHomeApp(), BXRRpcService::otherNode,
                                                                             proxyAction, answer->data());
}

// Starts one look-up at most. That is enough, as it runs after each new datagram and after each
// finished look-up, so datagrams wait only while all places are taken.
void BXRProxyUdpHandler::processNextFromQueue() {
    if (udpRequestQueue_.empty() || lookUps_ == mostLookUps) return;
    ++lookUps_;
    const auto request = udpRequestQueue_.front();
    udpRequestQueue_.pop_front();
    const Network::Resolved finish = weakly(this, [this, request](const std::vector<std::string>& addresses) {
        // An address with a colon is IPv6 and doesn't fit the four bytes of the answer. A host
        // that has no other is answered like one that wasn't found.
        const auto found = std::ranges::find_if(addresses, [](auto& address) { return address.find(':') == std::string::npos; });
        answer(*request, found == addresses.end() ? std::nullopt : std::optional(*found));
        --lookUps_;
        processNextFromQueue();
    });
    const auto domain = BXRUDPHijacker::extractDomainFromDnsRequest(valueInBundle(*request, "data")->valueByteArray());
    if (domain && !domain->empty()) return Network::current()->resolve(*domain, mainQueue(), finish);
    if (domain) logError("Unable to resolve host,");
    // An unreadable or empty name has to go through `finish` as well, or its place would stay
    // taken for good. It is posted, not called, because `finish` comes back into this method and a
    // queue full of such names would nest the calls.
    mainQueue()->async([finish] { finish({}); });
}

}  // namespace dulm
