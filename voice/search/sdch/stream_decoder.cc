/*
 * Turns the pieces of a compressed body into plain bytes as they arrive. The first bytes collect
 * in headerData_ until they name a dictionary; that dictionary then starts the decoder, which gets
 * what follows. An error stays in error_ and ends the stream.
 */
#include "voice/search/sdch/stream_decoder.h"

#include "analytics/gateway/analytics.h"
#include "foundation/categories/errors.h"
#include "voice/search/sdch/dictionary_manager.h"

namespace dulm {

constexpr size_t sdchHeaderSize = 9;

Result<std::optional<Data>> JEUSdchStreamDecoder::decodeData(const Data& piece) {
    if (error_) return error_;
    // With pieces of 4 and 10 bytes, the first leaves the header 5 short and gives nothing; the
    // second fills it and passes its other 5 bytes on. Afterwards this is 0.
    const size_t forHeader = sdchHeaderSize - headerData_.size();
    headerData_ += piece.view().substr(0, forHeader);
    if (headerData_.size() < sdchHeaderSize) return std::optional<Data>();
    if (!decoder_) error_ = startDecoding().error();
    if (error_) return error_;

    const Data delta = piece.subdata(forHeader);
    std::string decoded;
    net::vcdiff::OutputString output(decoded);
    if (!decoder_->DecodePiece({delta.bytes(), delta.size()}, output)) return error_ = jeu_errorWithCode(JEUSdchErrorBadDelta);
    return std::optional(Data(std::move(decoded)));
}

Result<> JEUSdchStreamDecoder::startDecoding() {
    if (headerData_.back() != '\0') return jeu_errorWithCode(JEUSdchErrorBadHeader);
    const auto dictionary = dictionaryForServerHash(headerData_.c_str());
    if (!dictionary) return dictionary.error();
    dictionary_ = *dictionary;
    decoder_.emplace().StartDecoding({dictionary_.bytes(), dictionary_.size()});
    return {};
}

Result<Data> JEUSdchStreamDecoder::dictionaryForServerHash(const std::string& serverHash) const {
    const auto whole = JEUSdchDictionaryManager::sharedSdchDictManager().dictionaryForServerHash(serverHash, host_);
    if (!whole) {
        JEUAnalytics::serverUsedDictionaryWeDoNotHave(serverHash);
        return jeu_errorWithCode(JEUSdchErrorNoDictionary);
    }
    constexpr std::string_view blankLine = "\n\n";
    const size_t endOfHeaders = whole->view().find(blankLine);
    // In "Domain: x\n\nabc" the blank line is at 9 and the dictionary starts at 11. An empty rest
    // is an error.
    if (endOfHeaders == std::string_view::npos || endOfHeaders + blankLine.size() == whole->size())
        return jeu_errorWithCode(JEUSdchErrorBadDictionary);
    return whole->subdata(endOfHeaders + blankLine.size());
}

}  // namespace dulm
