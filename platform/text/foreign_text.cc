/*
 * Turns bytes in many encodings into UTF-8, and UTF-8 back into the letter set of a page.
 * ForeignLines reads a file piece by piece and always holds one line ahead, which lets a caller
 * see whether that line continues the one before. For the web, letterSetOfWebText() settles on a
 * set, using letterSetByWebName() to turn announced and declared names into ones that ICU can
 * open; textFromWeb() then converts. A byte order mark goes before any name.
 */
#include "platform/text/foreign_text.h"

#include <unicode/ucnv.h>
#include <unicode/utf8.h>

#include <map>
#include <memory>

#include "platform/text/icu.h"

namespace dulm {

static bool isMarkedAsUtf16(std::string_view bytes) { return bytes.starts_with("\xff\xfe") || bytes.starts_with("\xfe\xff"); }

static std::string textFromMarkedUtf16(std::string_view bytes) {
    // The place of the high byte in each pair: FF FE 41 00 has it second, so the unit is 0x0041,
    // "A". An odd last byte is left out.
    const size_t high = bytes[0] == '\xff' ? 1 : 0;
    std::u16string units;
    for (size_t at = 2; at + 1 < bytes.size(); at += 2) units += char16_t(uint8_t(bytes[at + high]) << 8 | uint8_t(bytes[at + 1 - high]));
    return utf8FromUtf16(units);
}

ForeignLines::ForeignLines(std::string_view file)
    : ForeignLines([rest = Data(std::string(file))]() mutable { return std::exchange(rest, {}); }) {}

// readOn_ is declared before bytes_ and so is ready to give the first piece. That piece alone
// decides the mark and the line end for the whole file.
ForeignLines::ForeignLines(std::function<Data()> readOn) : readOn_(std::move(readOn)), bytes_(readOn_().view()) {
    if (isMarkedAsUtf16(bytes_)) mark_ = bytes_.substr(0, 2);
    const auto written = [&](char letter) {
        return mark_.empty() ? std::string{letter} : mark_[0] == '\xff' ? std::string{letter, '\0'} : std::string{'\0', letter};
    };
    // A lone "\r" ends lines only if the first piece has no "\n"; with "\r\n" the "\n" ends them,
    // and findNext() takes off the "\r".
    const bool endsAsOnOldMachines = bytes_.find(written('\n')) == bytes_.npos && bytes_.find(written('\r')) != bytes_.npos;
    lineEnd_ = written(endsAsOnOldMachines ? '\r' : '\n');
    at_ = bytes_.starts_with("\xef\xbb\xbf") ? 3 : mark_.size();
    findNext();
}

// In UTF-16 a match must lie a whole number of units from at_. In the big-endian bytes 01 00 0A 05
// the pair 00 0A is found at 1, an odd distance, and passed over.
size_t ForeignLines::findEnd(size_t from) const {
    size_t end = bytes_.find(lineEnd_, from);
    while (end != bytes_.npos && (end - at_) % lineEnd_.size() != 0) end = bytes_.find(lineEnd_, end + 1);  // halves of two letters
    return end;
}

// Prepares the line after the current one. While no end is in sight, it drops the bytes already
// used, cuts the unfinished line to the longest length and adds the next piece.
void ForeignLines::findNext() {
    size_t end = findEnd(at_);
    while (end == bytes_.npos) {
        bytes_.erase(0, std::exchange(at_, 0));
        bytes_.resize(std::min(bytes_.size(), longest));
        const size_t known = bytes_.size();
        bytes_ += readOn_().view();
        // No new bytes: what is left is the last line. Otherwise only the new bytes are searched.
        end = bytes_.size() == known ? known : findEnd(known);
        // False only when nothing is left at all, so a line end at the end of the file doesn't
        // make another, empty line.
        hasNext_ = !bytes_.empty();
    }
    next_.assign(bytes_, at_, std::min(end - at_, longest));
    // The mark goes in front again because the conversion reads the byte order from it.
    if (!mark_.empty()) next_ = textFromMarkedUtf16(mark_ + next_);
    while (next_.ends_with('\r')) next_.pop_back();  // some programs write two
    // May point past the end after the last line; the next search then finds nothing, and the
    // erase clears the rest.
    at_ = end + lineEnd_.size();
}

bool ForeignLines::append(std::string& text) {
    if (!hasNext_) return false;
    // Adds to the text, which may already hold earlier folded lines. Once it is long enough,
    // further lines are passed over but still count as read.
    if (text.size() < longest) text += next_;
    findNext();
    return true;
}

bool ForeignLines::appendFolded(std::string& text) {
    if (!next_.starts_with(' ') && !next_.starts_with('\t')) return false;
    // Only one blank belongs to the fold: "Lun" and then " ch" give "Lunch", while a second blank
    // would be text.
    next_.erase(0, 1);
    return append(text);
}

std::string textFromUtf8OrLatin1(std::string_view bytes) {
    if (isValidUtf8(bytes)) return std::string(bytes);
    std::string text;
    for (size_t at = 0, next = 0; at < bytes.size(); at = next) {
        UChar32 character;
        // Negative for a malformed sequence, with next behind it. In "caf\xe9 " the blank can't
        // continue E9, so that byte alone is converted, to "é".
        U8_NEXT(bytes.data(), next, bytes.size(), character);
        if (character >= 0)
            text += bytes.substr(at, next - at);
        else
            text += fromIcu(icu::UnicodeString(bytes.data() + at, int32_t(next - at), "windows-1252"));
    }
    return text;
}

/// The library knows the names of some hundred sets without having their letters.
static bool canRead(const std::string& letterSet) {
    UErrorCode status = U_ZERO_ERROR;
    if (ucnv_countAliases(letterSet.c_str(), &status) == 0) return false;
    // Opening it shows whether the tables are there; closing a null converter does nothing.
    ucnv_close(ucnv_open(letterSet.c_str(), &status));
    return U_SUCCESS(status);
}

/// Empty when it says nothing: nobody knows it, or it has no letters beyond ASCII. Pages mean more letters by some names than the standard.
static std::string letterSetByWebName(const std::string& name) {
    if (name.size() > UCNV_MAX_CONVERTER_NAME_LENGTH) return "";
    static const std::map<std::string, std::string, std::less<>> means{
        {"iso-8859-1", "windows-1252"}, {"us-ascii", ""},       {"iso-8859-9", "windows-1254"}, {"gb2312", "gb18030"},
        {"gb_2312-80", "gb18030"},      {"gbk", "gb18030"},     {"shift_jis", "windows-31j"},   {"euc-kr", "windows-949"},
        {"tis-620", "windows-874"},     {"utf-16", "utf-16le"}, {"koi8-ru", "koi8-u"}};
    UErrorCode status = U_ZERO_ERROR;
    // Aliases are brought to one name before the table is asked: "latin1" becomes "iso-8859-1" and
    // then "windows-1252".
    const char* standard = ucnv_getStandardName(name.c_str(), "MIME", &status);
    const std::string known = lowercaseAscii(standard ? standard : name);
    const auto found = means.find(known);
    const std::string result = found == means.end() ? known : found->second;
    if (canRead(result)) return result;
    const bool isProvisional = equalIgnoringAsciiCase(name.substr(0, 2), "x-");  // as sets were named before they had a name
    // Tried only when the full name leads nowhere; each round is two characters shorter, so it
    // ends.
    return isProvisional ? letterSetByWebName(name.substr(2)) : "";
}

static std::string declaredLetterSet(std::string_view bytes) {
    struct Declaration {
        std::string_view opening, name, closing;
    };
    // Lowercase, so that tags and names match in any case; a declaration after the first 1024
    // bytes isn't seen.
    const std::string begin = lowercaseAscii(bytes.substr(0, 1024));
    for (const auto& [opening, name, closing] :
         {Declaration{"<meta", "charset", ">"}, {"<?xml", "encoding", ">"}, {"@charset", "@charset", ";"}})
        for (size_t at = begin.find(opening); at != begin.npos; at = begin.find(opening, at + 1)) {
            const std::string words = begin.substr(at, begin.find(closing, at) - at);
            const size_t named = words.find(name);
            // Steps over the equals sign, blanks and quotes: <meta charset="koi8-r"> gives koi8-r,
            // which ends at the second quote. A name that leads to no set lets the search go on.
            const size_t value = named == words.npos ? named : words.find_first_not_of(" \t\r\n=\"'", named + name.size());
            if (value == words.npos) continue;
            const std::string set = letterSetByWebName(words.substr(value, words.find_first_of(" \t\r\n\"'/;", value) - value));
            if (!set.empty()) return set.starts_with("utf-16") ? "utf-8" : set;  // or else it couldn't have been read
        }
    return "";
}

static bool looksLikeUtf8(std::string_view bytes) {
    int64_t letters = 0, faults = 0;
    for (size_t at = 0; at < bytes.size();) {
        UChar32 character;
        U8_NEXT(bytes.data(), at, bytes.size(), character);
        letters += character >= 0x80;
        faults += character < 0;
    }
    // Plain ASCII has neither and passes as UTF-8. A few damaged letters among many good ones
    // don't tip it, but a single "\xe9" in otherwise plain text does.
    return letters >= faults;
}

std::string letterSetOfWebText(std::string_view bytes, const std::string& announced) {
    if (isMarkedAsUtf16(bytes)) return "utf-16";
    if (bytes.starts_with("\xef\xbb\xbf")) return "utf-8";
    std::string set = letterSetByWebName(announced);
    if (set.empty()) set = declaredLetterSet(bytes);
    return !set.empty() ? set : looksLikeUtf8(bytes) ? "utf-8" : "windows-1252";
}

std::string textFromWeb(std::string_view bytes, const std::string& announced) {
    if (isMarkedAsUtf16(bytes)) return textFromMarkedUtf16(bytes);
    // Asked before the mark is removed, since the mark takes part in the choice.
    const std::string set = letterSetOfWebText(bytes, announced);
    if (bytes.starts_with("\xef\xbb\xbf")) bytes.remove_prefix(3);
    if (set == "utf-8" && isValidUtf8(bytes)) return std::string(bytes);
    return fromIcu(icu::UnicodeString(bytes.data(), int32_t(bytes.size()), set.c_str()));
}

std::string textForWeb(std::string_view text, const std::string& letterSet) {
    const std::string set = letterSetByWebName(letterSet);
    // Sets of the UTF family, UTF-16 among them, and unknown ones get the text as it is, in UTF-8.
    if (set.empty() || set.starts_with("utf-")) return std::string(text);
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<UConverter, decltype(&ucnv_close)> converter(ucnv_open(set.c_str(), &status), ucnv_close);
    ucnv_setFromUCallBack(converter.get(), UCNV_FROM_U_CALLBACK_ESCAPE, UCNV_ESCAPE_XML_DEC, nullptr, nullptr, &status);
    // Covers the opening too: with a failed status the call above does nothing.
    mustSucceed(status, "write in a letter set that it knows");
    const icu::UnicodeString units = toIcu(text);
    // Measures first: in a set without "€", "5 €" needs 2 + 7 = 9 bytes, as the sign becomes
    // "&#8364;".
    std::string bytes(size_t(units.extract(nullptr, 0, converter.get(), status)), '\0');
    // ICU calls return at once when given a failed status, so the second extract would write
    // nothing.
    status = U_ZERO_ERROR;  // there was no room yet
    units.extract(bytes.data(), int32_t(bytes.size()), converter.get(), status);
    return bytes;
}

}  // namespace dulm
