#pragma once
#include <string>

namespace dulm {

/// What the watch link shows to the phone's user. The application binds it in the service locator; without it nothing is
/// shown.
class BXRLinkNotifications {
public:
    virtual ~BXRLinkNotifications() = default;
    virtual void presentText(const std::string& text) = 0;
    /// Opens it when the user acts on it. Without a text of its own it speaks of the address.
    virtual void presentLink(const std::string& url, const std::string& text = "") = 0;
    virtual void presentWifiManualEntry(const std::string& ssid, int32_t security) = 0;  // asks for the network's password
};

}  // namespace dulm
