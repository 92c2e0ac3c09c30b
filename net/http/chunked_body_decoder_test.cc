/*
 * Cuts framed bodies into pieces of five sizes and checks that the decoder gives the same outcome
 * for each cut. Decoded turns a run into one string: the body, then, if the end was reached, a dot
 * and the bytes that followed it, or just the error's name. Damaged framing has to fail however it
 * is cut.
 */
#include <gtest/gtest.h>

#include "net/base/net_errors.h"
#include "net/http/chunked_body_decoder.h"

namespace net {
namespace {

/// The body, and what came after its end.
std::string Decoded(std::string bytes, size_t piece_size) {
    ChunkedBodyDecoder decoder;
    std::string body, rest;
    for (size_t at = 0; at < bytes.size(); at += piece_size) {
        std::string piece = bytes.substr(at, piece_size);
        // The count of surplus bytes runs on over the calls, so its growth during this call tells
        // how many of them lie behind the body's bytes in this piece.
        const int surplus_before = decoder.bytes_after_eof();
        const int count = decoder.FilterChunkedData(piece.data(), int(piece.size()));
        if (count < 0) return NetErrorShortName(count);
        body += piece.substr(0, size_t(count));
        rest += piece.substr(size_t(count), size_t(decoder.bytes_after_eof() - surplus_before));
    }
    return body + (decoder.reached_eof() ? "." + rest : "");
}

TEST(ChunkedBodyDecoder, DecodesPiecesOfAnySize) {
    const std::string bad = "ERR_INVALID_CHUNKED_ENCODING";
    const std::pair<std::string, std::string> cases[] = {
        {"5\r\nhello\r\n0\r\n\r\n", "hello."},
        {"5\nhello\n0\n\n", "hello."},
        {"5;name=value\r\nhello\r\n3 \r\n\r\n\r\r\n000\r\nTrailer: 1\r\nAnother\r\n\r\nnext", "hello\r\n\r.next"},
        {"5\r\nhel", "hel"},
        {"7fffffff\r\nhello", "hello"},
        {"80000000\r\n", bad},
        {"0000000A  \r\n0123456789", "0123456789"},
        {"+5\r\nhello", bad},
        {"-0\r\n\r\n", bad},
        {"0x5\r\nhello", bad},
        {"5\t\r\nhello", bad},
        {"  \r\nhello", bad},
        {" 5\r\nhello", bad},
        {"\r\n5\r\nhello", bad},
        {";5\r\nhello", bad},
        {"5\r\r\nhello", bad},
        {"5\r\nhello5\r\n", bad},
        {"5;" + std::string(16382, 'x') + "\r\nhello", "hello"},
    };
    for (const auto& [bytes, outcome] : cases)
        for (const size_t piece_size : {1, 2, 3, 7, 100000}) EXPECT_EQ(Decoded(bytes, piece_size), outcome) << bytes << " " << piece_size;
    // 2 + 16383 = 16385 characters without a line end are refused, while the last case above gets
    // by with 2 + 16382 = 16384 before its CRLF.
    EXPECT_EQ(Decoded("5;" + std::string(16383, 'x'), 1000), bad);  // a line without end
}

}  // namespace
}  // namespace net
