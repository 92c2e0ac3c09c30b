/*
 * Checks the generators against published codes for three digests, then checks which parameters
 * are refused and how often MD5 yields no code. The secrets are repeated digits, cut to the length
 * each case needs.
 */
#include "sign_in_approval/one_time_codes.h"

#include <gtest/gtest.h>

using namespace dulm;

namespace {

Data digitsAsSecret(size_t count) {
    std::string digits;
    while (digits.size() < count) digits += "1234567890";
    return Data(digits.substr(0, count));
}

TEST(OneTimeCodes, AreThoseOfRfc4226And6238) {
    int counter = 0;
    // The codes stand in counter order, starting at 0.
    for (const char* code : {"755224", "287082", "359152", "969429", "338314", "254676", "287922", "162583", "399871", "520489"})
        EXPECT_EQ(VOBOTPGenerator::withSecret(digitsAsSecret(20), "SHA1", 6)->generateOTPForCounter(counter++), code);
    // The counter is the time in whole 30-second steps: 1111111109 gives 37037036, and 59 gives 1.
    EXPECT_EQ(VOBOTPGenerator::withSecret(digitsAsSecret(20), "SHA1", 8)->generateOTPForCounter(1111111109 / 30), "07081804");
    EXPECT_EQ(VOBOTPGenerator::withSecret(digitsAsSecret(32), "SHA256", 8)->generateOTPForCounter(59 / 30), "46119246");
    EXPECT_EQ(VOBOTPGenerator::withSecret(digitsAsSecret(64), "SHA512", 8)->generateOTPForCounter(59 / 30), "90693936");
}

TEST(OneTimeCodes, NoneComesOfBadParametersOrFromBeyondAShortDigest) {
    const Data secret = digitsAsSecret(20);
    // Algorithm names are case-sensitive.
    EXPECT_FALSE(VOBOTPGenerator::withSecret(secret, "sha1", 6));
    EXPECT_FALSE(VOBOTPGenerator::withSecret(secret, "SHA1", 5));
    EXPECT_FALSE(VOBOTPGenerator::withSecret(secret, "SHA1", 9));
    EXPECT_FALSE(VOBTHOTPGenerator::withSecret(secret, "SHA1", 6, 9, 0, 30));
    int missing = 0;
    for (int counter = 0; counter < 160; ++counter)
        missing += !VOBOTPGenerator::withSecret(secret, "MD5", 6)->generateOTPForCounter(counter);
    // 160 times 3/16 is 30; the margin is wide because the offsets only look random.
    EXPECT_NEAR(missing, 30, 15);  // three offsets in sixteen
}

}  // namespace
