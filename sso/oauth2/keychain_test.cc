#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/storage/keychain.h"
#include "sso/oauth2/errors.h"
#include "sso/oauth2/keychain.h"

namespace dulm {
namespace {

TEST(OAuth2Keychain, KeepsTheCredentialsThatCanStillAuthorise) {
    SimulatedWorld world;
    const auto stored = [] { return authForQuembaFromKeychainForName("item", "id", "secret"); };
    const auto given = stored();
    EXPECT_FALSE(given->canAuthorize());
    for (const char* token : {"first", "second"}) {
        given->setKeysForResponseString(std::string("access_token=a&email=ada%40x.test&refresh_token=") + token);
        EXPECT_TRUE(saveParamsToKeychainForName("item", *given));
        EXPECT_EQ(stored()->refreshToken(), token);
    }
    EXPECT_EQ(stored()->accessToken(), "");
    EXPECT_EQ(stored()->userEmail(), "ada@x.test");

    given->reset();
    EXPECT_EQ(saveParamsToKeychainForName("item", *given).error().code(), BVKOAuth2ErrorTokenUnavailable);
    EXPECT_FALSE(stored()->canAuthorize());
    EXPECT_EQ(removeAuthFromKeychainForName("item").error().code(), errSecItemNotFound);
    EXPECT_EQ(removeAuthFromKeychainForName("").error().code(), BVKOAuthKeychainErrorBadArguments);
}

}  // namespace
}  // namespace dulm
