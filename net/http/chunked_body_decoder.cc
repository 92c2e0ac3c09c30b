/*
 * Strips the framing of a chunked body in place. FilterChunkedData alternates between copying
 * chunk data and handing lines to ScanChunkLine, which collects a line over several reads and lets
 * TakeLine judge it. The state lives in members, so the input may be split at any byte.
 */
#include "net/http/chunked_body_decoder.h"

#include <algorithm>
#include <cstring>

#include "net/base/net_errors.h"
#include "net/runtime/numbers.h"
#include "net/runtime/strings.h"

namespace net {

static constexpr size_t kLongestKeptLine = 16384;

// For "5\r\nhello\r\n0\r\n\r\n" it returns 5, with "hello" at the start of the buffer. A return of
// 0 can also mean that just framing has arrived.
int ChunkedBodyDecoder::FilterChunkedData(char* buffer, int length) {
    const char* next = buffer;
    const char* const end = buffer + length;
    char* kept = buffer;
    while (next < end && !reached_eof_) {
        if (chunk_remaining_ == 0) {
            const int consumed = ScanChunkLine({next, size_t(end - next)});
            if (consumed < 0) return consumed;
            next += consumed;
            continue;
        }
        const int count = int(std::min<ptrdiff_t>(chunk_remaining_, end - next));
        std::memmove(kept, next, size_t(count));
        kept += count;
        next += count;
        chunk_remaining_ -= count;
        chunk_terminator_remaining_ = chunk_remaining_ == 0;
    }
    // What follows the end of the body is kept right behind it and counted, as it isn't part of
    // this response.
    std::memmove(kept, next, size_t(end - next));
    bytes_after_eof_ += int(end - next);
    return int(kept - buffer);
}

// A CR belongs to the line's end only when the LF follows, which may come with the next read.
static std::string_view WithoutOneCR(std::string_view line) {
    if (EndsWithText(line, "\r")) line.remove_suffix(1);
    return line;
}

int ChunkedBodyDecoder::ScanChunkLine(std::string_view bytes) {
    const size_t line_feed = bytes.find('\n');
    const bool is_whole = line_feed != bytes.npos;
    std::string_view line = bytes.substr(0, line_feed);
    if (!is_whole || !line_buf_.empty()) line = line_buf_.append(line);
    line = WithoutOneCR(line);

    // An unfinished line is limited, so that a peer that sends no line feed can't fill the memory.
    const bool is_fine = is_whole ? TakeLine(line) : line.size() <= kLongestKeptLine;
    if (!is_fine) return ERR_INVALID_CHUNKED_ENCODING;
    if (!is_whole) return int(bytes.size());
    // Comes after TakeLine, because line may point into this buffer.
    line_buf_.clear();
    return int(line_feed) + 1;
}

/// Hexadecimal digits, then perhaps spaces, and nothing else: what a proxy might read differently is refused.
static bool ParseChunkSize(std::string_view text, int32_t& size) {
    const std::string_view digits = TrimPieceCharacters(text, " ", kTrimTrailing);
    return std::all_of(digits.begin(), digits.end(), IsHexDigit) && HexStringToInt32(digits, size);
}

bool ChunkedBodyDecoder::TakeLine(std::string_view line) {
    if (reached_last_chunk_) {
        reached_eof_ = line.empty();  // others are trailers, which nobody wants
        return true;
    }
    // The CRLF behind a chunk's data reads as an empty line; anything else there means that the
    // size was wrong.
    if (chunk_terminator_remaining_) {
        chunk_terminator_remaining_ = false;
        return line.empty();
    }
    // Extensions behind a semicolon are ignored: "1a;x=y" is 26 bytes.
    const std::string_view size = line.substr(0, line.find(';'));
    if (!ParseChunkSize(size, chunk_remaining_)) return false;
    reached_last_chunk_ = chunk_remaining_ == 0;
    return true;
}

}  // namespace net
