/*
 * Holds process settings for certificates, redirected hosts and doubted domains, in lists guarded
 * by one mutex. Domains are lowercased when added, which the matching in isWithin relies on.
 */
#include "platform/system/network_settings.h"

#include <algorithm>

#include "platform/base/text.h"

namespace dulm {

// The added dots make a match start at a whole label: "shop.test" covers itself and
// "api.shop.test", but not "workshop.test".
static bool isWithin(const std::string& domain, std::string_view host) {
    // A fully qualified name may end in a dot, which would spoil the comparison.
    if (host.ends_with('.')) host.remove_suffix(1);
    return ("." + lowercaseAscii(host)).ends_with("." + domain);
}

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
    // Goes to the front, so the latest rule wins where several fit.
    ways_.insert(ways_.begin(), {lowercaseAscii(domain), port, std::move(to)});
}

std::optional<NetworkSettings::Destination> NetworkSettings::destination(std::string_view host, uint16_t port) {
    std::lock_guard guard(mutex_);
    // The port must be equal as well, so a rule for 443 leaves port 80 of the same host alone.
    for (const Way& way : ways_)
        if (way.port == port && isWithin(way.domain, host)) return way.to;
    return std::nullopt;
}

void NetworkSettings::doubtOverHttp(std::string domain) {
    std::lock_guard guard(mutex_);
    doubted_.push_back(lowercaseAscii(domain));
}

bool NetworkSettings::isDoubtedOverHttp(std::string_view host) {
    std::lock_guard guard(mutex_);
    return std::any_of(doubted_.begin(), doubted_.end(), [&](const std::string& domain) { return isWithin(domain, host); });
}

}  // namespace dulm
