/*
 * Reads the whole address book away from the main thread, turns each usable person into a
 * serialized contact and hands the full set to mirrorItems, which also deletes those who are gone.
 * syncContactsIfNecessary starts this and signs up for changes; synchronise does one numbered
 * reading, and only the latest reading may send, fail or retry.
 */
#include "phone_sources/contacts_controller.h"

#include "foundation/logging/log.h"
#include "messages/contacts/contact2.proto.h"
#include "platform/base/text.h"
#include "platform/dispatch/with_answer.h"
#include "platform/storage/folder_watch.h"
#include "watch_link/bluetooth/pairing_manager.h"
#include "watch_link/data/mirrored_items.h"

namespace dulm {

using ContactRecords = std::map<std::string, Data>;

static std::optional<Data> recordOfPerson(const ABPerson& person) {
    // Empty names go before the join, so that a person with only a last name gets no leading
    // space.
    std::vector<std::string> names{person.firstName, person.lastName};
    std::erase(names, "");
    if (names.empty() || (person.phoneNumbers.empty() && person.emailAddresses.empty())) return std::nullopt;

    const auto contact = make<CONContact>();
    // Each detail is a row of its own: a person with two numbers and one address gets four rows,
    // the name's included. The shared source id ties them to the person.
    const auto addRow = [&](CONDataRow_Type type) {
        const auto row = make<CONDataRow>();
        row->setType(type);
        row->setSourceId(person.recordID);
        row->setSourceVersion(1);
        contact->dataRowsArray().add(row);
        return row;
    };
    addRow(CONDataRow_Type::Name)->name()->setDisplayName(join(names, " "));
    for (const std::string& number : person.phoneNumbers) addRow(CONDataRow_Type::Phone)->phone()->setNumber(number);
    for (const std::string& address : person.emailAddresses) addRow(CONDataRow_Type::Email)->email()->setAddress(address);
    return contact->data();
}

static Result<ContactRecords> recordsOfAddressBook(const ABAddressBook& book) {
    const auto people = book.allPeople();
    if (!people) return people.error();
    ContactRecords records;
    std::set<int32_t> met;
    for (const ABPerson& person : *people) {
        // A person may be listed twice; the first one counts.
        if (!met.insert(person.recordID).second) continue;
        if (const auto record = recordOfPerson(person)) records[std::to_string(person.recordID)] = *record;
    }
    return records;
}

void BXEContactsController::syncContactsIfNecessary() {
    if (!BXRPairingManager::isPairedToTessalineDevice()) return logInfo("Not syncing Apple contacts because wearable is disconnected.");
    // Signed up before the first reading, so that a change during it starts another, whose higher
    // number makes the older answer void.
    addressBook_->registerExternalChangeCallback(weakly(this, [this] { synchronise(); }));
    ABAddressBook::requestAccess(weakly(this, [this](bool) { synchronise(); }));  // without it the book is empty
}

void BXEContactsController::synchronise() {
    const auto send = weakly(this, [this, number = ++readings_](const Result<ContactRecords>& records) {
        if (number != readings_) return;
        if (!records) {
            logError("The watch keeps the contacts that it has: %@", records.error().localizedDescription());
            return retry_.later(mainQueue(), weakly(this, [this] { synchronise(); }));
        }
        retry_.stop();
        mirrorItems("/contacts2/contact/", *records);
    });
    // The closure holds the address book itself, so the reading doesn't depend on the controller
    // being alive.
    queueForUsersFiles()->async(withAnswer([book = addressBook_] { return recordsOfAddressBook(*book); }, send));
}

}  // namespace dulm
