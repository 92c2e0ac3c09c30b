/*
 * Feeds arbitrary bytes to the decoders, the inflaters and the pattern matcher. Whatever is
 * encoded or compressed must come back unchanged; for the other calls it is enough that they
 * return.
 */
#include "foundation/data/compression.h"
#include "foundation/data/sqlite_pattern.h"
#include "foundation/data/string_encoding.h"
#include "platform/text/unicode.h"

using namespace dulm;

static void check(bool holds) {
    if (!holds) fail("a round trip changed the data");
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    const Data data(bytes, size);
    for (auto& encoding : {BVKStringEncoding::crockfordBase32StringEncoding(), BVKStringEncoding::rfc4648Base64StringEncoding()}) {
        check(encoding->decode(encoding->encode(data)) == data);
        // Several texts may decode to the same bytes, so the second trip compares the decoded data
        // and not the text.
        if (auto decoded = encoding->decode(data.view())) check(encoding->decode(encoding->encode(*decoded)) == decoded);
    }

    bvk_dataByInflatingData(data);
    bvk_dataByRawInflatingData(data);
    // Compressing refuses empty data, and there would be no result to dereference.
    if (size > 0) check(bvk_dataByRawInflatingData(*bvk_dataByRawDeflatingData(data)) == data);

    // One input serves as both: the first half is the value, the rest the pattern.
    const size_t half = size / 2;
    const auto value = data.view().substr(0, half), pattern = data.view().substr(half);
    (void)matchesSQLPattern(value, pattern,
                            {.anyRun = '%', .oneCharacter = '_', .escape = "!", .comparisonOptions = kCFCompareCaseInsensitive});
    (void)matchesSQLPattern(value, pattern,
                            {.anyRun = '*', .oneCharacter = '?', .characterSets = true, .comparisonOptions = kCFCompareNonliteral});
    return 0;
}
