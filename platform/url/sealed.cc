#include "platform/url/sealed.h"

#include "platform/storage/keychain.h"
#include "platform/system/security.h"

namespace dulm {

/// Made on first use, and kept where secrets are kept.
static std::optional<std::string> key() {
    const Dictionary item{{kSecClass, kSecClassGenericPassword}, {kSecAttrService, "com.quemba.url-loading"}, {kSecAttrAccount, "seal"}};
    for (int tries = 0; tries < 2; ++tries) {  // somebody else may have made it in between
        Dictionary query = item;
        query[kSecReturnData] = true;
        Value found;
        if (SecItemCopyMatching(query, &found) == errSecSuccess)
            if (auto* data = found.getIf<Data>()) return data->string();
        Dictionary made = item;
        made[kSecValueData] = Data(randomBytes(32));
        SecItemAdd(made);
    }
    return {};
}

std::optional<Data> sealedForThisPhone(const Data& bytes) {
    const auto secret = key();
    return secret ? std::optional(Data(seal(*secret, bytes.view()))) : std::nullopt;
}

std::optional<Data> unsealedForThisPhone(const Data& sealed) {
    const auto secret = key();
    auto bytes = secret ? unseal(*secret, sealed.view()) : std::nullopt;
    return bytes ? std::optional(Data(std::move(*bytes))) : std::nullopt;
}

}  // namespace dulm
