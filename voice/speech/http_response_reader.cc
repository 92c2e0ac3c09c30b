#include "voice/speech/http_response_reader.h"

#include "foundation/categories/data_text.h"
#include "platform/base/format.h"
#include "platform/text/scanner.h"

namespace dulm {

constexpr std::string_view httpLineEnd = "\r\n";
constexpr std::string_view httpHeadEnd = "\r\n\r\n";

static std::string textFromLatin1(std::string_view bytes) {
    return bxr_stringWithEncoding(Data(std::string(bytes)), NSISOLatin1StringEncoding).value_or("");
}

static bool isGoodStatusLine(const std::string& line) {
    const auto words = split(line, " ");
    return words.size() > 1 && words[0].starts_with("HTTP/") && integerFromText(words[1]) / 100 == 2;
}

std::optional<Data> PNTHTTPResponseReader::nextPiece() {
    if (error_ || !(headersParsed_ || readHead()) || buffer_.empty()) return std::nullopt;
    return chunkedResponse_ ? nextChunk() : Data(std::exchange(buffer_, {}));
}

bool PNTHTTPResponseReader::readHead() {
    const size_t end = buffer_.find(httpHeadEnd);
    if (end == std::string::npos) return false;
    const auto lines = split(textFromLatin1(std::string_view(buffer_).substr(0, end)), httpLineEnd);
    buffer_.erase(0, end + httpHeadEnd.size());

    if (!isGoodStatusLine(lines[0])) {
        failWith(end == 0 ? "No status line in response" : format("Bad HTTP status '%@'", lines[0]));
        return false;
    }
    for (const std::string& line : lines) {
        const size_t colon = line.find(':');
        if (colon != std::string::npos && trim(line.substr(0, colon)) == "Transfer-Encoding")
            chunkedResponse_ = equalIgnoringAsciiCase(trim(line.substr(colon + 1)), "chunked");
    }
    return headersParsed_ = true;
}

std::optional<Data> PNTHTTPResponseReader::nextChunk() {
    if (bytesLeftInChunk_ == 0) readSizeLine();
    if (bytesLeftInChunk_ == 0 || buffer_.size() < bytesLeftInChunk_) return std::nullopt;
    Data chunk(buffer_.substr(0, bytesLeftInChunk_ - httpLineEnd.size()));
    buffer_.erase(0, std::exchange(bytesLeftInChunk_, 0));
    return chunk;
}

void PNTHTTPResponseReader::readSizeLine() {
    const size_t end = buffer_.find(httpLineEnd);
    if (buffer_.size() <= httpLineEnd.size() || end == std::string::npos) return;
    const auto size = NSScanner(textFromLatin1(std::string_view(buffer_).substr(0, end))).scanHexInt();
    if (!size || *size > INT32_MAX) return failWith("Bad chunking in response");
    buffer_.erase(0, end + httpLineEnd.size());
    if (*size > 0) bytesLeftInChunk_ = *size + httpLineEnd.size();
}

void PNTHTTPResponseReader::failWith(const std::string& description) { error_ = PNTError::errorWithType(PNTErrorTypeNetwork, description); }

}  // namespace dulm
