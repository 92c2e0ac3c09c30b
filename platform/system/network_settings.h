#pragma once
#include <optional>
#include <string>
#include <vector>

#include "platform/dispatch/process.h"

namespace dulm {

/// What the phone's owner has set for all its connections: whom to trust besides the system's authorities, and which names lead
/// elsewhere than the name service says. Every client that opens connections of its own asks here. May be used on any thread.
class NetworkSettings : public NSObject {
public:
    static NetworkSettings& current() { return shared<NetworkSettings>(); }

    void trustAuthority(std::string certificateInPEM);
    std::vector<std::string> trustedAuthorities();

    struct Destination {
        std::string address;  // "127.0.0.1", or `ownAddress`
        uint16_t port = 0;
    };
    /// Connections to that port of the domain and of all names below it go there, and through no proxy. The server must still show a
    /// certificate for the name. Of two that fit, the later counts.
    void lead(std::string domain, uint16_t port, Destination to);
    std::optional<Destination> destination(std::string_view host, uint16_t port);

private:
    struct Way {
        std::string domain;
        uint16_t port;
        Destination to;
    };
    std::mutex mutex_;
    std::vector<std::string> authorities_;
    std::vector<Way> ways_;
};

}  // namespace dulm
