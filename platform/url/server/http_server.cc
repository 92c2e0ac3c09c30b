/*
 * Serves HTTP/1.1 on connections that stay open, one request at a time on each. Bytes gather in
 * `input`, takeHead() and takeBody() cut a request out of them, the handler gives its answer, and
 * write() sends it, in portions if need be. All this happens on the server's one serial queue, so
 * a connection's state needs no lock. A connection lives as long as open_ holds it, and taking it
 * out closes the wire.
 */
#include "platform/url/server/http_server.h"

#include <openssl/ssl.h>

#include "platform/sockets/network.h"
#include "platform/streams/tls_connection.h"

namespace dulm {

constexpr size_t mostReadAtOnce = 64 << 10, mostWrittenAtOnce = 256 << 10;

struct HTTPServer::Connection : NSObject {
    Connection(HTTPServer& server, std::shared_ptr<NetworkConnection> wire) : server(server), wire(std::move(wire)) {}
    ~Connection() override { wire->close(); }

    void readable();
    bool takeHead();
    bool takeBody();
    void answer(const ServerAnswer& answer);
    void write();
    // This may drop the last reference, so callers return at once and touch no member unless they
    // hold one themselves.
    void close() { server.open_.erase(strong(this)); }

    HTTPServer& server;
    const std::shared_ptr<NetworkConnection> wire;
    std::string input, output, repeated;
    ServerRequest request;
    // inBody says that the head has been taken and the body is still incomplete; busy lasts from
    // the call of the handler until the answer is written.
    bool inBody = false, isChunked = false, busy = false, closes = false;
    // bodyLeft is what is missing of the body or of the current chunk, toRepeat what of the
    // answer's body isn't in `output` yet.
    int64_t bodyLeft = 0, toRepeat = 0;
};

// The TLS context keeps the address of the authority, so it is given the one in options_, which
// lives as long as the server, and options_ has to be declared before tls_.
HTTPServer::HTTPServer(ServerHandler handler, Options options)
    : handler_(std::move(handler)),
      options_(std::move(options)),
      queue_(Queue::serial("HTTP server")),
      tls_(options_.authority ? serverTLS(*options_.authority) : nullptr) {
    // TLS 1.3 has no renegotiation. The option needs an authority too, as readable() casts the
    // wire to a TLSConnection.
    if (options_.renegotiates) SSL_CTX_set_max_proto_version(tls_.get(), TLS1_2_VERSION);
    const auto accept = [this](std::shared_ptr<NetworkConnection> wire) { welcome(std::move(wire)); };
    const auto network = options_.network ? options_.network : Network::current();
    auto door = network->listen(options_.port, queue_, accept);
    if (!door) door = network->listen(0, queue_, accept);
    if (!door) fail("no port for a server");
    door_ = *door;
}

HTTPServer::~HTTPServer() {
    // Runs on the queue, so it doesn't cut into a callback there. The door goes first, so that
    // nobody is welcomed after the connections are cleared.
    queue_->sync([this] {
        door_ = nullptr;
        open_.clear();
    });
}

uint16_t HTTPServer::port() const { return door_->port; }

std::string HTTPServer::url(const std::string& target) const {
    return std::string(tls_ ? "https" : "http") + "://127.0.0.1:" + std::to_string(port()) + target;
}

void HTTPServer::welcome(std::shared_ptr<NetworkConnection> wire) {
    (void)wire->setOption(NetworkSocket::Option::NoDelay, 1);
    ++connectionsMade_;
    const auto secure = tls_ ? TLSConnection::asServer(tls_.get(), wire, queue_) : nullptr;
    const auto connection = make<Connection>(*this, secure ? secure : wire);
    // It has to be in the set before it reads: the set keeps it alive, and readable() stops when
    // it isn't found there.
    open_.insert(connection);
    if (!secure) return connection->readable();
    secure->shakeHands(weakly(connection.get(), [c = connection.get()](const NSError& error) { error ? c->close() : c->readable(); }));
}

void HTTPServer::Connection::readable() {
    // Keeps the object alive through the loop, even when an answer closes the connection.
    const auto self = strong(this);
    for (;;) {
        const auto bytes = wire->read(mostReadAtOnce);
        // No result means that the connection is over; an empty one, that nothing has arrived yet.
        if (!bytes) return close();
        if (bytes->empty()) return wire->whenReadable(weakly(this, [this] { readable(); }));
        input += bytes->view();
        // A head is taken only when no body is pending. An answer written at once leaves busy
        // false, so a second request already in `input` is handled in the same pass.
        while (!busy && (inBody || takeHead()) && takeBody()) {
            inBody = false;
            busy = true;
            const ServerAnswer said = server.handler_(std::exchange(request, {}));
            // busy stays true, so the connection remains open without answering anything more.
            if (said.neverAnswers) return;
            if (said.hangsUp) return close();
            if (server.options_.renegotiates) std::static_pointer_cast<TLSConnection>(wire)->shakeHandsAnew();
            if (said.delay == Duration())
                answer(said);
            else
                server.queue_->after(said.delay, weakly(this, [this, said] { answer(said); }));
        }
        if (!server.open_.contains(self)) return;
    }
}

// Takes nothing until the blank line is there. "GET /a HTTP/1.1" with "Host: X:80" gives the
// method "GET", the target "/a" and the host "x".
bool HTTPServer::Connection::takeHead() {
    const size_t end = input.find("\r\n\r\n");
    if (end == std::string::npos) return false;
    const auto lines = split(input.substr(0, end), "\r\n");
    input.erase(0, end + 4);
    const auto words = split(lines[0], " ");
    request.method = words[0];
    request.target = words.size() > 1 ? words[1] : "";
    for (size_t i = 1; i < lines.size(); ++i) {
        const size_t colon = lines[i].find(':');
        request.fields.add(lines[i].substr(0, colon), trim(lines[i].substr(colon + 1)));
    }
    const std::string host = request.fields.value("Host").value_or("");
    request.host = lowercaseAscii(host.substr(0, host.find(':')));
    request.isSecure = server.tls_ != nullptr;
    isChunked = request.fields.contains("Transfer-Encoding");
    bodyLeft = integerFromText(request.fields.value("Content-Length").value_or("0"));
    return inBody = true;
}

/// True once it is complete.
bool HTTPServer::Connection::takeBody() {
    const size_t mostKept = server.options_.mostKept;
    // For the chunked body "5, hello, 0", the first pass reads the size 5, the second takes
    // "hello" and reads the size 0, which ends it. What is missing is left in bodyLeft, so a later
    // call goes on where this one stopped.
    for (;;) {
        const size_t count = std::min(size_t(bodyLeft), input.size());
        // The inner min keeps the subtraction from going below zero. With mostKept 10, 8 bytes
        // kept and 5 arriving, 2 are appended, while bodySize grows by 5.
        request.body.append(input, 0, std::min(count, mostKept - std::min(mostKept, request.body.size())));
        request.bodySize += int64_t(count);
        bodyLeft -= int64_t(count);
        input.erase(0, count);
        if (bodyLeft > 0) return false;
        if (!isChunked) return true;
        size_t begin = input.starts_with("\r\n") ? 2 : 0;  // behind the chunk before
        const size_t end = input.find("\r\n", begin);
        // The size line isn't complete; nothing of it has been erased, so it is looked at again
        // from its start.
        if (end == std::string::npos) return false;
        // Chunk sizes are hexadecimal, and reading stops at the first other character: "1A" gives
        // 26.
        bodyLeft = std::strtoll(input.c_str() + begin, nullptr, 16);
        input.erase(0, end + 2);
        if (bodyLeft > 0) continue;
        input.erase(0, 2);
        return true;
    }
}

void HTTPServer::Connection::answer(const ServerAnswer& said) {
    const int64_t size = said.bodySize >= 0 ? said.bodySize : int64_t(said.body.size());
    output = "HTTP/1.1 " + std::to_string(said.status) + " Said\r\n";
    for (auto& [name, value] : said.fields) output += name + ": " + value + "\r\n";
    output += "Content-Length: " + std::to_string(size) + "\r\n\r\n";
    closes = said.breaksOffAfter >= 0 && !said.staysSilent;
    // The head still announces the full size: with bodySize 1000 and breaksOffAfter 10, the client
    // expects 1000 bytes and gets 10.
    toRepeat = said.breaksOffAfter >= 0 ? said.breaksOffAfter : size;
    // A body "abc" with bodySize 7 is sent as "abcabca"; without a body, x's fill the size.
    repeated = said.body.empty() ? std::string(64 << 10, 'x') : said.body;
    write();
}

void HTTPServer::Connection::write() {
    for (;;) {
        // Refills only up to a mark, so a huge bodySize doesn't have to fit into memory.
        while (toRepeat > 0 && output.size() < mostWrittenAtOnce) {
            output.append(repeated, 0, size_t(std::min(toRepeat, int64_t(repeated.size()))));
            toRepeat -= std::min(toRepeat, int64_t(repeated.size()));
        }
        if (output.empty()) break;
        const auto count = wire->write(output);
        if (!count) return close();
        // Nothing could be written now; `output` and toRepeat keep the place until the wire takes
        // more.
        if (*count == 0) return wire->whenWritable(weakly(this, [this] { write(); }));
        output.erase(0, *count);
    }
    if (closes) return close();
    busy = false;
}

}  // namespace dulm
