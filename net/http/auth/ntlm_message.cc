/*
 * Builds and reads the binary messages of NTLM. GetNextNtlmToken is the way in: without a server
 * message it returns the greeting, otherwise it checks the challenge, encodes the names as the
 * server's flags ask and computes the responses. AnswerNtlmChallenge derives these from the
 * password's MD4 digest, by way of NtlmChallengeResponse and ExpandDesKey. MakeAuthenticateMessage
 * lays out header, names and responses. Nothing is kept between calls.
 */
#include "net/http/auth/ntlm_message.h"

#include <algorithm>
#include <bit>

#include "net/base/net_errors.h"
#include "net/runtime/strings.h"
#include "platform/base/text.h"
#include "platform/system/security.h"

namespace net {

// The length is given because the signature ends in a zero, which would otherwise be left out.
static constexpr std::string_view kNtlmSignature("NTLMSSP\0", 8);
enum NtlmMessageType : uint32_t { kNtlmNegotiate = 1, kNtlmChallenge = 2, kNtlmAuthenticate = 3 };

// The greeting offers kNtlmFlagsWeKnow, and the answer repeats those of them that the server set.
enum NtlmFlags : uint32_t {
    kNtlmUnicode = 0x00000001,
    kNtlmSessionResponse = 0x00080000,  // the client's nonce goes into the answer, so that nobody can prepare for it
    kNtlmFlagsWeKnow = 0x00088207,      // and those for other texts, the target's name, NTLM itself and signing
};

// Where a challenge has what we need of it.
static constexpr size_t kTypeOffset = 8, kFlagsOffset = 20, kServerNonceOffset = 24, kSmallestChallenge = 32;

// The 64 bytes are the signature (8), the type (4), six pointers of 8 and the flags (4). Each
// length has two bytes, hence the longest text.
static constexpr size_t kAuthenticateHeaderSize = 64, kLongestNtlmText = 0xffff;

// Lowest byte first: 0x0102 in two bytes is 02 01. Whatever does not fit into count bytes is
// dropped, so callers check the size before.
static void AppendLittleEndian(std::string& bytes, uint32_t value, int count) {
    for (int i = 0; i < count; i++) bytes += char(value >> (8 * i));
}

// The caller makes sure that four bytes are there. The cast to uint8_t keeps a byte above 0x7f
// from spreading its sign over the higher bits.
static uint32_t ReadUInt32LittleEndian(std::string_view bytes, size_t at) {
    uint32_t value = 0;
    for (int i = 0; i < 4; i++) value |= uint32_t(uint8_t(bytes[at + size_t(i)])) << (8 * i);
    return value;
}

static std::string UTF16LittleEndian(std::u16string_view text) {
    std::string bytes;
    for (const char16_t unit : text) AppendLittleEndian(bytes, unit, 2);
    return bytes;
}

// Takes the 56 bits in eight groups of seven, highest first, with the parity bit lowest. The group
// 0000000 becomes 0x01, and 1111111, which is odd already, becomes 0xfe.
std::string ExpandDesKey(std::string_view seven_bytes) {
    uint64_t bits = 0;
    for (const char byte : seven_bytes) bits = bits << 8 | uint8_t(byte);
    std::string key;
    for (int shift = 49; shift >= 0; shift -= 7) {
        const unsigned seven_bits = unsigned(bits >> shift) & 0x7f;
        key += char(seven_bits << 1 | (std::popcount(seven_bits) % 2 == 0));
    }
    return key;
}

std::string NtlmChallengeResponse(std::string_view hash, std::string_view challenge) {
    // Five zeros bring the 16 bytes of hash to 21, enough for three keys of 7. The third holds the
    // last two bytes of hash and the zeros. Each key encrypts the same 8 bytes, which gives 24.
    const std::string keys = std::string(hash) + std::string(5, '\0');
    std::string response;
    for (size_t at = 0; at < keys.size(); at += 7)
        response += dulm::encryptDesBlock(ExpandDesKey(std::string_view(keys).substr(at, 7)), challenge);
    return response;
}

static std::string MakeNegotiateMessage() {
    std::string message(kNtlmSignature);
    AppendLittleEndian(message, kNtlmNegotiate, 4);
    AppendLittleEndian(message, kNtlmFlagsWeKnow, 4);
    return message + std::string(16, '\0');  // neither domain nor host
}

struct NtlmResponses {
    std::string lm, ntlm;
};

static NtlmResponses AnswerNtlmChallenge(const std::u16string& password, std::string_view server_nonce, std::string_view client_nonce,
                                         bool is_session_response) {
    const std::string password_hash = dulm::md4(UTF16LittleEndian(password));
    // Without the session response both fields carry the same answer, so the LM field gives away
    // nothing from an older digest.
    if (!is_session_response) {
        const std::string response = NtlmChallengeResponse(password_hash, server_nonce);
        return {response, response};
    }
    // The server needs the client's nonce to repeat this hash, so it travels in the LM field,
    // filled up with 16 zeros to the usual 24 bytes. Only the first 8 bytes of the MD5 are
    // encrypted.
    const std::string session_hash = dulm::md5(std::string(server_nonce).append(client_nonce));
    return {std::string(client_nonce) + std::string(16, '\0'),
            NtlmChallengeResponse(password_hash, std::string_view(session_hash).substr(0, kNtlmNonceSize))};
}

static std::string MakeAuthenticateMessage(std::string_view domain, std::string_view user, std::string_view host,
                                           const NtlmResponses& responses, uint32_t flags) {
    std::string header(kNtlmSignature), payload;
    AppendLittleEndian(header, kNtlmAuthenticate, 4);
    // The header points to each part with its length, twice, and its place.
    const auto point_to = [&](size_t size, size_t offset) {
        AppendLittleEndian(header, uint32_t(size), 2);
        AppendLittleEndian(header, uint32_t(size), 2);
        AppendLittleEndian(header, uint32_t(offset), 4);
    };
    // The header names the responses first, though they come last in the message. With 8 bytes
    // each of domain and user and 4 of host, they start at 64 + 20 = 84, and the second at 108.
    const size_t responses_offset = kAuthenticateHeaderSize + domain.size() + user.size() + host.size();
    point_to(responses.lm.size(), responses_offset);
    point_to(responses.ntlm.size(), responses_offset + responses.lm.size());
    for (const std::string_view text : {domain, user, host}) {
        // The place is taken before the text is appended, so it is where this text begins. In the
        // example: 64, 72 and 80.
        point_to(text.size(), kAuthenticateHeaderSize + payload.size());
        payload += text;
    }
    point_to(0, 0);  // no session key
    AppendLittleEndian(header, flags, 4);
    return header + payload + responses.lm + responses.ntlm;
}

int GetNextNtlmToken(const std::optional<std::string>& server_message, const NtlmIdentity& identity, std::string_view host_name,
                     std::string_view client_nonce, std::string& token) {
    // An empty message is not the same as none: it fails the size check below.
    if (!server_message) {
        token = MakeNegotiateMessage();
        return OK;
    }
    const std::string_view challenge = *server_message;
    // The size is checked before anything is read: 32 bytes cover the type, the flags and the
    // server's nonce, which ends the smallest challenge.
    if (host_name.empty() || challenge.size() < kSmallestChallenge || !StartsWithText(challenge, kNtlmSignature) ||
        ReadUInt32LittleEndian(challenge, kTypeOffset) != kNtlmChallenge)
        return ERR_UNEXPECTED;
    const uint32_t flags = ReadUInt32LittleEndian(challenge, kFlagsOffset);

    const auto encode = [&](const std::u16string& text) {
        return flags & kNtlmUnicode ? UTF16LittleEndian(text) : dulm::utf8FromUtf16(text);
    };
    const std::string domain = encode(identity.domain), user = encode(identity.credentials.username);
    const std::string host = encode(dulm::utf16FromUtf8(host_name));
    // A longer text would lose the upper part of its length in the two-byte field, and the header
    // would point wrongly.
    if (std::max({domain.size(), user.size(), host.size()}) > kLongestNtlmText) return ERR_UNEXPECTED;

    // The password is hashed as UTF-16 whatever the server's flags say; they decide on the
    // encoding of the names alone.
    const NtlmResponses responses = AnswerNtlmChallenge(identity.credentials.password, challenge.substr(kServerNonceOffset, kNtlmNonceSize),
                                                        client_nonce, flags & kNtlmSessionResponse);
    token = MakeAuthenticateMessage(domain, user, host, responses, flags & kNtlmFlagsWeKnow);
    return OK;
}

}  // namespace net
