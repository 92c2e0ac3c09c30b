/*
 * Runs OpenSSL on top of another connection instead of a socket, without ever blocking. OpenSSL
 * fetches and sends its records through a BIO whose callbacks, `readBelow` and `writeBelow`, use
 * `below_`. When these have to wait, the calls above return nothing rather than an error, and the
 * caller comes back by `whenReadable` or `whenWritable`. The first failure, wherever it is found,
 * stays in `failure_` and is the answer to later calls, though bytes already decrypted can still
 * be read.
 */
#include "platform/streams/tls_connection.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <cstring>

#include "platform/streams/network_error.h"
#include "platform/system/network_settings.h"

namespace dulm {

// As a write takes no more than this, 50000 bytes are taken as 16384 first, and the length fits
// OpenSSL's int.
constexpr size_t largestTLSRecord = 16384;

// `reason` may be null, as OpenSSL has no text for some codes.
static NSError tlsError(CFNetworkErrors code, const char* reason, const NSError& below = {}) {
    Dictionary details{{NSError::localizedDescriptionKey, reason ? reason : "The secure connection has failed."}};
    if (below) details[NSError::underlyingErrorKey] = below;
    return NSError(kCFErrorDomainCFNetwork, code, std::move(details));
}

static void trustAuthorities(SSL_CTX* context) {
    SSL_CTX_set_default_verify_dir(context);  // reads the one that is needed; the file of all takes 30 ms
    for (const std::string& text : NetworkSettings::current().trustedAuthorities()) {
        const std::shared_ptr<BIO> file(BIO_new_mem_buf(text.data(), int(text.size())), BIO_free);
        const std::shared_ptr<X509> certificate(PEM_read_bio_X509(file.get(), nullptr, nullptr, nullptr), X509_free);
        // Text that isn't a certificate is passed over. The store takes its own reference, so
        // `certificate` may be freed after each round.
        if (certificate) X509_STORE_add_cert(SSL_CTX_get_cert_store(context), certificate.get());
    }
}

std::shared_ptr<TLSConnection> TLSConnection::toHost(const std::string& host, std::shared_ptr<NetworkConnection> below, QueueRef queue) {
    // The connection's SSL object keeps its own reference, so this one may end with the function.
    const std::shared_ptr<SSL_CTX> context(SSL_CTX_new(TLS_client_method()), SSL_CTX_free);
    SSL_CTX_set_min_proto_version(context.get(), TLS1_2_VERSION);
    SSL_CTX_set_max_proto_version(context.get(), TLS1_2_VERSION);
    SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, nullptr);
    trustAuthorities(context.get());

    auto connection = make<TLSConnection>(context.get(), std::move(below), std::move(queue));
    SSL* ssl = connection->ssl_;
    SSL_set_connect_state(ssl);
    // The server name extension is for names only; numeric addresses don't belong in it.
    if (!isNumericAddress(host)) SSL_set_tlsext_host_name(ssl, host.c_str());
    // Without a name to compare with, every certificate would do.
    if (host.empty() || !SSL_set1_host(ssl, host.c_str())) connection->failure_ = tlsError(kCFURLErrorSecureConnectionFailed, "No host.");
    return connection;
}

std::shared_ptr<TLSConnection> TLSConnection::asServer(SSL_CTX* context, std::shared_ptr<NetworkConnection> below, QueueRef queue) {
    auto connection = make<TLSConnection>(context, std::move(below), std::move(queue));
    SSL_set_accept_state(connection->ssl_);
    return connection;
}

