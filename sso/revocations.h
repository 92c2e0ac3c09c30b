#pragma once
#include "platform/base/retry.h"
#include "sso/configuration.h"

namespace dulm {

/// The refresh tokens of accounts that have left this phone, until the server has taken them back. The user doesn't wait for that: they lie
/// in the keychain, and are sent when the server can be reached, after a new start, too. Main thread.
class SSORevocations : public NSObject {
public:
    using Forget = std::function<void(const std::string& userID, const std::string& token)>;
    /// `finishForgetting` hears of all whose tokens were still there at the launch: the program may have died while they were being
    /// removed.
    SSORevocations(std::shared_ptr<SSOConfiguration> configuration, Forget finishForgetting)
        : configuration_(std::move(configuration)), finishForgetting_(std::move(finishForgetting)) {}
    void revoke(const std::string& token, const std::string& userID);

private:
    void didMake() override;
    bool takeFormer();
    void save();
    void sendNext();
    void wasAnswered(const std::string& order, const NSError& error);

    const std::shared_ptr<SSOConfiguration> configuration_;
    const Forget finishForgetting_;
    std::vector<std::string> orders_;  // "token userID"; older versions kept no ID
    bool knowsFormer_ = false;         // those in the keychain from before this launch
    bool isSending_ = false;
    Retry retry_{Retry::service}, saving_{Retry::disk};
};

}  // namespace dulm
