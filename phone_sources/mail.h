#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// What the watch's wearer has confirmed is done by then or given up. Two seconds later the watch says that it failed, and whoever confirms
/// it once more wants one mail or reminder, not two.
inline constexpr Duration timeForConfirmedAction = 28s;

/// Sends mail in the current account's name. Main thread.
class BXEZirpoService : public NSObject {
public:
    static BXEZirpoService& sharedInstance() { return shared<BXEZirpoService>(); }

    Dictionary dictionaryFromRecipientEmail(const std::string& email, const std::string& name) const;
    /// The completion comes later, with an error or none. Nothing is sent unless every recipient has an address.
    void sendEmailToRecipients(const std::vector<Dictionary>& recipients, const std::string& subject, const std::string& text,
                               std::function<void(const NSError&)> completion);
};

class BXREmailHandler {
public:
    virtual ~BXREmailHandler() = default;
};

/// Puts what looks like a mail on the watch. Main thread.
class BXEZirpoHandler : public NSObject, public BXREmailHandler {
public:
    void showiOSUpdatePromptForBLERegressionOnWatch();
};

}  // namespace dulm
