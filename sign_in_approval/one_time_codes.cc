/*
 * Computes one-time codes by an HMAC over bytes, cut down to a few decimal digits. The withSecret
 * factories check the parameters, so the generating methods can rely on them. Time-based codes
 * feed the time step, the counter and a challenge into the same routine and put the counter's last
 * digits in front. Offline codes first derive their own secret from the master key and then use
 * fixed parameters. Nothing here advances the counter; that is left to the caller.
 */
#include "sign_in_approval/one_time_codes.h"

#include <openssl/hmac.h>

#include "messages/sign_in_approval/constants.h"
#include "platform/system/security.h"

namespace dulm {

constexpr int64_t fewestCodeDigits = 6, mostCodeDigits = 8;
constexpr int64_t offlineDigits = 6, offlineCounterDigits = 2;
constexpr double offlinePeriodSeconds = 900;

// Names must match exactly, case included. Null marks an unknown one, and withSecret refuses it,
// so HMAC below is always given a digest.
static const EVP_MD* digestNamed(const std::string& algorithm) {
    if (algorithm == "SHA1") return EVP_sha1();
    if (algorithm == "SHA256") return EVP_sha256();
    if (algorithm == "SHA512") return EVP_sha512();
    return algorithm == "MD5" ? EVP_md5() : nullptr;
}

// Works from the right and keeps leading zeros: 42 with a count of 6 gives "000042". A count of
// zero gives an empty text.
static std::string lastDigitsOf(uint64_t number, int64_t count) {
    std::string digits;
    for (; count > 0; --count, number /= 10) digits.insert(digits.begin(), char('0' + number % 10));
    return digits;
}

std::optional<VOBOTPGenerator> VOBOTPGenerator::withSecret(const Data& secret, const std::string& algorithm, int64_t digits) {
    if (secret.empty() || !digestNamed(algorithm) || digits < fewestCodeDigits || digits > mostCodeDigits) return std::nullopt;
    return VOBOTPGenerator(secret, algorithm, digits);
}

Data VOBOTPGenerator::dataFromInt64(int64_t number) {
    std::string bytes;
    // The shift is done unsigned, so negative numbers keep their bit pattern. 1 becomes seven zero
    // bytes and a 1.
    for (int shift = 56; shift >= 0; shift -= 8) bytes += char(uint64_t(number) >> shift);
    return Data(std::move(bytes));
}

VOBOTPGenerator::Code VOBOTPGenerator::generateOTPForDataList(const std::vector<Data>& items) const {
    std::vector<unsigned char> message;
    // The items are joined without lengths, so "ab", "c" and "a", "bc" give the same code. Only
    // the last item should vary in length, as in generateOTPForDate.
    for (const Data& item : items) message.insert(message.end(), item.begin(), item.end());
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    if (!HMAC(digestNamed(algorithm_), secret_.data(), int(secret_.size()), message.data(), message.size(), digest, &size)) return {};

    const unsigned offset = digest[size - 1] & 0x0f;
    // The offset is at most 15, so four bytes always fit in a digest of 20 or more. MD5 has 16,
    // and offsets 13 to 15 would read past them.
    if (offset + 4 > size) return {};
    uint32_t value = 0;
    for (unsigned at = offset; at < offset + 4; ++at) value = value << 8 | digest[at];
    // The top bit is cleared to leave 31 bits: 0x80000001 becomes 1, and with six digits "000001".
    return lastDigitsOf(value & 0x7fff'ffff, digits_);
}

std::optional<VOBTHOTPGenerator> VOBTHOTPGenerator::withSecret(const Data& secret, const std::string& algorithm, int64_t digits,
                                                               int64_t counterDigits, int64_t counter, double period) {
    auto base = VOBOTPGenerator::withSecret(secret, algorithm, digits);
    if (!base || counterDigits > mostCodeDigits) return std::nullopt;
    return VOBTHOTPGenerator(std::move(*base), counterDigits, counter, period);
}

VOBOTPGenerator::Code VOBTHOTPGenerator::generateOTPForDate(Date date, const Data& extraChallenge) const {
    // With a period of 900, 1800 seconds after 1970 is step 2.
    const int64_t step = Number(date.since1970() / period_).int64();
    const Code code = generateOTPForDataList({dataFromInt64(step), dataFromInt64(counter_), extraChallenge});
    // The whole counter goes into the HMAC, but only its end is shown: 1234 with two counter
    // digits puts "34" in front.
    return code ? Code(lastDigitsOf(uint64_t(counter_), counterDigits_) + *code) : std::nullopt;
}

std::optional<Data> VOBOfflineOTPCryptoOps::calculateSecretFromKeyData(const Data& keyData) {
    // The salt is the hash of a constant label, so the same key data always yields the same
    // secret.
    const Data salt(sha256(secure_constants::offlineCodeSaltLabel));
    return SMCryptoOps::hkdfFromSecret(keyData, salt, Data(std::string(secure_constants::offlineCodeInfo)));
}

VOBOTPGenerator::Code VOBOfflineOTPCryptoOps::generatedOTPFromSecretKey(const SMSecretKey::Ref& masterKey, int64_t counter, Date date,
                                                                        const Data& extraChallenge) {
    const auto secret = masterKey ? calculateSecretFromKeyData(masterKey->keyData()) : std::nullopt;
    if (!secret) return std::nullopt;
    const auto generator =
        VOBTHOTPGenerator::withSecret(*secret, "SHA256", offlineDigits, offlineCounterDigits, counter, offlinePeriodSeconds);
    // The fixed parameters lie within withSecret's limits, so the generator exists as long as the
    // secret isn't empty.
    return generator->generateOTPForDate(date, extraChallenge);
}

}  // namespace dulm
