// Shows the canonical form of a URL and its parts, or where a reference leads from it.
//
//     canonical-url 'HTTP://Example.com/a/../b?c'
//     canonical-url http://example.com/a/b '../c'
#include <cstdio>

#include "net/base/registry_controlled_domains/registry_controlled_domain.h"
#include "net/url/qurl.h"

using namespace net;

static void Show(const char* name, std::string_view text) { std::printf("  %-10s %.*s\n", name, int(text.size()), text.data()); }

static void ShowParts(const QURL& url) {
    constexpr const char* names[] = {"scheme", "user", "password", "host", "port", "path", "query", "ref"};
    for (int part = 0; part < kURLPartCount; ++part)
        if (url.Has(URLPart(part))) Show(names[part], url.Part(URLPart(part)));
    const std::string domain = GetRegistrableDomainOfHost(url.Part(kHost), PrivateRegistryFilter::kInclude);
    if (!domain.empty()) Show("domain", domain);
    if (const auto inner = url.InnerURL()) Show("inside", inner->SpecOrEmpty());
}

int main(int count, char** arguments) {
    if (count < 2 || count > 3) {
        std::fprintf(stderr, "usage: canonical-url URL [REFERENCE]\n");
        return 2;
    }
    const QURL base = QURL::FromText(arguments[1]);
    const QURL url = count == 3 && base.IsValid() ? base.ResolveRelative(arguments[2]) : base;
    if (!url.IsValid()) {
        if (url.IsEmpty())
            std::fprintf(stderr, "Not valid.\n");
        else
            std::fprintf(stderr, "Not valid: %s\n", url.PossiblyInvalidSpec().c_str());
        return 1;
    }
    std::printf("%s\n", url.SpecOrEmpty().c_str());
    ShowParts(url);
}
