#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "net/quic/crypto/crypto_handshake_message.h"
#include "net/quic/wire/quic_data_reader.h"

namespace net {

class CryptoFramer;

class CryptoFramerVisitor {
public:
    virtual ~CryptoFramerVisitor() = default;
    virtual void OnError(CryptoFramer* framer) = 0;
    virtual void OnHandshakeMessage(const CryptoHandshakeMessage& message) = 0;
};

/// Turns handshake messages into bytes, and bytes into messages as they arrive.
class CryptoFramer {
public:
    void set_visitor(CryptoFramerVisitor* visitor) { visitor_ = visitor; }

    /// Delivers at most one message a call. Where several may have come, call again with no bytes while messages come out. After an
    /// error everything is false.
    bool ProcessInput(std::string_view bytes);
    QuicErrorCode error() const { return error_; }
    size_t InputBytesRemaining() const { return buffer_.size(); }  // that no message has taken

    /// The bytes must be one message and nothing more.
    static std::unique_ptr<CryptoHandshakeMessage> ParseMessage(std::string_view bytes);
    static std::optional<std::string> ConstructHandshakeMessage(const CryptoHandshakeMessage& message);

private:
    enum State { STATE_READING_TAG, STATE_READING_NUM_ENTRIES, STATE_READING_TAGS_AND_LENGTHS, STATE_READING_VALUES };
    struct Entry {
        QuicTag tag;
        size_t length;
    };
    /// The message, if it is complete now.
    std::optional<CryptoHandshakeMessage> Process(QuicDataReader* reader);
    bool ReadTagsAndLengths(QuicDataReader* reader);

    CryptoFramerVisitor* visitor_ = nullptr;
    QuicErrorCode error_ = QUIC_NO_ERROR;
    std::string buffer_;
    State state_ = STATE_READING_TAG;
    CryptoHandshakeMessage message_;
    size_t entry_count_ = 0;
    std::vector<Entry> entries_;
    size_t values_length_ = 0;
};

}  // namespace net
