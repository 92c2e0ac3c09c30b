#pragma once
#include <string>

#include "net/spdy/spdy_framer.h"
#include "net/spdy/testing/frame_text.h"

namespace net {

/// Writes down the calls of a framer in their order, a line each. Pieces of data that follow each other are one line,
/// since it depends on the input how they are cut.
class CallLog : public SpdyFramerVisitor {
public:
    explicit CallLog(SpdyFramer* framer) : framer_(framer) { framer->set_visitor(this); }

    std::string text;
    bool accept = true;  // what may be refused

    void OnFramerError(SpdyFramer* framer) override { Add(std::string("error ") + SpdyFramer::ErrorCodeToString(framer->error_code())); }
    void OnDataFrameStart(SpdyStreamId id, size_t length, bool fin) override { Add("DATA", id, length, fin); }
    void OnDataPayload(SpdyStreamId id, std::string_view data, bool fin) override {
        if (data.empty()) return Add("end of stream", id, fin);
        Continue("data " + std::to_string(id) + " ", std::string(data));
    }
    void OnDataPadding(SpdyStreamId id, size_t length) override {
        Continue("padding " + std::to_string(id) + " ", std::string(length, '.'));
    }
    bool OnHeaderBlockData(SpdyStreamId id, std::string_view data) override {
        block_ += data;
        if (!data.empty()) return accept;
        SpdyHeaderBlock headers;
        const bool good = block_.empty() || framer_->ParseHeaderBlockInBuffer(block_, &headers) == block_.size();
        Add(good ? "headers" : "bad headers", id);
        text += TextFromHeaderBlock(headers, "  ");
        block_.clear();
        return true;
    }
    void OnSynStreamFrame(SpdyStreamId id, SpdyStreamId associated, uint8_t priority, bool fin, bool unidirectional) override {
        Add("SYN_STREAM", id, associated, priority, fin, unidirectional);
    }
    void OnSynReplyFrame(SpdyStreamId id, bool fin) override { Add("SYN_REPLY", id, fin); }
    void OnRstStreamFrame(SpdyStreamId id, SpdyRstStreamStatus status) override { Add("RST_STREAM", id, int(status)); }
    void OnSettingsFrameStart(bool clear) override { Add("SETTINGS", clear); }
    void OnSettingEntry(SpdySettingsId id, uint8_t flags, uint32_t value) override { Add("setting", int(id), flags, value); }
    void OnSettingsAckFrame() override { Add("SETTINGS ack"); }
    void OnSettingsFrameEnd() override { Add("end of settings"); }
    void OnPingFrame(uint64_t id, bool ack) override { Add("PING", id, ack); }
    void OnGoAwayFrame(SpdyStreamId last, SpdyGoAwayStatus status) override { Add("GOAWAY", last, int(status)); }
    void OnHeadersFrame(SpdyStreamId id, bool has_priority, uint8_t priority, SpdyStreamId parent, bool exclusive, bool fin,
                        bool end) override {
        Add("HEADERS", id, has_priority, priority, parent, exclusive, fin, end);
    }
    void OnWindowUpdateFrame(SpdyStreamId id, uint32_t delta) override { Add("WINDOW_UPDATE", id, delta); }
    bool OnGoAwayOpaqueData(std::string_view data) override { return OnOpaqueData(data); }
    bool OnRstStreamOpaqueData(std::string_view data) override { return OnOpaqueData(data); }
    void OnBlockedFrame(SpdyStreamId id) override { Add("BLOCKED", id); }
    void OnPushPromiseFrame(SpdyStreamId id, SpdyStreamId promised, bool end) override { Add("PUSH_PROMISE", id, promised, end); }
    void OnContinuationFrame(SpdyStreamId id, bool end) override { Add("CONTINUATION", id, end); }
    void OnAltSvcFrame(SpdyStreamId id, std::string_view origin, const std::vector<AltSvcEntry>& alternatives) override {
        Add("ALTSVC " + std::string(origin) + " " + SerializeAltSvcValue(alternatives), id);
    }
    void OnPriorityFrame(SpdyStreamId id, SpdyStreamId parent, uint8_t weight, bool exclusive) override {
        Add("PRIORITY", id, parent, weight, exclusive);
    }
    bool OnUnknownFrame(SpdyStreamId id, int type) override {
        Add("unknown", id, type);
        return accept;
    }

private:
    template <class... Numbers>
    void Add(const std::string& what, Numbers... numbers) {
        text += what;
        ((text += " " + std::to_string(numbers)), ...);
        text += '\n';
        continued_.clear();
    }
    void Continue(const std::string& what, const std::string& piece) {
        if (continued_ == what)
            text.pop_back();
        else
            text += what;
        text += piece + "\n";
        continued_ = what;
    }
    bool OnOpaqueData(std::string_view data) {
        if (data.empty())
            Add("end of opaque data");
        else
            Continue("opaque data ", std::string(data));
        return accept;
    }

    SpdyFramer* framer_;
    std::string block_;
    std::string continued_;
};

}  // namespace net
