#pragma once
#include "sign_in_approval/secure_message/keys.h"

namespace dulm {

/// One-time codes as in RFC 4226, of a counter or of any bytes. With "MD5" there is no code where it would lie beyond the digest's end.
/// May be read on any thread.
class VOBOTPGenerator {
public:
    using Code = std::optional<std::string>;
    static constexpr const char* defaultAlgorithm = "SHA1";
    static constexpr int64_t defaultDigits = 6;

    /// None unless the algorithm is "SHA1", "SHA256", "SHA512" or "MD5", and the digits are 6 to 8.
    static std::optional<VOBOTPGenerator> withSecret(const Data& secret, const std::string& algorithm, int64_t digits);
    const sm::ByteBuffer& secret() const { return secret_; }
    const std::string& algorithm() const { return algorithm_; }
    int64_t digits() const { return digits_; }

    static Data dataFromInt64(int64_t number);  // big-endian
    Code generateOTPForCounter(int64_t counter) const { return generateOTPForData(dataFromInt64(counter)); }
    Code generateOTPForData(const Data& data) const { return generateOTPForDataList({data}); }
    Code generateOTPForDataList(const std::vector<Data>& items) const;

private:
    VOBOTPGenerator(const Data& secret, std::string algorithm, int64_t digits)
        : secret_(secret.view()), algorithm_(std::move(algorithm)), digits_(digits) {}

    sm::ByteBuffer secret_;
    std::string algorithm_;
    int64_t digits_;
};

/// Codes of the time, a counter and a challenge together. The counter's last digits stand in front, so that the checker can catch up.
class VOBTHOTPGenerator : public VOBOTPGenerator {
public:
    static constexpr int64_t defaultCounterDigits = 2;

    /// None also for more than 8 counter digits. The period is in seconds.
    static std::optional<VOBTHOTPGenerator> withSecret(const Data& secret, const std::string& algorithm, int64_t digits,
                                                       int64_t counterDigits, int64_t counter, double period);
    int64_t counter() const { return counter_; }
    void incrementCounter() { counter_ = int64_t(uint64_t(counter_) + 1); }

    Code generateOTP() const { return generateOTPWithExtraChallenge({}); }
    Code generateOTPWithExtraChallenge(const Data& challenge) const { return generateOTPForDate(Date::now(), challenge); }
    Code generateOTPForDate(Date date, const Data& extraChallenge = {}) const;

private:
    VOBTHOTPGenerator(VOBOTPGenerator base, int64_t counterDigits, int64_t counter, double period)
        : VOBOTPGenerator(std::move(base)), counterDigits_(counterDigits), counter_(counter), period_(period) {}

    int64_t counterDigits_, counter_;
    double period_;
};

/// The code that an enrolled phone shows without a network: eight digits, good for a quarter of an hour.
struct VOBOfflineOTPCryptoOps {
    static std::optional<Data> calculateSecretFromKeyData(const Data& keyData);
    static VOBOTPGenerator::Code generatedOTPFromSecretKey(const SMSecretKey::Ref& masterKey, int64_t counter, Date date,
                                                           const Data& extraChallenge);
};

}  // namespace dulm
