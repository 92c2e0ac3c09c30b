/*
 * Archives prompts and their banners, compares them, and tells whether and when a prompt can be
 * shown. Each decoding constructor reads the keys that its encodeWithCoder writes, so the two must
 * change together. Equality rests on one identifying field, the same that hash() uses, and the
 * other fields may differ.
 */
#include "sign_in_approval/prompts/prompt.h"

#include <algorithm>

#include "platform/base/encoding.h"
#include "platform/base/format.h"

namespace dulm {

VOBLocalNotification::VOBLocalNotification() : identifier(makeUUID()) {}

VOBLocalNotification::VOBLocalNotification(NSKeyedUnarchiver& coder)
    : identifier(coder.decodeObject("identifier").string()),
      alertTitle(coder.decodeObject("alertTitle").string()),
      playsDefaultSound(coder.decodeObject("playsDefaultSound").boolean()) {
    // alertBody belongs to the base class, so it can't stand in the initializer list.
    alertBody = coder.decodeObject("alertBody").string();
}

void VOBLocalNotification::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(identifier, "identifier");
    coder.encodeObject(alertTitle, "alertTitle");
    coder.encodeObject(playsDefaultSound, "playsDefaultSound");
    coder.encodeObject(alertBody, "alertBody");
}

bool VOBLocalNotification::isEqual(const NSObject& other) const {
    // The class is compared first; the cast is valid only after that.
    return other.isa() == isa() && static_cast<const VOBLocalNotification&>(other).identifier == identifier;
}

static Date archivedPromptDate(NSKeyedUnarchiver& coder, const char* key) {
    const Value value = coder.decodeObject(key);
    // A missing date, or a value of another type, becomes one in the distant past, so a damaged
    // archive can't make a prompt look recent.
    return value.getIf<Date>() ? *value.getIf<Date>() : Date::distantPast();
}

VOBPrompt::VOBPrompt(NSKeyedUnarchiver& coder)
    : transactionRequest(coder.decodeObject<VOBTxRequest>("txRequest")),
      userID(coder.decodeObject("userID").string()),
      expiryDate(archivedPromptDate(coder, "expiryDate")),
      receivedDate(archivedPromptDate(coder, "receivedDate")),
      notification(coder.decodeObject<VOBLocalNotification>("notification")) {}

void VOBPrompt::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(transactionRequest, "txRequest");
    coder.encodeObject(userID, "userID");
    coder.encodeObject(expiryDate, "expiryDate");
    coder.encodeObject(receivedDate, "receivedDate");
    coder.encodeObject(notification, "notification");
}

bool VOBPrompt::isEqual(const NSObject& other) const {
    // Prompts without a request have the empty id of an empty request, and so equal each other.
    return other.isa() == isa() && static_cast<const VOBPrompt&>(other).txId() == txId();
}

std::string VOBPrompt::description() const { return format("<%@: %@ %@ %@ %@>", isa(), txId(), userID, expiryDate, receivedDate); }

bool VOBPrompt::isSupported() const {
    if (!transactionRequest || transactionRequest->minRequiredVersion() > int32_t(VOBKibronaVersion::CurrentVersion)) return false;
    // A ping is accepted before the choices are looked at, so it needs none.
    if (isPing()) return true;
    if (transactionRequest->txParams()->type() != VOBPromptType::GenericApproval) return false;
    const auto choices = transactionRequest->prompt()->selectorsArray();
    // An approval needs exactly two choices, each with a text.
    return choices.size() == 2 && !choices[0]->text().empty() && !choices[1]->text().empty();
}

bool VOBPrompt::isTriggerType(VOBTriggerType trigger) const {
    if (!transactionRequest) return false;
    const auto triggers = transactionRequest->txParams()->triggersArray().vector();
    // A request that lists no triggers counts as immediate: isDisplayedImmediately is then true
    // and isDisplayedOnAuthIntent false. Once any are listed, only those count.
    return triggers.empty() ? trigger == VOBTriggerType::ImmediateTrigger : std::count(triggers.begin(), triggers.end(), trigger) > 0;
}

}  // namespace dulm
