#pragma once
#include <optional>
#include <string>
#include <vector>

#include "platform/dispatch/process.h"

namespace dulm {

/// What holds for all connections of the phone: whom to trust besides the system's authorities, whom to doubt, and which names lead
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

    /// Over plain http, anybody in the same network may answer in the domain's name. That is shown, but nothing of it stays: no cookie that
    /// would speak for the user, and no page that would come from the cache in place of the real one.
    void doubtOverHttp(std::string domain);
    bool isDoubtedOverHttp(std::string_view host);

private:
    struct Way {
        std::string domain;
        uint16_t port;
        Destination to;
    };
    std::mutex mutex_;
    std::vector<std::string> authorities_;
    std::vector<Way> ways_;
    std::vector<std::string> doubted_;
};

}  // namespace dulm
