#pragma once
#include "messages/sign_in_approval/kibrona_full.proto.h"
#include "platform/system/user_notifications.h"

namespace dulm {

/// The banner of a prompt. One that comes out of an archive equals the one that was presented.
struct VOBLocalNotification : UILocalNotification, NSCoding {
    VOBLocalNotification();
    explicit VOBLocalNotification(NSKeyedUnarchiver& coder);
    void encodeWithCoder(NSKeyedArchiver& coder) const override;
    bool isEqual(const NSObject& other) const override;
    size_t hash() const override { return std::hash<std::string>()(identifier); }

    const std::string identifier;
    std::string alertTitle;
    bool playsDefaultSound = false;
};

/// One sign-in that waits for the user's approval, with its dates on the phone's clock. Prompts for one transaction are equal.
struct VOBPrompt : NSObject, NSCoding {
    using Ref = std::shared_ptr<VOBPrompt>;
    VOBPrompt() = default;
    explicit VOBPrompt(NSKeyedUnarchiver& coder);
    void encodeWithCoder(NSKeyedArchiver& coder) const override;
    bool isEqual(const NSObject& other) const override;
    size_t hash() const override { return std::hash<Data>()(txId()); }
    std::string description() const override;

    std::shared_ptr<VOBTxRequest> transactionRequest;
    std::string userID;
    Date expiryDate, receivedDate;
    std::shared_ptr<VOBLocalNotification> notification;  // while one is posted

    /// An empty one for a prompt that has none.
    std::shared_ptr<VOBTxRequest> request() const { return transactionRequest ? transactionRequest : make<VOBTxRequest>(); }
    Data txId() const { return request()->txId(); }
    /// A cancellation names the beginning of an id; an empty one matches all.
    bool isCancelledBy(const Data& cancelledId) const { return txId().view().starts_with(cancelledId.view()); }
    bool isPing() const { return request()->txParams()->type() == VOBPromptType::TxSyncPing; }
    bool isSupported() const;
    bool isTriggerType(VOBTriggerType trigger) const;
    bool isDisplayedImmediately() const { return isTriggerType(VOBTriggerType::ImmediateTrigger); }
    bool isDisplayedOnAuthIntent() const { return isTriggerType(VOBTriggerType::AuthIntentTrigger); }
};

using VOBPrompts = std::vector<VOBPrompt::Ref>;

}  // namespace dulm
