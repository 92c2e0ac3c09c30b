/*
 * Classifies the assistant's cards, decides which of them a push or another entry means, picks
 * actions and questions out of them, and prepares the trees of an answer. Matching rests on
 * jeu_pushNotificationIdentifier, which draws a text from a field that depends on the entry's
 * type; pushes and entries are then compared by the beginning of that text. The tree functions
 * work out how long an answer may be cached and regroup its cards. fixupBirthdayEntries changes
 * the response it is given, while the lookups leave their entry alone.
 */
#include "assistant/card_rules/entries.h"

#include "assistant/card_rules/support.h"
#include "foundation/categories/collections.h"
#include "messages/assistant/flight_status_entry.proto.h"
#include "messages/assistant/place_entries.proto.h"
#include "messages/assistant/reminder_entry.proto.h"

namespace dulm {

constexpr double longestCacheLifeInSeconds = 1800;

std::optional<JEUVeyPushNotification> JEUVeyPushNotification::fromPayload(const Dictionary& payload) {
    const Value fields = payload;
    // Only the type is required; a payload without a card_id still makes a notification.
    if (fields["card_type"].isNull()) return std::nullopt;
    return JEUVeyPushNotification{fields["card_id"].string(), HXBEntryType(fields["card_type"].int64())};
}

// Kinds

std::shared_ptr<HXBEntry> genericCardEntryWithTitle(const std::string& title, const std::string& text) {
    const auto entry = make<HXBEntry>();
    entry->setType(HXBEntryType::GenericCard);
    entry->genericCardEntry()->setTitle(title);
    entry->genericCardEntry()->setText(text);
    return entry;
}

static std::shared_ptr<HXBFrequentPlace> placeOfEntry(const HXBEntry& entry) { return entry.frequentPlaceEntry()->frequentPlace(); }

bool isRestaurantEntry(const HXBEntry& entry) {
    return entry.frequentPlaceEntry()->eventType() == HXBFrequentPlaceEntry_EventType::RestaurantReservation;
}

bool isHotelEntry(const HXBEntry& entry) {
    return placeOfEntry(entry)->sourceType() == HXBFrequentPlace_SourceType::HotelReservationFromZirpo;
}

bool isEventEntry(const HXBEntry& entry) { return placeOfEntry(entry)->sourceType() == HXBFrequentPlace_SourceType::EventFromZirpo; }

std::shared_ptr<HXBLocation> jeu_frequentPlaceLocation(const HXBEntry& entry) {
    return placeOfEntry(entry)->hasLocation() ? placeOfEntry(entry)->location() : nullptr;
}

// Identity

std::optional<std::string> jeu_pushNotificationIdentifier(const HXBEntry& entry) {
    // No identifier and an empty one are different results: a type that isn't listed gives none,
    // while a calendar entry whose hash is empty gives the empty text. matchesPushNotification
    // treats the two in opposite ways. Of several mails or flights the first one counts, so
    // airline "UA" with number "90" gives "UA90".
    switch (entry.type()) {
        case HXBEntryType::FrequentPlace: {
            const auto mails = placeOfEntry(entry)->zirpoReferenceArray();
            return mails.empty() ? std::nullopt : std::optional(mails[0]->emailIdentifier());
        }
        case HXBEntryType::FlightStatus: {
            const auto flights = entry.flightStatusEntry()->flightArray();
            return flights.empty() ? std::nullopt : std::optional(flights[0]->airlineCode() + flights[0]->flightNumber());
        }
        case HXBEntryType::Calendar:
            return entry.calendarEntry()->hash_p();
        case HXBEntryType::MovieTicket:
            return entry.movieTicketEntry()->confirmationNumber();
        case HXBEntryType::Reminder:
            return entry.reminderEntry()->taskId();
        case HXBEntryType::GenericTicket:
            return entry.genericTicketCardEntry()->confirmationNumber();
        case HXBEntryType::CarRental:
            return entry.carRentalEntry()->confirmationNumber();
        default:
            return std::nullopt;
    }
}

bool matchesPushNotification(const HXBEntry& entry, const std::optional<JEUVeyPushNotification>& notification) {
    if (!notification || entry.type() != notification->type) return false;
    // A push may name just the beginning: "UA" fits a card "UA90", but "UA901" doesn't.
    const auto identifier = jeu_pushNotificationIdentifier(entry);
    // The empty text is the beginning of nothing.
    return !identifier || (!notification->cardID.empty() && identifier->starts_with(notification->cardID));
}

bool buzzesOnPushNotification(const HXBEntry& entry) {
    using enum HXBEntryType;
    return entry.type() == FrequentPlace || entry.type() == PublicAlert || entry.type() == Reminder || entry.type() == ReminderList;
}

bool matchesReminderId(const HXBEntry& entry, const std::string& taskId) {
    return entry.type() == HXBEntryType::Reminder && entry.reminderEntry()->taskId() == taskId;
}

// Asks whether other names the card that entry is. The roles differ, so swapping the arguments can
// change the answer.
static bool namesTheSameCard(const HXBEntry& entry, const HXBEntry& other) {
    const bool isReminder = entry.type() == HXBEntryType::Reminder;
    // A reminder has its task in its own entry, another card in the reminder data attached to it.
    const std::string task = isReminder ? entry.reminderEntry()->taskId() : entry.reminderData()->taskId();
    // A calendar entry with reminder data for "t1" is the same card as the reminder "t1". The
    // other way round, the calendar entry has no reminder entry to read a task from, so the answer
    // is no.
    if (!task.empty() && (isReminder || other.type() == HXBEntryType::Reminder)) return task == other.reminderEntry()->taskId();
    const std::string identifier = jeu_pushNotificationIdentifier(entry).value_or("");
    const std::string beginning = jeu_pushNotificationIdentifier(other).value_or("");
    // "UA90" matches an other of "UA9", but "UA9" doesn't match "UA90". An empty beginning would
    // fit every text, so it is refused, and matchesEntry is left with comparing the whole
    // messages.
    return entry.type() == other.type() && !beginning.empty() && identifier.starts_with(beginning);
}

bool matchesEntry(const HXBEntry& entry, const HXBEntry& other) { return namesTheSameCard(entry, other) || entry.isEqual(other); }

// Goes with isEqual, not with matchesEntry: two entries can match by task or identifier and still
// have different actions, and so different hashes.
size_t hash(const HXBEntry& entry) { return 31 * size_t(entry.type()) + entry.entryActionArray().array()->hash(); }

// Actions and questions

static std::shared_ptr<HXBAction> actionAmong(const PBArrayOf<std::shared_ptr<HXBAction>>& actions, HXBAction_Type type) {
    return firstMessageWhere(actions, [&](auto& action) { return action.type() == type; });
}

std::shared_ptr<HXBAction> actionWithType(const HXBEntry& entry, HXBAction_Type type) {
    return actionAmong(entry.entryActionArray(), type);
}

std::shared_ptr<HXBAction> jeu_actionOfType(const HXBEntry& entry, HXBAction_Type type) {
    return firstMessageWhere(entry.entryActionArray(), [&](auto& action) { return action.hasType() && action.type() == type; });
}

HXBAction_Type jeu_supportedDeleteAction(const HXBEntry& entry) {
    // The order in the entry decides, not a preference for one of the two types.
    for (auto&& action : entry.entryActionArray())
        if (action->type() == HXBAction_Type::ReminderDeleteSubscription || action->type() == HXBAction_Type::Delete) return action->type();
    return HXBAction_Type::Invalid;
}

std::optional<std::string> jeu_dismissUndoMessage(const HXBEntry& entry) {
    const auto dismiss = jeu_actionOfType(entry, HXBAction_Type::Dismiss);
    // Only the first dismiss action is asked. If it has no message, a later one that has isn't
    // looked for.
    if (!dismiss || !dismiss->hasActionTakenMessage()) return std::nullopt;
    return dismiss->actionTakenMessage();
}

std::shared_ptr<HXBQuestion> jeu_reminderDeleteSubscriptionQuestion(const HXBEntry& entry) {
    // Searches the actions of the training questions, not the entry's own; the first question that
    // offers the action wins.
    for (auto&& node : entry.trainingQuestionNodeArray())
        if (actionAmong(node->question()->actionArray(), HXBAction_Type::ReminderDeleteSubscription)) return node->question();
    return nullptr;
}

std::shared_ptr<HXBAction> jeu_reminderDeleteSubscriptionAction(const HXBEntry& entry) {
    const auto question = jeu_reminderDeleteSubscriptionQuestion(entry);
    return question ? actionAmong(question->actionArray(), HXBAction_Type::ReminderDeleteSubscription) : nullptr;
}

std::vector<std::shared_ptr<HXBQuestion>> jeu_trainingQuestionsWithParameters(const HXBEntry& entry) {
    std::vector<std::shared_ptr<HXBQuestion>> questions;
    for (auto&& node : entry.trainingQuestionNodeArray())
        if (!node->question()->parameterArray().empty()) questions.push_back(node->question());
    return questions;
}

// Trees

Date maximumCacheExpirationDate() { return Date::now() + longestCacheLifeInSeconds; }

Date cacheExpirationDate(const HXBEntryResponse& response) {
    // Starts from the longest life allowed, so an answer with no living trees gets the full 1800
    // seconds, and a tree that lives for 5000 can't extend it.
    Date earliest = maximumCacheExpirationDate();
    for (auto&& tree : response.entryTreeArray()) {
        const Date expiration = dateOfSeconds(tree->expirationTimestampSeconds());
        // Without this check a single expired tree would make the whole answer stale at once. With
        // trees ending 10 seconds ago and in 60 and 90 seconds, the result is 60 seconds from now.
        if (expiration > Date::now()) earliest = std::min(earliest, expiration);
    }
    return earliest;
}

static bool isOwnBirthday(const HXBEntry& entry) {
    return entry.type() == HXBEntryType::BirthdayCard && entry.birthdayCardEntry()->ownBirthday();
}

static void giveOwnBirthdayANode(HXBEntryTreeNode& root) {
    // A copy of the list, so the new node only gets into the tree through setChildArray below.
    auto children = root.childArray().vector();
    for (auto child = children.begin(); child != children.end(); ++child) {
        const auto entries = (*child)->entryArray();
        // A birthday that is alone in its node already has what it needs and is passed over.
        const auto birthday = entries.size() == 1 ? nullptr : firstMessageWhere(entries, isOwnBirthday);
        if (!birthday) continue;
        (*child)->setEntryArray(arrayByRemovingObject(entries.vector(), birthday));
        // Copied after the birthday has been taken out, so the new node keeps the group's other
        // fields; its entries are replaced on the next line.
        const auto node = deepCopyOf(**child);
        node->setEntryArray({birthday});
        children.insert(child, node);
        // The insertion invalidates the iterator, so the loop has to end here. At most one group
        // per tree is split, and later ones keep their birthday.
        return root.setChildArray(children);
    }
}

void fixupBirthdayEntries(HXBEntryResponse& response) {
    for (auto&& tree : response.entryTreeArray()) giveOwnBirthdayANode(*tree->root());
}

std::shared_ptr<HXBEntryTree> entryTreeWithSingleEntry(const std::shared_ptr<HXBEntry>& entry, bool inChildNode) {
    const auto tree = make<HXBEntryTree>();
    // Without a child node the root itself holds the entry.
    const auto node = inChildNode ? make<HXBEntryTreeNode>() : tree->root();
    node->entryArray().add(entry);
    if (inChildNode) tree->root()->childArray().add(node);
    return tree;
}

}  // namespace dulm
