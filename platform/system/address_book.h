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

    /// Nobody without permission. What can't be read at the moment is an error, not fewer people.
    Result<std::vector<ABPerson>> allPeople() const;

    /// On the main thread, once somebody has read: when files have changed, and when the user comes back and reading would give others than
    /// the last time.
    void registerExternalChangeCallback(const Job& changed);

private:
    mutable std::atomic<size_t> stateWhenRead_ = 0;
};

}  // namespace dulm
