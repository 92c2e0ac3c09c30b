#pragma once
#include <string>
#include <vector>

#include "platform/base/data.h"

namespace dulm {

using Scopes = std::vector<std::string>;

class SSOUtilities {
public:
    /// All that aren't empty, each once, in the order of their first appearance.
    static Scopes arrayWithScopes(const std::vector<Scopes>& lists);
    /// Whether both lead to one mailbox. At Quemba's own mail service dots before the "@" don't count, and the domain may be left out.
    static bool isEmail(const std::string& email, const std::string& equalToEmail);

    // Stand-ins for a user ID, the same in all of Quemba's applications. They protect nothing.
    static std::string hashedString(const std::string& text);  // 22 characters
    static Data hashedDataFromString(const std::string& text);
    static std::string encodedWebSafeBase64WithData(const Data& data);
};

}  // namespace dulm
