#pragma once
#include "platform/base/retry.h"
#include "sso/configuration.h"

namespace dulm {

/// The refresh tokens of accounts that have left this phone, until the server has taken them back. The user doesn't wait for that: they lie
/// in the keychain, and are sent when the server can be reached, after a new start, too. Main thread.
class SSORevocations : public NSObject {
public:
    explicit SSORevocations(std::shared_ptr<SSOConfiguration> configuration) : configuration_(std::move(configuration)) {}
    void revoke(const std::string& token);

private:
    void didMake() override;
    bool takeFormer();
    void save();
    void sendNext();
    void wasAnswered(const std::string& token, const NSError& error);

    const std::shared_ptr<SSOConfiguration> configuration_;
    std::vector<std::string> tokens_;
    bool knowsFormer_ = false;  // those in the keychain from before this launch
    bool isSending_ = false;
    Retry retry_{Retry::service};
};

}  // namespace dulm
