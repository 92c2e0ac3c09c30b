#include "platform/url/server/http_server.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>

namespace dulm {

struct HTTPServer::Connection : NSObject {
    Connection(HTTPServer& server, int descriptor) : server(server), descriptor(descriptor) {
        if (!server.tls_) return;
        ssl = SSL_new(static_cast<SSL_CTX*>(server.tls_.get()));
        SSL_set_fd(ssl, descriptor);
        SSL_set_accept_state(ssl);
        if (!server.options_.renegotiates) return;
        SSL_set_max_proto_version(ssl, TLS1_2_VERSION);
        SSL_set_options(ssl, SSL_OP_NO_SESSION_RESUMPTION_ON_RENEGOTIATION);
    }
    ~Connection() override {
        reading->invalidate();
        if (writing) writing->invalidate();
        SSL_free(ssl);
        ::close(descriptor);
    }

    ssize_t receive(char* into, size_t room) {
        if (!ssl) return ::recv(descriptor, into, room, 0);
        const int count = SSL_read(ssl, into, int(room));
        errno = count <= 0 && SSL_get_error(ssl, count) == SSL_ERROR_WANT_READ ? EAGAIN : EPIPE;
        return count > 0 ? count : errno == EAGAIN ? -1 : 0;
    }
    ssize_t transmit(const char* bytes, size_t count) {
        if (!ssl) return ::send(descriptor, bytes, count, MSG_NOSIGNAL);
        const int written = SSL_write(ssl, bytes, int(count));
        errno = written <= 0 && SSL_get_error(ssl, written) == SSL_ERROR_WANT_WRITE ? EAGAIN : EPIPE;
        return written > 0 ? written : -1;
    }

    void readable();
    bool takeHead();
    bool takeBody();
    void answer(const ServerAnswer& answer);
    void write();
    void close() { server.open_.erase(descriptor); }

    HTTPServer& server;
    const int descriptor;
    SSL* ssl = nullptr;
    std::shared_ptr<DescriptorWatch> reading, writing;
    std::string input, output, repeated;
    ServerRequest request;
    bool inBody = false, isChunked = false, busy = false, closes = false;
    int64_t bodyLeft = 0, toRepeat = 0;
};

HTTPServer::HTTPServer(ServerHandler handler, Options options)
    : handler_(std::move(handler)),
      options_(std::move(options)),
      queue_(Queue::serial("HTTP server")),
      tls_(options_.authority ? serverTLS(*options_.authority) : nullptr),
      descriptor_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0)) {
    std::signal(SIGPIPE, SIG_IGN);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    auto* where = reinterpret_cast<sockaddr*>(&address);
    auto bindTo = [&](uint16_t port) {
        address.sin_port = htons(port);
        return ::bind(descriptor_, where, size) == 0;
    };
    const int yes = 1;
    ::setsockopt(descriptor_, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    if (!(bindTo(options_.port) || bindTo(0)) || ::listen(descriptor_, 64) || ::getsockname(descriptor_, where, &size))
        fail("no port for a server");
    port_ = ntohs(address.sin_port);
    accepting_ = queue_->whenReadable(descriptor_, [this] { accept(); });
}

HTTPServer::~HTTPServer() {
    queue_->sync([this] {
        accepting_->invalidate();
        open_.clear();
    });
    ::close(descriptor_);
}

std::string HTTPServer::url(const std::string& target) const {
    return std::string(tls_ ? "https" : "http") + "://127.0.0.1:" + std::to_string(port_) + target;
}

void HTTPServer::accept() {
    const int descriptor = ::accept4(descriptor_, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
    if (descriptor < 0) return;
    const int yes = 1;
    ::setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
    ++connectionsMade_;
    auto connection = make<Connection>(*this, descriptor);
    open_[descriptor] = connection;
    connection->reading = queue_->whenReadable(descriptor, weakly(connection.get(), [c = connection.get()] { c->readable(); }));
}

void HTTPServer::Connection::readable() {
    char bytes[64 << 10];
    for (;;) {
        const ssize_t count = receive(bytes, sizeof bytes);
        if (count < 0 && errno == EAGAIN) break;
        if (count <= 0) return close();
        input.append(bytes, size_t(count));
        while (!busy && (inBody || takeHead()) && takeBody()) {
            inBody = false;
            busy = true;
            const ServerAnswer said = server.handler_(std::exchange(request, {}));
            if (said.neverAnswers) return;
            if (said.hangsUp) return close();
            if (server.options_.renegotiates && SSL_renegotiate(ssl)) SSL_do_handshake(ssl);
            if (said.delay == Duration())
                answer(said);
            else
                server.queue_->after(said.delay, weakly(this, [this, said] { answer(said); }));
        }
        if (!server.open_.count(descriptor)) return;
    }
}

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
    request.isSecure = ssl != nullptr;
    isChunked = request.fields.contains("Transfer-Encoding");
    bodyLeft = integerFromText(request.fields.value("Content-Length").value_or("0"));
    return inBody = true;
}

/// True once it is complete.
bool HTTPServer::Connection::takeBody() {
    const size_t mostKept = server.options_.mostKept;
    for (;;) {
        const size_t count = std::min(size_t(bodyLeft), input.size());
        request.body.append(input, 0, std::min(count, mostKept - std::min(mostKept, request.body.size())));
        request.bodySize += int64_t(count);
        bodyLeft -= int64_t(count);
        input.erase(0, count);
        if (bodyLeft > 0) return false;
        if (!isChunked) return true;
        size_t begin = input.starts_with("\r\n") ? 2 : 0;  // behind the chunk before
        const size_t end = input.find("\r\n", begin);
        if (end == std::string::npos) return false;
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
    toRepeat = said.breaksOffAfter >= 0 ? said.breaksOffAfter : size;
    repeated = said.body.empty() ? std::string(64 << 10, 'x') : said.body;
    write();
}

void HTTPServer::Connection::write() {
    for (;;) {
        while (toRepeat > 0 && output.size() < (256 << 10)) {
            output.append(repeated, 0, size_t(std::min(toRepeat, int64_t(repeated.size()))));
            toRepeat -= std::min(toRepeat, int64_t(repeated.size()));
        }
        if (output.empty()) break;
        const ssize_t count = transmit(output.data(), output.size());
        if (count < 0 && errno != EAGAIN) return close();
        if (count < 0) {
            if (!writing) writing = server.queue_->whenWritable(descriptor, weakly(this, [this] { write(); }));
            return;
        }
        output.erase(0, size_t(count));
    }
    if (writing) std::exchange(writing, nullptr)->invalidate();
    if (closes) return close();
    busy = false;
}

}  // namespace dulm
