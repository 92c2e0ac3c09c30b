#pragma once
#include "platform/base/retry.h"
#include "sso/configuration.h"
#include "sso/identity.h"

namespace dulm {

/// Who has to tell a server something for a user that leaves this phone sets `shared<SSOLastWords>().of`. It is asked on the main thread,
/// while the user is still known there, and gets an identity that signs until all has been heard. Each word is told again until then.
struct SSOLastWords : NSObject {
    using Word = std::function<void(ErrorCallback heard)>;
    std::function<std::vector<Word>(const SSOIdentity::Ref& leaver)> of;
};

/// The refresh tokens of accounts that have left this phone, until the server has taken them back. The user doesn't wait for that: they lie
/// in the keychain, and are sent when the server can be reached, after a new start, too. The user's last words go first, as long as the
/// program runs. Main thread.
class SSORevocations : public NSObject {
public:
    using Forget = std::function<void(const std::string& userID, const std::string& token)>;
    /// `finishForgetting` hears of all whose tokens were still there at the launch: the program may have died while they were being
    /// removed.
    SSORevocations(std::shared_ptr<SSOConfiguration> configuration, Forget finishForgetting)
        : configuration_(std::move(configuration)), finishForgetting_(std::move(finishForgetting)) {}
    void revoke(const std::string& token, const std::string& userID, const SSOIdentity::Ref& leaver);

private:
    struct LastWords {
        std::vector<SSOLastWords::Word> words;
        int triesLeft = 50;  // about a day
    };

    void didMake() override;
    bool takeFormer();
    void save();
    void sendNext();
    void wasHeard(const std::string& order, const NSError& error);
    void wasAnswered(const std::string& order, const NSError& error);
    void tryAgainLater(const std::string& order);

    const std::shared_ptr<SSOConfiguration> configuration_;
    const Forget finishForgetting_;
    std::vector<std::string> orders_;             // "token userID"; older versions kept no ID
    std::map<std::string, LastWords> lastWords_;  // by order
    bool knowsFormer_ = false;                    // those in the keychain from before this launch
    bool isSending_ = false;
    Retry retry_{Retry::service}, saving_{Retry::disk};
};

}  // namespace dulm
