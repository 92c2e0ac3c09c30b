#pragma once
#include "platform/base/retry.h"
#include "sso/configuration.h"
#include "sso/identity.h"
#include "sso/oauth2/errors.h"

namespace dulm {

/// What a server is still to hear for a user that leaves this phone. Who has to tell it sets both in `shared<SSOLastWords>()`, before the
/// service is made. Called on the main thread.
struct SSOLastWords : NSObject {
    /// Asked while the user is still known there. They lie in the keychain until they are heard, so they have no blanks.
    std::function<std::vector<std::string>(const std::string& userID)> of;
    /// Each is told again until it was heard, also after a new start. The leaver signs.
    std::function<void(const std::string& word, const SSOIdentity::Ref& leaver, ErrorCallback heard)> tell;
};

/// The refresh tokens of accounts that have left this phone, until the server has taken them back. The user doesn't wait for that: they lie
/// in the keychain, and are sent when the server can be reached, after a new start, too. The user's last words go first. Main thread.
class SSORevocations : public NSObject {
public:
    using Forget = std::function<void(const std::string& userID, const std::string& token)>;
    /// `finishForgetting` hears of all whose tokens were still there at the launch: the program may have died while they were being
    /// removed.
    SSORevocations(std::shared_ptr<SSOConfiguration> configuration, Forget finishForgetting)
        : configuration_(std::move(configuration)), finishForgetting_(std::move(finishForgetting)) {}
    void revoke(const std::string& token, const std::string& userID);
    /// What nobody has heard yet, for a user who has come back and says it again. Kept until all of it is taken.
    void handOverLastWords(const std::string& userID, const std::function<void(const std::string& word)>& take);

private:
    struct Order {  // a line in the keychain; older versions kept no words, and still older ones no ID
        std::string token, userID;
        int64_t triesLeft = 50;  // about a day, if somebody answers
        std::vector<std::string> words;

        static Order from(const std::string& line);
        std::string line() const;
    };

    void didMake() override;
    bool takeFormer();
    void save();
    void sendNext();  // the first; it stays there until it was answered
    void wasHeard(const std::string& token, const NSError& error);
    void wasAnswered(const NSError& error);
    void tryAgainLater();

    const std::shared_ptr<SSOConfiguration> configuration_;
    const Forget finishForgetting_;
    std::vector<Order> orders_;
    bool knowsFormer_ = false;  // those in the keychain from before this launch
    bool isSending_ = false;
    Retry retry_{Retry::service}, saving_{Retry::disk};
};

}  // namespace dulm
