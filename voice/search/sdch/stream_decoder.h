#pragma once
#include "net/vcdiff/delta_stream_decoder.h"
#include "platform/base/result.h"
#include "platform/url/url.h"

namespace dulm {

/// Codes in JEUErrorDomain; the four bytes of each spell a tag.
enum JEUSdchError : int64_t {
    JEUSdchErrorBadHeader = 560489586,      // "!hdr"
    JEUSdchErrorNoDictionary = 1684239423,  // "dct?"
    JEUSdchErrorBadDictionary = 560227188,  // "!dct"
    JEUSdchErrorBadDelta = 560298096,       // "!exp"
};

/// Decodes one SDCH body: the name of a dictionary, a zero, and a delta against that dictionary. For one thread at a time.
class JEUSdchStreamDecoder {
public:
    explicit JEUSdchStreamDecoder(const NSURL& baseURL) : host_(baseURL.host()) {}

    /// What the next piece makes known; nothing while the dictionary's name is incomplete. The first error is also that of all later calls.
    Result<std::optional<Data>> decodeData(const Data& piece);
    Result<Data> dictionaryForServerHash(const std::string& serverHash) const;           // without its headers
    bool finishDecoding() { return decoder_ && !error_ && decoder_->FinishDecoding(); }  // false when the body has broken off

private:
    Result<> startDecoding();

    const std::string host_;
    std::string headerData_;
    Data dictionary_;  // the decoder borrows it
    std::optional<net::vcdiff::DeltaStreamDecoder> decoder_;
    NSError error_;
};

}  // namespace dulm
