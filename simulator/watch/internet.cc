#include "simulator/watch/internet.h"

#include "platform/base/text.h"
#include "simulator/watch/bundle.h"

namespace dulm::watch {

constexpr const char* action = "/tessaline_proxy/proxy";
enum Kind : int32_t { Open = 3, Close = 4, Bytes = 5, Datagram = 6 };

void Internet::didMake() {
    calls_->onCall = [this, before = calls_->onCall](const std::string& called, const Data& payload) {
        if (before) before(called, payload);
        if (called == action) receive(payload);
    };
}

static Data bytesOf(const Internet::Address& address) { return Data(std::span<const uint8_t>(address)); }

void Internet::send(const Data& payload) { calls_->call(action, payload); }

// Connections

int32_t Internet::open(const Address& address, int32_t port, Connection connection) {
    open(++opened_, address, port, std::move(connection));
    return opened_;
}

void Internet::open(int32_t number, const Address& address, int32_t port, Connection connection) {
    streams_[number] = {std::move(connection)};
    send(Bundle().add("type", Open).add("dstaddr", bytesOf(address)).add("dstport", port).add("streamid", number).payload());
}

void Internet::write(int32_t number, const Data& data) {
    send(Bundle().add("type", Bytes).add("data", data).add("streamid", number).payload());
}

void Internet::close(int32_t number) { send(Bundle().add("type", Close).add("streamid", number).payload()); }

void Internet::receive(const Data& payload) {
    const Bundle bundle(payload);
    const int32_t kind = bundle["type"]->valueInt();
    if (kind == Datagram) return receiveAnswer(bundle["data"]->valueByteArray());
    const auto found = streams_.find(bundle["streamid"]->valueInt());
    if (found == streams_.end()) return;
    if (kind == Close) {
        const Stream stream = std::move(found->second);
        streams_.erase(found);
        if (stream.connection.onClosed) stream.connection.onClosed();
    } else if (kind == Bytes) {
        Stream& stream = found->second;
        if (bundle["seqnum"]->valueLong() != stream.awaited++) return tell("bytes from the internet arrived out of order");
        const auto deliver = stream.connection.onData;
        if (deliver) deliver(bundle["data"]->valueByteArray());
    }
}

// Hosts

void Internet::resolve(const std::string& host, std::function<void(const Address&)> resolved) {
    const uint16_t number = ++asked_;
    questions_[number] = std::move(resolved);
    std::string question{char(number >> 8), char(number), 1, 0, 0, 1, 0, 0, 0, 0, 0, 0};  // one question; please look it up
    for (auto& label : split(host, ".")) question += char(label.size()) + label;
    question += std::string("\0\0\1\0\1", 5);  // the end of the name; an address, of the internet
    const Address watch{10, 1, 1, 2}, nameServer{10, 1, 1, 1};
    send(Bundle()
             .add("type", Datagram)
             .add("dstaddr", bytesOf(nameServer))
             .add("dstport", int32_t(53))
             .add("srcaddr", bytesOf(watch))
             .add("srcport", int32_t(40000 + number % 20000))
             .add("data", Data(question))
             .payload());
}

void Internet::receiveAnswer(const Data& answer) {
    constexpr size_t headerSize = 12, afterName = 4;
    if (answer.size() < headerSize + afterName) return tell("an answer about a host is too short");
    const auto found = questions_.find(uint16_t(answer[0] << 8 | answer[1]));
    if (found == questions_.end()) return;
    const auto resolved = std::move(found->second);
    questions_.erase(found);
    Address address;
    std::copy(answer.end() - address.size(), answer.end(), address.begin());
    resolved(address);
}

// Pages

void Internet::fetch(const std::string& host, int32_t port, const std::string& path, std::function<void(const std::string&)> fetched) {
    resolve(host, [=, this](const Address& address) {
        tell(format("%@ is at %d.%d.%d.%d, says the phone", host, address[0], address[1], address[2], address[3]));
        const auto page = std::make_shared<std::string>();
        const int32_t stream =
            open(address, port, {.onData = [page](const Data& data) { *page += data.view(); }, .onClosed = [=] { fetched(*page); }});
        write(stream, Data("GET " + path + " HTTP/1.0\r\nHost: " + host + "\r\n\r\n"));
    });
}

}  // namespace dulm::watch
