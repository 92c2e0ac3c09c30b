// What servers say in their headers: a cookie always goes back to the host that has set it, and a link leads to an address
// or nowhere.
#include <cstdio>
#include <cstdlib>

#include "net/cookies/cookie_rules.h"
#include "platform/url/cookie.h"

using namespace dulm;

// Aborts, so that the fuzzer takes the input for a failing one. The length is passed along because
// a string_view needn't end with a zero.
static void expect(bool holds, const char* what, std::string_view input) {
    if (holds) return;
    std::fprintf(stderr, "%s: %.*s\n", what, int(input.size()), input.data());
    std::abort();
}

// The host w.bank.com itself ends in ".com", so a match with it doesn't rule that domain out;
// hence the second test. A line break or semicolon in the request header would start another field
// or cookie.
static void check(const NSHTTPCookie& cookie, std::string_view input) {
    expect(net::CookieDomainMatches(cookie.domain(), "w.bank.com"), "a cookie for somebody else", input);
    expect(cookie.domain() != ".com", "a cookie for everybody", input);
    expect(NSHTTPCookie::requestHeader({cookie}).find_first_of("\r\n;") == std::string::npos, "a cookie that is more than one", input);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    const std::string input(reinterpret_cast<const char*>(bytes), size);
    const NSURL page = NSURL::fromString("https://w.bank.com/a/b?c");
    if (auto cookie = NSHTTPCookie::fromSetCookie(page, input)) check(*cookie, input);
    for (auto& cookie : NSHTTPCookie::fromResponseHeaderFields({{"Set-Cookie", input}}, page)) check(cookie, input);
    // An address that resolves has to survive being written out and read again.
    if (const NSURL target = page.resolve(input))
        expect(NSURL::fromString(target.absoluteString()) == target, "an address that is none", input);
    // One input serves as type and as length; -1, for an unknown length, is allowed.
    const NSHTTPURLResponse response(page, 200, "HTTP/1.1", {{"Content-Type", input}, {"Content-Length", input}});
    expect(response.expectedContentLength >= -1, "a length below nothing", input);
    return 0;
}
