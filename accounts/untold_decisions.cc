#include "accounts/untold_decisions.h"

#include "accounts/current_account_manager.h"
#include "foundation/config/hosts.h"
#include "foundation/logging/log.h"
#include "platform/system/application.h"
#include "platform/system/network.h"

namespace dulm {

void JEUUntoldDecisions::didMake() {
    for (const char* event : {kJEUAccountDecisionsDidChange, kJEUCurrentAccountDidChange, UIApplicationWillEnterForegroundNotification})
        NSNotificationCenter::defaultCenter().addObserver(this, event, nullptr, [this](auto&) { tellSoon(); });
    PhoneNetwork::current().whenNetworkChanges(strong(this), [this] { tellSoon(); });
}

void JEUUntoldDecisions::add(const std::shared_ptr<JEUDecisionMessenger>& messenger) {
    std::erase_if(messengers_, [](auto& one) { return one.expired(); });
    messengers_.push_back(messenger);
    tellSoon();
}

/// A consent decides more than one thing, which then go together.
void JEUUntoldDecisions::tellSoon() {
    if (!std::exchange(tellsSoon_, true)) mainQueue()->async(weakly(this, [this] { tell(); }));
}

void JEUUntoldDecisions::tell() {
    tellsSoon_ = false;
    const auto controller = serviceInstance<JEUAccountsController>();
    for (const auto& account : controller ? controller->accounts() : std::vector<JEUAccount::Ref>()) {
        if (!account->identity()) continue;
        // There is a yes that can't be read yet. While a service rests after a failure, the end of that looks again.
        if (!account->areDecisionsKnown()) diskRetry_.later(mainQueue(), weakly(this, [this] { retry_.isWaiting() ? void() : tell(); }));
        for (const auto& one : std::vector(messengers_))
            if (const auto messenger = one.lock()) tellBy(*messenger, account);
    }
}

/// Without a network nobody can have heard, and a no from elsewhere beats what was said here meanwhile. But the phone's other applications
/// hear at once that the reporting has ended.
bool JEUUntoldDecisions::isToTell(const JEUAccount& account, JEUDecision decision) const {
    if (!account.isKnown(decision) || !account.isUntold(decision)) return false;
    if (PhoneNetwork::current().flags(hosts::apis) == 0u && decision != JEUDecision::LocationReporting) return false;
    const auto told = beingTold_.find({account.identityUserID(), decision});
    return told == beingTold_.end() || *told->second != account.hasAgreedTo(decision);
}

void JEUUntoldDecisions::tellBy(JEUDecisionMessenger& messenger, const JEUAccount::Ref& account) {
    std::vector<JEUDecision> agreed;
    for (const JEUDecision decision : allDecisions) {
        if (!isToTell(*account, decision) || !messenger.canTell(*account, decision)) continue;
        if (account->hasAgreedTo(decision))
            agreed.push_back(decision);
        else
            tellBy(messenger, account, {decision});
    }
    if (!agreed.empty()) tellBy(messenger, account, agreed);
}

void JEUUntoldDecisions::tellBy(JEUDecisionMessenger& messenger, const JEUAccount::Ref& account,
                                const std::vector<JEUDecision>& decisions) {
    const Job again = weakly(this, [this] { tell(); });
    const bool yes = account->hasAgreedTo(decisions.front());
    for (const JEUDecision decision : decisions) account->willBeTold(decision);
    // After a kill, a no has to be told if the service may have heard a yes. So a yes isn't, before the disk says that there was one.
    if (yes && !serviceInstance<JEUAccountsController>()->isSaved()) return retry_.later(mainQueue(), again);

    const auto word = std::make_shared<bool>(yes);
    for (const JEUDecision decision : decisions) beingTold_[{account->identityUserID(), decision}] = word;
    messenger.tell(account, decisions, weakly(this, [this, account, word, again](const NSError& error) {
                       for (const auto& [whose, told] : beingTold_)
                           if (told == word && !error) account->wasTold(whose.second, *word);
                       if (!std::erase_if(beingTold_, [&](auto& one) { return one.second == word; })) return;  // there is a later one
                       if (error) {
                           logError("The service hasn't heard yet what a user has decided: %@", error);
                           return retry_.later(mainQueue(), again);
                       }
                       retry_.stop();
                       tellSoon();
                   }));
}

}  // namespace dulm
