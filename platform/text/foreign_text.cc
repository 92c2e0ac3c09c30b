#include "platform/text/foreign_text.h"

#include "platform/base/text.h"

namespace dulm {

std::string withoutByteOrderMark(std::string_view file) {
    if (file.starts_with("\xef\xbb\xbf")) return std::string(file.substr(3));
    if (!file.starts_with("\xff\xfe") && !file.starts_with("\xfe\xff")) return std::string(file);
    const size_t high = file[0] == '\xff' ? 1 : 0;
    std::u16string units;
    for (size_t at = 2; at + 1 < file.size(); at += 2) units += char16_t(uint8_t(file[at + high]) << 8 | uint8_t(file[at + 1 - high]));
    return utf8FromUtf16(units);
}

std::string textFromUtf8OrLatin1(std::string_view bytes) {
    if (isValidUtf8(bytes)) return std::string(bytes);
    std::string text;
    for (const char byte : bytes) appendUtf8(text, uint8_t(byte));
    return text;
}

}  // namespace dulm
