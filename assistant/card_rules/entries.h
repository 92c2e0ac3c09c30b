#pragma once
#include "messages/assistant/entry.proto.h"
#include "messages/assistant/location.proto.h"

namespace dulm {

// What kind of card an entry is, when two are the same card, and what can be done with one. A message that isn't there is null.

/// What a push of the assistant says has changed.
struct JEUVeyPushNotification {
    static std::optional<JEUVeyPushNotification> fromPayload(const Dictionary& payload);  // none for anybody else's push
    std::string cardID;
    HXBEntryType type = HXBEntryType::Unknown;
};

std::shared_ptr<HXBEntry> genericCardEntryWithTitle(const std::string& title, const std::string& text);
bool isRestaurantEntry(const HXBEntry& entry);
bool isHotelEntry(const HXBEntry& entry);
bool isEventEntry(const HXBEntry& entry);
std::shared_ptr<HXBLocation> jeu_frequentPlaceLocation(const HXBEntry& entry);

std::optional<std::string> jeu_pushNotificationIdentifier(const HXBEntry& entry);
/// A card without an identifier matches every push of its type.
bool matchesPushNotification(const HXBEntry& entry, const std::optional<JEUVeyPushNotification>& notification);
bool buzzesOnPushNotification(const HXBEntry& entry);
bool matchesReminderId(const HXBEntry& entry, const std::string& taskId);
bool matchesEntry(const HXBEntry& entry, const HXBEntry& other);  // not the same the other way round
size_t hash(const HXBEntry& entry);                               // of equal messages alike; the message's own knows only its class

std::shared_ptr<HXBAction> actionWithType(const HXBEntry& entry, HXBAction_Type type);    // one without a type counts as Invalid
std::shared_ptr<HXBAction> jeu_actionOfType(const HXBEntry& entry, HXBAction_Type type);  // here it doesn't
HXBAction_Type jeu_supportedDeleteAction(const HXBEntry& entry);                          // Invalid when it has none
std::optional<std::string> jeu_dismissUndoMessage(const HXBEntry& entry);
std::shared_ptr<HXBQuestion> jeu_reminderDeleteSubscriptionQuestion(const HXBEntry& entry);
std::shared_ptr<HXBAction> jeu_reminderDeleteSubscriptionAction(const HXBEntry& entry);
std::vector<std::shared_ptr<HXBQuestion>> jeu_trainingQuestionsWithParameters(const HXBEntry& entry);

// The trees of an answer

Date maximumCacheExpirationDate();
Date cacheExpirationDate(const HXBEntryResponse& response);  // trees that have expired already don't count
/// Moves the user's own birthday out of a group of cards, into a node of its own just before.
void fixupBirthdayEntries(HXBEntryResponse& response);
std::shared_ptr<HXBEntryTree> entryTreeWithSingleEntry(const std::shared_ptr<HXBEntry>& entry, bool inChildNode);

}  // namespace dulm
