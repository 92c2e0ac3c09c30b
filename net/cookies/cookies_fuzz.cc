// Two URLs and a "Set-Cookie" line from strangers: what the first sets never reaches the second unless it is meant for it.
#include <cstdio>
#include <cstdlib>

#include "net/base/registry_controlled_domains/registry_controlled_domain.h"
#include "net/cookies/in_memory_cookie_store.h"
#include "net/runtime/message_loop/message_loop.h"
#include "platform/dispatch/testing/world.h"

using namespace net;

// Aborts on a broken rule, since the fuzzer notices a crash and not a message. The input is
// printed with its length, as it may hold no final zero.
static void Expect(bool holds, const char* what, std::string_view input) {
    if (holds) return;
    std::fprintf(stderr, "%s: %.*s\n", what, int(input.size()), input.data());
    std::abort();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    SetLogListener([](const std::string&) {});
    // The first two bytes choose the URLs and the start of the line; the rest is free text.
    if (size < 2) return 0;
    // Random bytes seldom make a URL or an attribute.
    const char* const urls[] = {"http://w.bank.com/a/b", "https://bank.com/", "http://bank.com.evil.net/a", "http://w.shop.co.uk/a/bc",
                                "http://10.0.0.1/a",     "https://com/",      "http://evilbank.com/a/b/c"};
    const char* const lines[] = {"a=", "a=1; domain=", "a=1; path=", "a=1; secure; domain=.bank.com; path=/", "a=1; domain=com", ""};
    const std::string text(reinterpret_cast<const char*>(bytes + 2), size - 2);
    // The top bit decides whether the free text is added to the URL. A first byte of 0x80 is 128,
    // and 128 % 7 = 2 picks the third URL, with the text behind it.
    const QURL setting = QURL::FromText(urls[bytes[0] % std::size(urls)] + (bytes[0] & 0x80 ? text : ""));
    const QURL asking = QURL::FromText(urls[bytes[1] % std::size(urls)] + (bytes[1] & 0x80 ? text : ""));
    // Uses the quotient of the same byte, so that URL and line vary separately: 128 / 7 = 18, and
    // 18 % 6 = 0 picks "a=".
    const std::string line = lines[(bytes[0] / std::size(urls)) % std::size(lines)] + text;

    dulm::SimulatedWorld world;
    MessageLoop loop;
    loop.Attach();
    const auto store = std::make_shared<InMemoryCookieStore>();
    // These options admit http-only cookies too, so the checks below see them as well.
    store->SetCookieFromLine(setting, line, CookieAccessOptions::Everything(), nullptr);
    store->ListAllCookies([&](const std::vector<CanonicalCookie>& cookies) {
        // One line makes one cookie at most, and none when it is longer than 4096 bytes.
        Expect(cookies.size() <= (line.size() <= 4096 ? 1 : 0), "a line made too many cookies", line);
        // A dot means a whole domain, which must have a registrable part: "domain=com" may not
        // leave a cookie for ".com".
        for (const CanonicalCookie& cookie : cookies)
            if (cookie.domain.starts_with('.'))
                Expect(!GetRegistrableDomainOfHost(cookie.domain, PrivateRegistryFilter::kInclude).empty(), "a cookie for a public suffix",
                       line);
    });
    store->GetCookiesWithOptions(asking, CookieAccessOptions::Everything(), [&](const std::string& sent) {
        if (sent.empty()) return;
        // The store holds one cookie at most, so a semicolon here would have come out of its name
        // or value. The length is given because the zero byte would otherwise end the set.
        Expect(sent.find_first_of(std::string_view("\r\n\0;", 4)) == std::string::npos, "a cookie that is more than one", line);
        const auto domain = [](const QURL& url) { return GetRegistrableDomainOfHost(url.Part(kHost), PrivateRegistryFilter::kInclude); };
        // Different hosts must share a registrable domain. It is tested for being empty first, or
        // two hosts without one would pass as related.
        Expect(setting.Part(kHost) == asking.Part(kHost) || (!domain(setting).empty() && domain(setting) == domain(asking)),
               "a cookie for somebody else", line);
    });
    store->GetCookieListForURL(asking, [&](const std::vector<CanonicalCookie>& cookies) {
        for (const CanonicalCookie& cookie : cookies) {
            Expect(!cookie.secure || asking.IsSecureScheme(), "a secure cookie in the clear", line);
            // A prefix is the least that CookiePathMatches demands.
            Expect(asking.Part(kPath).starts_with(cookie.path), "a cookie of another path", line);
        }
    });
    return 0;
}
