#include "accounts/account.h"
#include "platform/storage/revocable_value.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr const char* namesOfDecisions[] = {"LocationReporting", "LocationHistory", "VeyCards", "MailCards", "OtherMailBlocked"};

static const char* nameOf(JEUDecision decision) { return namesOfDecisions[size_t(decision)]; }

/// A yes lies on the disk by itself, a no is its absence.
static RevocableValue& yesOf(const std::string& userID, JEUDecision decision) {
    return RevocableValue::named(userID + "." + nameOf(decision));
}

bool JEUAccount::hasAgreedTo(JEUDecision decision) const {
    const std::string userID = identityUserID();
    return !userID.empty() && yesOf(userID, decision).get().boolean();
}

void JEUAccount::decide(JEUDecision decision, bool yes) {
    if (identityUserID().empty()) return;
    const bool isNews = !isKnown(decision) || hasAgreedTo(decision) != yes;
    if (isNews)
        yesOf(identityUserID(), decision).set(yes ? Value(true) : Value());
    else if (yes && saved(KnownToServices)[nameOf(decision)].boolean())
        setKnownToService(decision, false);  // another device may have said no since, which this word replaces
    else
        return;
    tellDelegate();
    NSNotificationCenter::defaultCenter().post(kJEUAccountDecisionsDidChange, strong(this));
    if (isNews && decision == JEUDecision::VeyCards) beginOrEndAssistant(yes);
}

// What the service knows: true, that it is a yes; false, perhaps that or what it was told last; nothing, that it is a no. A yes that was
// taken back and said again before anybody could hear of it is no news, and a no from elsewhere still counts. It lies with the account,
// where a full disk keeps the old content: after a kill, a no is then still to be told.

bool JEUAccount::isUntold(JEUDecision decision) const {
    if (decision == JEUDecision::MailCards || decision == JEUDecision::OtherMailBlocked) return false;  // only the phone acts on them
    const Value known = saved(KnownToServices)[nameOf(decision)];
    return hasAgreedTo(decision) ? !known.boolean() : !known.isNull();
}

void JEUAccount::setKnownToService(JEUDecision decision, const Value& known) {
    std::lock_guard guard(lock_);
    const auto* before = saved_[KnownToServices].getIf<Dictionary>();
    Dictionary all = before ? *before : Dictionary();
    all.erase(nameOf(decision));
    if (!known.isNull()) all.emplace(nameOf(decision), known);
    saved_[KnownToServices] = all.empty() ? Value() : Value(all);
}

void JEUAccount::willBeTold(JEUDecision decision) {
    if (saved(KnownToServices)[nameOf(decision)] == Value(false)) return;
    setKnownToService(decision, false);
    tellDelegate();
}

void JEUAccount::wasTold(JEUDecision decision, bool yes) {
    if (!isUntold(decision) || hasAgreedTo(decision) != yes) return;  // there is a later word
    setKnownToService(decision, yes ? Value(true) : Value());
    tellDelegate();
    NSNotificationCenter::defaultCenter().post(kJEUAccountDecisionsDidChange, strong(this));
}

void JEUAccount::wasDecidedElsewhere(JEUDecision decision, bool yes) {
    if (isUntold(decision) || hasAgreedTo(decision) == yes) return;
    setKnownToService(decision, yes ? Value(true) : Value());
    decide(decision, yes);
}

bool JEUAccount::isKnown(JEUDecision decision) const { return yesOf(identityUserID(), decision).isRead(); }

bool JEUAccount::areDecisionsKnown() const {
    return std::ranges::all_of(allDecisions, [&](JEUDecision decision) { return isKnown(decision); });
}

void JEUAccount::forgetDecisions() {
    for (const JEUDecision decision : allDecisions) yesOf(identityUserID(), decision).set({});
}

JEUAccount::Ref JEUAccount::withUntoldNosOnly() const {
    const auto rest = make<JEUAccount>(identityUserID());
    for (const JEUDecision decision : allDecisions)
        if (isKnown(decision) && isUntold(decision) && !hasAgreedTo(decision)) rest->setKnownToService(decision, false);
    if (rest->saved(KnownToServices).isNull()) return nullptr;
    rest->setRefused(isRefused());
    return rest;
}

bool JEUAccount::takeOverFormerDecisions() {
    const std::string userID = identityUserID();
    if (userID.empty()) return false;
    bool wereAny = false;
    for (const auto& [field, decision] :
         {std::pair(FormerlyOptedInToVey, JEUDecision::VeyCards), std::pair(FormerlyReportingLocation, JEUDecision::LocationReporting)}) {
        const Value former = saved(field);
        if (former.isNull()) continue;
        wereAny = true;
        write(saved_[field], Value());
        if (!former.boolean()) continue;
        yesOf(userID, decision).set(true);
        // Older versions took the yes on the assistant's card for one to reporting, and never told the service.
        setKnownToService(decision, decision != JEUDecision::LocationReporting);
    }
    return wereAny;
}

}  // namespace dulm
