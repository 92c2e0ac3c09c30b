// Headers by which a server asks for more safety, and a damaged list of hosts. What is accepted must be what may be accepted.
#include <algorithm>
#include <cstdlib>

#include "net/http/transport_security/preload_list.h"
#include "net/http/transport_security/security_headers.h"

using namespace net;
using namespace std::chrono_literals;

// Aborts by itself, where an assert would vanish from builds with NDEBUG.
static void Require(bool holds) {
    if (!holds) std::abort();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    const std::string_view text(reinterpret_cast<const char*>(bytes), size);
    StrictTransportSecurity hsts;
    if (ParseStrictTransportSecurityHeader(text, hsts)) Require(hsts.max_age >= 0s && hsts.max_age <= 8760h);

    const HashValueVector chain{{HASH_VALUE_SHA256, std::string(32, '\0')}};
    // A pin for the chain's only key goes in front, since random input would hardly ever hit its
    // digest. The input then only has to supply a reserve pin and a max-age.
    const std::string pin_in_use = "pin-sha256=\"" + dulm::base64FromBytes(chain[0].digest) + "\";";
    PublicKeyPinning pinning;
    if (ParsePublicKeyPinsHeader(pin_in_use + std::string(text), chain, pinning))
        Require(pinning.max_age <= 8760h && pinning.pins.size() >= 2 &&
                std::all_of(pinning.pins.begin(), pinning.pins.end(),
                            [](const HashValue& pin) { return pin.digest.size() == (pin.tag == HASH_VALUE_SHA1 ? 20u : 32u); }));

    if (size < 40) return 0;
    PreloadList list;
    list.huffman_tree = text.substr(0, 20);
    list.trie = text.substr(20);
    list.trie_bits = list.trie.size() * 8;
    // The input has at least 40 bytes, so the trie has at least 160 bits and the position can't
    // fall below 160 - 1 - 63 = 96. It lies near the end, as a root does whose children come
    // before it.
    list.root_position = list.trie_bits - 1 - bytes[0] % 64;
    DecodePreloadEntry(list, "www.example.com");
    return 0;
}
