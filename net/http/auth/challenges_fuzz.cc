// Challenges from a stranger: whatever they say, each is answered or refused, and an answer fits into a header line.
#include <cstdlib>

#include "net/http/auth/auth_scheme_registry.h"
#include "net/http/http_request_info.h"
#include "net/http/http_text.h"
#include "net/runtime/logging.h"
#include "platform/dispatch/testing/world.h"

using namespace net;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    SetLogListener([](const std::string&) {});
    const dulm::SimulatedWorld world;
    static const auto registry = AuthSchemeRegistry::CreateDefault();
    // As they come out of a response: a line each. The first byte chooses a scheme, for random bytes seldom name one.
    std::string text(reinterpret_cast<const char*>(bytes), size);
    const char* const prefixes[] = {"", "Basic realm=", "Digest nonce=n, realm=", "NTLM", "Digest "};
    if (size > 0) text = prefixes[bytes[0] % 5] + text.substr(1);
    std::erase_if(text, [](char c) { return c == '\r' || c == '\n' || c == '\0'; });

    HttpRequestInfo request;
    request.url = QURL::FromText("http://a/b");
    request.method = "GET";
    const AuthCredentials credentials{u"user", u"password"};
    std::unique_ptr<AuthSchemeHandler> handler;
    const size_t middle = text.find('|');
    if (registry->CreateHandlerFromChallenge(text.substr(0, middle), AuthTarget::kServer, request.url, {}, handler) != OK) return 0;
    if (middle != text.npos) handler->JudgeChallenge(AuthChallengeTokenizer(std::string_view(text).substr(middle + 1)));
    std::string token;
    handler->ProduceToken(&credentials, request, nullptr, token);
    if (token.find_first_of(std::string_view("\r\n\0", 3)) != token.npos) std::abort();
    return 0;
}
