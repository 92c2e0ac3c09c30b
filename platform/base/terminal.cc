/*
 * Puts U+FFFD in place of control characters, going byte by byte, so that other UTF-8 sequences
 * pass unchanged.
 */
#include "platform/base/terminal.h"

#include <cstdint>

namespace dulm {

std::string forTerminal(const std::string& text) {
    std::string harmless;
    for (size_t i = 0; i < text.size(); ++i) {
        const auto byte = uint8_t(text[i]), next = uint8_t(i + 1 < text.size() ? text[i + 1] : 0);
        // U+0080 to U+009F take two bytes, 0xc2 and then 0x80 to 0x9f; one mark replaces both.
        const bool isLongControl = byte == 0xc2 && next >= 0x80 && next < 0xa0;
        const bool isControl = (byte < ' ' && byte != '\n' && byte != '\t') || byte == 0x7f;
        harmless += isLongControl || isControl ? "\ufffd" : std::string(1, text[i]);
        i += isLongControl;
    }
    return harmless;
}

}  // namespace dulm
