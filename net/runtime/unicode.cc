/*
 * Converts text between UTF-8, UTF-16, UTF-32 and the character sets ICU knows. Conversions among
 * the Unicode forms go one code point at a time; what can't be read becomes U+FFFD and makes the
 * result false, yet the whole text is still delivered. Conversion from a character set is strict
 * instead: it stops at malformed bytes and leaves the output empty. The functions at the end
 * record where decoding changes lengths, and merge two such records so that offsets can be
 * followed through two steps.
 */
#include "net/runtime/unicode.h"

#include <unicode/normalizer2.h>
#include <unicode/uclean.h>
#include <unicode/ucnv.h>
#include <unicode/ucsdet.h>
#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <algorithm>

#include "net/runtime/strings.h"
#include "platform/base/text.h"

namespace net {

constexpr char32_t kReplacement = 0xFFFD;

// ICU's macros give a negative value for malformed UTF-8, but U16_NEXT hands over an unpaired
// surrogate as it stands, so the second test is needed too.
static bool Accept(UChar32 c, char32_t& codePoint) {
    const bool valid = c >= 0 && IsValidCodePoint(char32_t(c));
    codePoint = valid ? char32_t(c) : kReplacement;
    return valid;
}

// The index must be below the text's size, as the first unit is read without a test. It moves on
// even over malformed input, which lets the callers' loops end.
bool ReadCodePoint(std::string_view text, size_t& index, char32_t& codePoint) {
    UChar32 c;
    U8_NEXT(text.data(), index, text.size(), c);
    return Accept(c, codePoint);
}

bool ReadCodePoint(std::u16string_view text, size_t& index, char32_t& codePoint) {
    UChar32 c;
    U16_NEXT(text.data(), index, text.size(), c);
    return Accept(c, codePoint);
}

bool ReadCodePoint(std::u32string_view text, size_t& index, char32_t& codePoint) { return Accept(UChar32(text[index++]), codePoint); }

void AppendCodePoint(char32_t codePoint, std::string& output) { dulm::appendUtf8(output, codePoint); }

void AppendCodePoint(char32_t codePoint, std::u16string& output) {
    if (codePoint < 0x10000)
        output += char16_t(codePoint);
    else
        (output += char16_t(U16_LEAD(codePoint))) += char16_t(U16_TRAIL(codePoint));
}

static void AppendCodePoint(char32_t codePoint, std::u32string& output) { output += codePoint; }

template <class From, class To>
static bool Convert(std::basic_string_view<From> text, std::basic_string<To>& output) {
    std::basic_string<To> result;
    result.reserve(text.size());
    bool valid = true;
    for (size_t i = 0; i < text.size();) {
        char32_t c;
        valid &= ReadCodePoint(text, i, c);
        AppendCodePoint(c, result);
    }
    output = std::move(result);
    return valid;
}

bool ConvertUTF8ToUTF16String(std::string_view text, std::u16string& output) {
    if (!IsAsciiText(text)) return Convert(text, output);
    output = WidenAsciiToUTF16(text);
    return true;
}

bool ConvertUTF16ToUTF8String(std::u16string_view text, std::string& output) {
    if (!IsAsciiText(text)) return Convert(text, output);
    output = NarrowAsciiToString(text);
    return true;
}

bool ConvertWideToUTF16String(std::u32string_view text, std::u16string& output) { return Convert(text, output); }
bool ConvertUTF16ToWideString(std::u16string_view text, std::u32string& output) { return Convert(text, output); }
bool ConvertWideToUtf8(std::u32string_view text, std::string& output) { return Convert(text, output); }
bool ConvertUtf8ToWide(std::string_view text, std::u32string& output) { return Convert(text, output); }

std::u16string WidenAsciiToUTF16(std::string_view text) {
    std::u16string result(text.size(), 0);
    // A plain char may be signed; without the detour the byte 0xE9 would widen to 0xFFE9.
    std::transform(text.begin(), text.end(), result.begin(), [](char c) { return char16_t(static_cast<unsigned char>(c)); });
    return result;
}

// Keeps the low eight bits of each unit, so the caller has to make sure of ASCII first: 0x0141
// would come out as "A".
std::string NarrowAsciiToString(std::u16string_view text) {
    std::string result(text.size(), 0);
    std::transform(text.begin(), text.end(), result.begin(), [](char16_t c) { return char(c); });
    return result;
}

bool ConvertFromCodepageToUTF16(std::string_view text, const std::string& characterSet, std::u16string& output) {
    output.clear();
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<UConverter, decltype(&ucnv_close)> converter(ucnv_open(characterSet.c_str(), &error), &ucnv_close);
    // The bound keeps twice the size plus one within an int32_t, the type ICU takes for lengths.
    if (U_FAILURE(error) || text.size() >= INT32_MAX / 2) return false;
    // By default ICU would put in U+FFFD and go on; this makes malformed bytes an error. A failure
    // here also makes the conversion below do nothing, so one check after both is enough.
    ucnv_setToUCallBack(converter.get(), UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &error);
    std::u16string units(text.size() * 2 + 1, 0);  // no set gives more than two units for a byte
    const int32_t length = ucnv_toUChars(converter.get(), units.data(), int32_t(units.size()), text.data(), int32_t(text.size()), &error);
    if (U_FAILURE(error)) return false;
    units.resize(length);
    output = std::move(units);
    return true;
}

bool ConvertFromCodepageToUTF8(std::string_view text, const std::string& characterSet, std::string& output) {
    output.clear();
    std::u16string units;
    if (!ConvertFromCodepageToUTF16(text, characterSet, units)) return false;
    UErrorCode error = U_ZERO_ERROR;
    const icu::Normalizer2* normalizer = icu::Normalizer2::getNFCInstance(error);
    if (U_FAILURE(error)) return false;
    // This constructor only refers to the units, which therefore have to outlive the call; false
    // says that no terminator follows them. NFC turns "e" followed by U+0301 into the single
    // U+00E9.
    const icu::UnicodeString normal = normalizer->normalize({false, units.data(), int32_t(units.size())}, error);
    return U_SUCCESS(error) && ConvertUTF16ToUTF8String({normal.getBuffer(), size_t(normal.length())}, output);
}

bool DetectCharacterEncoding(std::string_view text, std::string& encoding) {
    if (IsAsciiText(text)) {
        encoding.clear();
        return true;
    }
    UErrorCode status = U_ZERO_ERROR;
    const icu::LocalUCharsetDetectorPointer detector(ucsdet_open(&status));
    ucsdet_setText(detector.getAlias(), text.data(), int32_t(std::min<size_t>(text.size(), INT32_MAX)), &status);
    const UCharsetMatch* match = ucsdet_detect(detector.getAlias(), &status);
    const char* name = match ? ucsdet_getName(match, &status) : nullptr;
    if (!name || U_FAILURE(status)) return false;
    // The name's storage goes with the detector, so it is copied before the detector closes.
    encoding = name;
    return true;
}

bool InitializeICU() {
    UErrorCode error = U_ZERO_ERROR;
    u_init(&error);
    return U_SUCCESS(error);
}

bool DecodeUTF8ToUTF16WithAdjustments(std::string_view text, std::u16string& output, OffsetAdjustments& adjustments) {
    output.clear();
    adjustments.clear();
    bool valid = true;
    for (size_t i = 0; i < text.size();) {
        const size_t from = i, written = output.size();
        char32_t c;
        valid &= ReadCodePoint(text, i, c);
        AppendCodePoint(c, output);
        // In "a", U+00E9, "b" the middle one takes two bytes at offset 1 and gives one unit: {1,
        // 2, 1}. Equal lengths leave no entry.
        if (i - from != output.size() - written) adjustments.push_back({from, i - from, output.size() - written});
    }
    return valid;
}

// The first list leads from the original to a text in between, the second from there to the final
// one; both must be in ascending order. The result replaces the second and counts offsets in the
// original. With {0, 2, 1} and then {3, 1, 3}, the later change lies one further on there and
// becomes {4, 1, 3}.
void MergeOffsetAdjustments(const OffsetAdjustments& first, OffsetAdjustments& second) {
    OffsetAdjustments merged;
    auto one = first.begin();
    size_t longer = 0;  // by how much the original is ahead of the text between the two changes; may wrap, as sums do
    const auto take = [&] { longer += one->original_length - one->output_length, ++one; };
    for (const OffsetAdjustment& two : second) {
        for (; one != first.end() && one->offset - longer + one->output_length <= two.offset; take()) merged.push_back(*one);
        // What the first change wrote inside the range that the second one replaced belongs to one and the same place.
        const size_t before = longer;
        while (one != first.end() && one->offset - longer < two.offset + two.original_length) take();
        // If six units became two, {0, 6, 2}, and those two then one, {0, 2, 1}, longer grows by
        // four and the merged change is {0, 6, 1}.
        merged.push_back({two.offset + before, two.original_length + (longer - before), two.output_length});
    }
    merged.insert(merged.end(), one, first.end());
    second = std::move(merged);
}

}  // namespace net