TLSConnection::TLSConnection(SSL_CTX* context, std::shared_ptr<NetworkConnection> below, QueueRef queue)
    : below_(std::move(below)), queue_(std::move(queue)), ssl_(SSL_new(context)) {
    // A caller may be told that fewer bytes were taken than it gave, and may repeat the rest from
    // another place in memory. Without the second mode OpenSSL would refuse such a repeated write.
    SSL_set_mode(ssl_, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    SSL_set_options(ssl_, SSL_OP_NO_RENEGOTIATION);  // so a read never waits to write, nor a write to read
    BIO* way = BIO_new(wayBelow());
    BIO_set_data(way, this);
    // One BIO serves both directions, and `ssl_` owns it from now on. Its pointer to this object
    // stays good because the destructor frees both together.
    SSL_set_bio(ssl_, way, way);
}

TLSConnection::~TLSConnection() {
    if (readableAtOnce_) readableAtOnce_->invalidate();
    SSL_free(ssl_);
}

// Calls itself again by `goOn` until OpenSSL is done or has failed. A failure noted before, such
// as the missing host in `toHost`, is answered at once.
void TLSConnection::shakeHands(std::function<void(const NSError&)> done) {
    if (failure_) return done(failure_);
    // SSL_get_error also looks at the thread's error queue, where an error left by another
    // connection would be taken for this one's.
    ERR_clear_error();
    const int returned = SSL_do_handshake(ssl_);
    if (returned == 1) return done({});

    if (const NSError failure = failureOf(returned)) {
        // Tells a certificate that was refused from other failures. If the server showed none, the
        // verdict is still X509_V_OK.
        const long verdict = SSL_get_verify_result(ssl_);
        if (verdict != X509_V_OK) return done(tlsError(kCFURLErrorServerCertificateUntrusted, X509_verify_cert_error_string(verdict)));
        return done(tlsError(kCFURLErrorSecureConnectionFailed, nullptr, failure));
    }
    const auto goOn = weakly(this, [this, done = std::move(done)] { shakeHands(done); });
    // It must wait for the direction OpenSSL is stuck in; the other one might not stir.
    if (SSL_want_write(ssl_)) return below_->whenWritable(goOn);
    below_->whenReadable(goOn);
}

void TLSConnection::shakeHandsAnew() {
    // Takes back what the constructor forbids. The next option demands a full handshake instead of
    // a resumed session.
    SSL_clear_options(ssl_, SSL_OP_NO_RENEGOTIATION);
    SSL_set_options(ssl_, SSL_OP_NO_SESSION_RESUMPTION_ON_RENEGOTIATION);
    // The first call only marks the connection; the second starts the handshake.
    if (SSL_renegotiate(ssl_)) SSL_do_handshake(ssl_);
}

Result<bool> TLSConnection::peek() {
    // Comes before the look at `failure_`, so that bytes decrypted before a failure aren't lost.
    if (SSL_pending(ssl_) > 0) return true;
    if (failure_) return failure_;
    ERR_clear_error();
    char first;
    // Peeking at one byte makes OpenSSL decrypt the whole record, and SSL_pending then tells
    // `read` how much there is.
    const int returned = SSL_peek(ssl_, &first, 1);
    if (returned > 0) return true;
    if (const NSError failure = failureOf(returned)) return failure;
    return false;
}

Result<Data> TLSConnection::read(size_t atMost) {
    const auto hasBytes = peek();
    if (!hasBytes) return hasBytes.error();
    // Takes no more than what is decrypted already, so SSL_read needs nothing from below. Of a
    // record of 16384 bytes, a reader asking for 700 leaves 15684 pending.
    std::string bytes(std::min(atMost, size_t(SSL_pending(ssl_))), '\0');
    if (!bytes.empty()) bytes.resize(size_t(std::max(0, SSL_read(ssl_, bytes.data(), int(bytes.size())))));
    return Data(std::move(bytes));
}

Result<size_t> TLSConnection::write(std::string_view bytes) {
    if (failure_) return failure_;
    // SSL_write isn't defined for no bytes. Callers use an empty write to learn whether the
    // connection stands.
    if (bytes.empty()) return size_t(0);
    ERR_clear_error();
    const int returned = SSL_write(ssl_, bytes.data(), int(std::min(bytes.size(), largestTLSRecord)));
    if (returned > 0) return size_t(returned);
    if (const NSError failure = failureOf(returned)) return failure;
    return size_t(0);
}

void TLSConnection::whenReadable(Job job) {
    if (readableAtOnce_) std::exchange(readableAtOnce_, nullptr)->invalidate();
    // Bytes that are already decrypted have left the connection below, which wouldn't announce
    // them again. So for them, as for a failure, the job is put on the queue without delay.
    if (SSL_pending(ssl_) == 0 && !failure_) return below_->whenReadable(std::move(job));
    below_->whenReadable([] {});  // takes back an older request
    readableAtOnce_ = queue_->after({}, std::move(job));
}

void TLSConnection::close() {
    if (readableAtOnce_) std::exchange(readableAtOnce_, nullptr)->invalidate();
    // Sends the notice of closing, so it has to come before `below_` is closed. OpenSSL allows it
    // neither during a handshake nor after a fatal error.
    if (!failure_ && SSL_is_init_finished(ssl_)) SSL_shutdown(ssl_);
    ERR_clear_error();
    if (!failure_) failure_ = socketError(ENOTCONN);
    below_->close();
}

NSError TLSConnection::failureOf(int returned) {
    // Has to be asked before the error queue is cleared, as it reads that queue.
    const int kind = SSL_get_error(ssl_, returned);
    const char* reason = ERR_reason_error_string(ERR_peek_last_error());
    ERR_clear_error();
    // `failure_` may have been set during the call by `readBelow` or `writeBelow`, and their
    // reason says more than OpenSSL's.
    if (failure_ || kind == SSL_ERROR_WANT_READ || kind == SSL_ERROR_WANT_WRITE) return failure_;
    // The other side has closed in due form; `SocketStreams` makes a plain end of this code.
    if (kind == SSL_ERROR_ZERO_RETURN) return failure_ = NSError(Network::errorDomain, Network::ClosedByOther);
    return failure_ = tlsError(kCFURLErrorSecureConnectionFailed, reason);
}

// The library's way to the connection below

BIO_METHOD* TLSConnection::wayBelow() {
    // Made at the first use and shared by all connections, which differ only in the BIO's data.
    static BIO_METHOD* const method = [] {
        BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "connection");
        BIO_meth_set_read(made, readBelow);
        BIO_meth_set_write(made, writeBelow);
        // Nothing is held back here, so a flush has succeeded at once. OpenSSL flushes during the
        // handshake and would stop at a 0.
        BIO_meth_set_ctrl(made, [](BIO*, int command, long, void*) -> long { return command == BIO_CTRL_FLUSH; });
        return made;
    }();
    return method;
}

// A BIO can only return -1, so the error itself goes to `failure_`. No bytes yet is also -1, but
// with the retry flag, which SSL_get_error turns into a wish to wait.
int TLSConnection::readBelow(BIO* way, char* into, int room) {
    auto& self = *static_cast<TLSConnection*>(BIO_get_data(way));
    BIO_clear_retry_flags(way);
    const auto bytes = self.below_->read(size_t(room));
    if (!bytes) {
        self.failure_ = bytes.error();
        return -1;
    }
    if (bytes->empty()) {
        BIO_set_retry_read(way);
        return -1;
    }
    std::memcpy(into, bytes->bytes(), bytes->size());
    return int(bytes->size());
}

int TLSConnection::writeBelow(BIO* way, const char* bytes, int count) {
    auto& self = *static_cast<TLSConnection*>(BIO_get_data(way));
    BIO_clear_retry_flags(way);
    const auto taken = self.below_->write({bytes, size_t(count)});
    if (!taken) {
        self.failure_ = taken.error();
        return -1;
    }
    // May be fewer than `count`: OpenSSL keeps the rest of the record and offers it again.
    if (*taken > 0) return int(*taken);
    BIO_set_retry_write(way);
    return -1;
}

}  // namespace dulm
