#pragma once
#include "net/cert/testing/test_certificates.h"
#include "net/socket/testing/scripted_socket.h"
#include "net/spdy/testing/frame_text.h"
#include "net/ssl/ssl_connection_status.h"

namespace net {

/// The server of a session, over a scripted socket: frames are text (net/spdy/testing/frame_text.h).
///
///     SpdyPeer peer(world.sockets.Next());
///     peer.Send("HEADERS stream=1\n    :status: 200\nDATA stream=1 fin data=hello\n");
class SpdyPeer {
public:
    explicit SpdyPeer(SocketScript& socket, SpdyMajorVersion version = HTTP2) : socket_(socket), sender_(version), receiver_(version) {}

    /// What has come since the last call.
    std::string Received() {
        if (position_ == 0 && socket_.written.starts_with("PRI")) position_ = 24;
        receiver_.ProcessInput(std::string_view(socket_.written).substr(position_));
        position_ = socket_.written.size();
        return text_.Take();
    }
    /// How often that stands in what has come.
    int Count(std::string_view part) {
        all_ += Received();
        int count = 0;
        for (size_t place = all_.find(part); place != all_.npos; place = all_.find(part, place + 1)) ++count;
        return count;
    }
    std::string Frames(std::string_view text) {
        std::string bytes, bad_line;
        if (!FramesFromText(text, &sender_, &bytes, &bad_line)) dulm::complain("no frame: " + bad_line);
        return bytes;
    }
    void Send(std::string_view text) { socket_.Sends(Frames(text)); }
    void Answer(int stream, const std::string& body, const std::string& more_headers = "") {
        const std::string id = " stream=" + std::to_string(stream);
        Send("HEADERS" + id + "\n    :status: 200\n" + more_headers + "DATA" + id + " fin data=" + body + "\n");
    }

private:
    SocketScript& socket_;
    SpdyFramer sender_, receiver_;
    FrameTextVisitor text_{&receiver_};
    size_t position_ = 0;
    std::string all_;
};

/// A TLS connection that agrees on the protocol, with a certificate for these hosts: "DNS:a.test,DNS:b.test".
inline void AgreeOn(SSLScript& script, NextProtocol protocol, const std::string& hosts = "DNS:a.test") {
    constexpr int kSubjectAltName = 85;
    constexpr uint16_t kStrongSuite = 0xC02F;
    script.next_protocol = protocol;
    static std::map<std::string, X509CertificateRef> certificates;  // for fuzzers, which make thousands of worlds
    X509CertificateRef& certificate = certificates[hosts];
    if (!certificate)
        certificate = MakeTestChain({MakeTestCertificate({.common_name = "a server", .extensions = {{kSubjectAltName, hosts}}})});
    script.info.cert = certificate;
    script.info.connection_status = MakeConnectionStatus(kStrongSuite, 0, kTLS12);
}

}  // namespace net
