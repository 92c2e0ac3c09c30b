/*
 * Turns bytes into base16 and base64 text and back. Bad input is reported in two ways: base16
 * decoding raises an exception, while base64 decoding answers an empty optional, so callers of the
 * two need different handling.
 */
#include "tag_manager/base/encodings.h"

#include "platform/base/encoding.h"
#include "platform/base/result.h"

namespace dulm {

std::string TAGBase16::encode(const Data& data) { return uppercaseHex(data.view()); }

Data TAGBase16::decode(std::string_view text) {
    // An odd length, as in "ABC", leaves half a byte over and is refused here so that it gets a
    // message of its own.
    if (text.size() % 2) throw NSException(TAGIllegalArgumentException, "Purported base16 string has odd number of characters");
    auto bytes = bytesFromHex(text);
    if (!bytes) throw NSException(TAGIllegalArgumentException, "Purported base16 string has illegal char");
    return Data(std::move(*bytes));
}

std::string TAGBase64Encoder::encode(const Data& data, bool noPadding) {
    return base64FromBytes(data.view(), Base64::standard, noPadding ? Padding::without : Padding::with);
}

std::string TAGBase64Encoder::encodeWebSafe(const Data& data, bool noPadding) {
    return base64FromBytes(data.view(), Base64::webSafe, noPadding ? Padding::without : Padding::with);
}

std::optional<Data> TAGBase64Encoder::decode(std::string_view text) {
    return TAGBVKStringEncoding::rfc4648Base64StringEncoding()->decode(text);
}

std::optional<Data> TAGBase64Encoder::decodeWebSafe(std::string_view text) {
    return TAGBVKStringEncoding::rfc4648Base64WebsafeStringEncoding()->decode(text);
}

}  // namespace dulm
