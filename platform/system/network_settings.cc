#include "platform/system/network_settings.h"

#include "platform/base/text.h"

namespace dulm {

void NetworkSettings::trustAuthority(std::string certificateInPEM) {
    std::lock_guard guard(mutex_);
    authorities_.push_back(std::move(certificateInPEM));
}

std::vector<std::string> NetworkSettings::trustedAuthorities() {
    std::lock_guard guard(mutex_);
    return authorities_;
}

void NetworkSettings::lead(std::string domain, uint16_t port, Destination to) {
    std::lock_guard guard(mutex_);
    ways_.insert(ways_.begin(), {lowercaseAscii(domain), port, std::move(to)});
}

std::optional<NetworkSettings::Destination> NetworkSettings::destination(std::string_view host, uint16_t port) {
    if (host.ends_with('.')) host.remove_suffix(1);
    const std::string name = "." + lowercaseAscii(host);
    std::lock_guard guard(mutex_);
    for (const Way& way : ways_)
        if (way.port == port && name.ends_with("." + way.domain)) return way.to;
    return std::nullopt;
}

}  // namespace dulm
