#pragma once
#include <array>
#include <optional>

#include "platform/base/data.h"
#include "platform/base/object.h"

namespace dulm {

/// Bytes as text of a small alphabet: `BVKStringEncoding::rfc4648Base64StringEncoding()->encode(data)`. Each call makes an
/// encoder of its own; once set up, any thread may use it.
class BVKStringEncoding : public NSObject {
public:
    static std::shared_ptr<BVKStringEncoding> binaryStringEncoding();
    static std::shared_ptr<BVKStringEncoding> hexStringEncoding();  // writes capitals, reads both
    static std::shared_ptr<BVKStringEncoding> rfc4648Base32StringEncoding();
    static std::shared_ptr<BVKStringEncoding> rfc4648Base32HexStringEncoding();
    static std::shared_ptr<BVKStringEncoding> crockfordBase32StringEncoding();
    static std::shared_ptr<BVKStringEncoding> rfc4648Base64StringEncoding();
    static std::shared_ptr<BVKStringEncoding> rfc4648Base64WebsafeStringEncoding();

    /// For an alphabet of 2, 4, 8 … 128 different ASCII characters; null for any other.
    static std::shared_ptr<BVKStringEncoding> stringEncodingWithString(std::string_view alphabet);

    std::string encode(const Data& data) const { return encodeString(data.view()); }
    std::string encodeString(std::string_view bytes) const;
    /// None when the text holds a character that nobody mentioned, or anything but padding after padding, or when bits are
    /// left over that aren't zero. Padding may be missing.
    std::optional<Data> decode(std::string_view text) const;
    std::optional<std::string> stringByDecoding(std::string_view text) const;  // none when the bytes aren't UTF-8

    /// Whether encoded text is filled up to whole blocks, with "=" unless another character is set. Off for a new alphabet.
    bool doPad() const { return doPad_; }
    void setDoPad(bool doPad) { doPad_ = doPad; }
    void setPaddingChar(char character);
    /// "0oO1iIl": a character that means something already, then others that are read as the same from now on.
    void addDecodeSynonyms(std::string_view synonyms);
    void ignoreCharacters(std::string_view characters);  // decoding skips them
    std::string description() const override;

private:
    enum Meaning : int { Unknown = -1, Padding = -2, Ignored = -3 };
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit BVKStringEncoding(std::string_view alphabet);
    int& meaning(char character);

    const std::string charMap_;
    std::array<int, 128> reverseCharMap_;  // a value, or a Meaning
    const int shift_;                      // bits that a character holds
    bool doPad_ = false;
    char paddingChar_ = '=';
};

}  // namespace dulm
