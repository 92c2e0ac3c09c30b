#pragma once
#include <string>
#include <vector>

namespace dulm::services {

/// Somebody who has an account with the simulated services.
struct User {
    std::string id, email, givenName, familyName;
    std::string fullName() const { return givenName + " " + familyName; }
};

inline constexpr const char* everybodysPassword = "sesame";

const std::vector<User>& allUsers();
inline const User& sampleUser() { return allUsers()[0]; }  // whom the tour signs in
inline const User& secondUser() { return allUsers()[1]; }  // to switch to
const User* findUser(const std::string& idOrEmail);        // null for a stranger

}  // namespace dulm::services
