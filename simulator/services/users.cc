/*
 * Keeps the fixed list of accounts and finds one by its exact id, or by its email in any ASCII
 * case; the pointers handed out lead into that one static list.
 */
#include "simulator/services/users.h"

#include "foundation/config/hosts.h"
#include "platform/base/text.h"

namespace dulm::services {

const std::vector<User>& allUsers() {
    static const std::vector<User> users{
        {"104729003571200416001", std::string("ada.sample@") + hosts::consumerMailDomains[0], "Ada", "Sample"},
        {"117650928840315772002", "ben@example.test", "Ben", "Second"},
    };
    return users;
}

const User* findUser(const std::string& idOrEmail) {
    for (const User& user : allUsers())
        if (user.id == idOrEmail || equalIgnoringAsciiCase(user.email, idOrEmail)) return &user;
    return nullptr;
}

}  // namespace dulm::services
