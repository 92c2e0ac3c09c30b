/*
 * Checks each character before converting, so that a sign or "0x" is refused whatever the
 * converter accepts, and sets size after both have succeeded.
 */
#include "net/http/chunk_size.h"

#include <algorithm>

#include "net/runtime/numbers.h"
#include "net/runtime/strings.h"

namespace net {

bool ParseChunkSize(std::string_view text, int32_t& size) {
    const std::string_view digits = TrimPieceCharacters(text, " ", kTrimTrailing);
    int32_t parsed = 0;
    if (!std::all_of(digits.begin(), digits.end(), IsHexDigit) || !HexStringToInt32(digits, parsed)) return false;
    size = parsed;
    return true;
}

}  // namespace net
