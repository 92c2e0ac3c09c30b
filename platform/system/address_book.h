#pragma once
#include "platform/base/result.h"
#include "platform/system/permissions.h"

namespace dulm {

struct ABPerson {
    int32_t recordID = 0;  // stays as long as the card keeps its UID; cards with one UID are linked as one person
    std::string firstName, lastName;
    std::vector<std::string> phoneNumbers, emailAddresses;
    friend bool operator==(const ABPerson&, const ABPerson&) = default;
};

/// The people of a vCard file, in its order. What isn't understood is left out.
std::vector<ABPerson> peopleOfVCards(std::string_view text);

/// The phone's contacts: the files "*.vcf" in its folder. May be used on any thread.
class ABAddressBook : public NSObject {
public:
    static std::string folder();
    static Permissions::Status authorizationStatus() { return Permissions::current().status(Permissions::Contacts); }
    static void requestAccess(std::function<void(bool granted)> answered) {
        Permissions::current().request(Permissions::Contacts, answered);
    }

    /// Nobody without permission. A file that can't be read is an error, not fewer people.
    Result<std::vector<ABPerson>> allPeople() const;

    /// A user who changes contacts has to leave the application for it: `changed` is called on the main thread when they come back.
    void registerExternalChangeCallback(Job changed);
};

}  // namespace dulm
