// Any text makes a URL, and what is canonical stays so when it is read again. The first line is the URL, the rest a
// reference that is resolved against it.
#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "net/url/qurl.h"

using namespace net;

static void Expect(bool holds, const char* what, const QURL& url, const QURL& again) {
    if (holds) return;
    std::fprintf(stderr, "%s:\n%s\n%s\n", what, url.PossiblyInvalidSpec().c_str(), again.PossiblyInvalidSpec().c_str());
    std::abort();
}

static void ExpectCanonical(const QURL& url) {
    const QURL again = QURL::FromText(url.SpecOrEmpty());
    Expect(again.IsValid() && again == url, "changed when read again", url, again);
    for (int part = 0; part < kURLPartCount; ++part)
        Expect(again.Parts()[URLPart(part)] == url.Parts()[URLPart(part)], "has other parts when read again", url, again);
    const auto inner = url.InnerURL();
    Expect(!inner || inner->IsValid(), "holds an invalid URL", url, inner.value_or(QURL()));
}

static void Check(std::string_view text, std::string_view reference) {
    const QURL url = QURL::FromText(text);
    if (!url.IsValid()) return;
    ExpectCanonical(url);
    if (const QURL resolved = url.ResolveRelative(reference); resolved.IsValid()) ExpectCanonical(resolved);
    const QURL origin = url.OriginOnly();
    if (origin.IsValid()) ExpectCanonical(origin);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(bytes), size);
    const size_t line = std::min(input.find('\n'), input.size());
    const std::string text(input.substr(0, line));
    const std::string_view reference = input.substr(std::min(line + 1, input.size()));
    Check(text, reference);
    // Random text seldom has a scheme.
    for (const char* scheme : {"http://", "http://h/", "file://", "filesystem:http://h/temporary", "mailto:", "data:", "app://h/a/"})
        Check(scheme + text, reference);
    return 0;
}
