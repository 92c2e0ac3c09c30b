#pragma once
#include "net/quic/streams/quic_stream_base.h"
#include "net/spdy/spdy_protocol.h"

namespace net {

class QuicHeadersSession;

/// Carries one request and its response. Their headers come by way of the session; the body waits until somebody has taken them.
class QuicDataStream : public QuicStreamBase {
public:
    class Visitor {
    public:
        virtual ~Visitor() = default;
        virtual void OnClose(QuicDataStream* stream) = 0;
    };

    QuicDataStream(QuicStreamId id, QuicHeadersSession* session);
    void set_visitor(Visitor* visitor) { visitor_ = visitor; }

    /// Takes bytes of the body; gives their number.
    virtual size_t ProcessData(std::string_view data) = 0;

    // Of the peer's headers, in the uncompressed form of SPDY/3.
    void OnStreamHeaders(std::string_view data);
    virtual void OnStreamHeadersComplete(bool fin, size_t frame_length);
    const std::string& decompressed_headers() const { return decompressed_headers_; }
    void MarkHeadersConsumed(size_t size);
    void AwaitOtherHeaders();  // and keep the body back until then
    bool FinishedReadingHeaders() const { return headers_decompressed_ && decompressed_headers_.empty(); }

    size_t WriteHeaders(SpdyHeaderBlock block, bool fin, std::shared_ptr<AckNotifierDelegate> delegate = nullptr);
    void set_priority(uint32_t priority) { priority_ = priority; }

    // For those who read the body by themselves.
    size_t Readv(std::span<const std::span<char>> buffers) { return mutable_reassembler().Readv(buffers); }
    size_t GetReadableRegions(std::span<std::string_view> regions) const { return reassembler().GetReadableRegions(regions); }

    size_t ProcessRawData(std::string_view data) override;
    uint32_t EffectivePriority() const override { return priority_; }
    void OnClose() override;

protected:
    /// Of headers that come after the body has begun, nobody wants to know.
    bool HasBodyBegun() const { return headers_decompressed_ && reassembler().bytes_consumed() > 0; }

private:
    QuicHeadersSession* const headers_session_;
    Visitor* visitor_ = nullptr;
    bool headers_decompressed_ = false;
    uint32_t priority_ = 3;
    std::string decompressed_headers_;  // until they are consumed
};

}  // namespace net
