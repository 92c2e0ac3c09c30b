#include "foundation/data/string_encoding.h"

#include <bit>
#include <numeric>

#include "platform/base/format.h"
#include "platform/base/text.h"

namespace dulm {

using Encoding = std::shared_ptr<BVKStringEncoding>;

static Encoding padded(std::string_view alphabet) {
    auto encoding = BVKStringEncoding::stringEncodingWithString(alphabet);
    encoding->setPaddingChar('=');
    encoding->setDoPad(true);
    return encoding;
}

static Encoding withSynonyms(std::string_view alphabet, std::string_view synonyms) {
    auto encoding = BVKStringEncoding::stringEncodingWithString(alphabet);
    encoding->addDecodeSynonyms(synonyms);
    return encoding;
}

Encoding BVKStringEncoding::binaryStringEncoding() { return stringEncodingWithString("01"); }
Encoding BVKStringEncoding::hexStringEncoding() { return withSynonyms("0123456789ABCDEF", "AaBbCcDdEeFf"); }
Encoding BVKStringEncoding::rfc4648Base32StringEncoding() { return padded("ABCDEFGHIJKLMNOPQRSTUVWXYZ234567"); }
Encoding BVKStringEncoding::rfc4648Base32HexStringEncoding() { return padded("0123456789ABCDEFGHIJKLMNOPQRSTUV"); }
Encoding BVKStringEncoding::crockfordBase32StringEncoding() {
    return withSynonyms("0123456789ABCDEFGHJKMNPQRSTVWXYZ", "0oO1iIlLAaBbCcDdEeFfGgHhJjKkMmNnPpQqRrSsTtVvWwXxYyZz");
}
Encoding BVKStringEncoding::rfc4648Base64StringEncoding() {
    return padded("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/");
}
Encoding BVKStringEncoding::rfc4648Base64WebsafeStringEncoding() {
    return padded("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_");
}

static bool isAscii(char character) { return uint8_t(character) < 128; }

Encoding BVKStringEncoding::stringEncodingWithString(std::string_view alphabet) {
    const std::set<char> different(alphabet.begin(), alphabet.end());
    if (alphabet.size() < 2 || alphabet.size() > 128 || !std::has_single_bit(alphabet.size()) || different.size() != alphabet.size() ||
        !std::all_of(alphabet.begin(), alphabet.end(), isAscii))
        return nullptr;
    return make<BVKStringEncoding>(alphabet);
}

BVKStringEncoding::BVKStringEncoding(std::string_view alphabet) : charMap_(alphabet), shift_(std::countr_zero(alphabet.size())) {
    reverseCharMap_.fill(Unknown);
    for (size_t value = 0; value < charMap_.size(); ++value) meaning(charMap_[value]) = int(value);
}

int& BVKStringEncoding::meaning(char character) {
    if (!isAscii(character)) fail("an encoding knows ASCII characters only");
    return reverseCharMap_[size_t(character)];
}

void BVKStringEncoding::setPaddingChar(char character) {
    paddingChar_ = character;
    meaning(character) = Padding;
}

void BVKStringEncoding::addDecodeSynonyms(std::string_view synonyms) {
    int value = Unknown;
    for (char character : synonyms) {
        int& known = meaning(character);
        if (known == Unknown)
            known = value;
        else
            value = known;
    }
}

void BVKStringEncoding::ignoreCharacters(std::string_view characters) {
    for (char character : characters) meaning(character) = Ignored;
}

std::string BVKStringEncoding::encodeString(std::string_view bytes) const {
    std::string text;
    text.reserve((bytes.size() * 8 + 7) / size_t(shift_) + 8);
    uint32_t buffer = 0;
    int bits = 0;
    const uint32_t mask = (1u << shift_) - 1;
    for (char byte : bytes) {
        buffer = buffer << 8 | uint8_t(byte);
        for (bits += 8; bits >= shift_; bits -= shift_) text += charMap_[buffer >> (bits - shift_) & mask];
    }
    if (bits > 0) text += charMap_[buffer << (shift_ - bits) & mask];
    if (doPad_) {
        const size_t block = size_t(std::lcm(8, shift_) / shift_);
        text.append((block - text.size() % block) % block, paddingChar_);
    }
    return text;
}

std::optional<Data> BVKStringEncoding::decode(std::string_view text) const {
    std::string bytes;
    bytes.reserve(text.size() * size_t(shift_) / 8);
    uint32_t buffer = 0;
    int bits = 0;
    bool padding = false;
    for (char character : text) {
        const int value = isAscii(character) ? reverseCharMap_[size_t(character)] : Unknown;
        if (value == Ignored) continue;
        if (value == Padding) {
            padding = true;
            continue;
        }
        if (value == Unknown || padding) return std::nullopt;
        buffer = buffer << shift_ | uint32_t(value);
        bits += shift_;
        if (bits >= 8) {
            bits -= 8;
            bytes += char(buffer >> bits);
        }
    }
    if (buffer & ((1u << bits) - 1)) return std::nullopt;
    return Data(std::move(bytes));
}

std::optional<std::string> BVKStringEncoding::stringByDecoding(std::string_view text) const {
    auto bytes = decode(text);
    return bytes ? textFromUtf8(bytes->view()) : std::nullopt;
}

std::string BVKStringEncoding::description() const { return format("<Base%d StringEncoder: %@>", charMap_.size(), charMap_); }

}  // namespace dulm
