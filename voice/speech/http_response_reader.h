#pragma once
#include <optional>

#include "platform/base/data.h"
#include "voice/speech/error.h"

namespace dulm {

/// Takes an HTTP response as it arrives and gives its body in pieces: whole chunks, or else whatever is there. It knows only what the
/// speech service sends; a body ends with its connection.
class PNTHTTPResponseReader {
public:
    void append(const Data& bytes) { buffer_ += bytes.view(); }
    std::optional<Data> nextPiece();                  // none until more has arrived, and after an error
    const PNTError& error() const { return error_; }  // stays

private:
    bool readHead();
    std::optional<Data> nextChunk();
    void readSizeLine();
    void failWith(const std::string& description);

    std::string buffer_;
    bool headersParsed_ = false, chunkedResponse_ = false;
    size_t bytesLeftInChunk_ = 0;  // with the line's end behind it; 0 between chunks
    PNTError error_;
};

}  // namespace dulm
