#include "net/spdy/testing/frame_text.h"

#include <charconv>
#include <map>
#include <optional>
#include <span>
#include <utility>

#include "net/runtime/numbers.h"

namespace net {
namespace {

struct Name {
    template <class Type>
    constexpr Name(Type value, std::string_view text) : value(int(value)), text(text) {}
    int value;
    std::string_view text;
};

using Frame = SpdyFrameType;
constexpr Name kFrameNames[] = {
    {Frame::DATA, "DATA"},
    {Frame::SYN_STREAM, "SYN_STREAM"},
    {Frame::SYN_REPLY, "SYN_REPLY"},
    {Frame::RST_STREAM, "RST_STREAM"},
    {Frame::SETTINGS, "SETTINGS"},
    {Frame::PING, "PING"},
    {Frame::GOAWAY, "GOAWAY"},
    {Frame::HEADERS, "HEADERS"},
    {Frame::WINDOW_UPDATE, "WINDOW_UPDATE"},
    {Frame::PUSH_PROMISE, "PUSH_PROMISE"},
    {Frame::PRIORITY, "PRIORITY"},
    {Frame::BLOCKED, "BLOCKED"},
    {Frame::ALTSVC, "ALTSVC"},
};

using Setting = SpdySettingsId;
constexpr Name kSettingNames[] = {
    {Setting::UPLOAD_BANDWIDTH, "UPLOAD_BANDWIDTH"},
    {Setting::DOWNLOAD_BANDWIDTH, "DOWNLOAD_BANDWIDTH"},
    {Setting::ROUND_TRIP_TIME, "ROUND_TRIP_TIME"},
    {Setting::MAX_CONCURRENT_STREAMS, "MAX_CONCURRENT_STREAMS"},
    {Setting::CURRENT_CWND, "CURRENT_CWND"},
    {Setting::DOWNLOAD_RETRANS_RATE, "DOWNLOAD_RETRANS_RATE"},
    {Setting::INITIAL_WINDOW_SIZE, "INITIAL_WINDOW_SIZE"},
    {Setting::HEADER_TABLE_SIZE, "HEADER_TABLE_SIZE"},
    {Setting::ENABLE_PUSH, "ENABLE_PUSH"},
    {Setting::MAX_FRAME_SIZE, "MAX_FRAME_SIZE"},
    {Setting::MAX_HEADER_LIST_SIZE, "MAX_HEADER_LIST_SIZE"},
};

using Rst = SpdyRstStreamStatus;
constexpr Name kRstStreamNames[] = {
    {Rst::INVALID, "INVALID"},
    {Rst::PROTOCOL_ERROR, "PROTOCOL_ERROR"},
    {Rst::INVALID_STREAM, "INVALID_STREAM"},
    {Rst::REFUSED_STREAM, "REFUSED_STREAM"},
    {Rst::UNSUPPORTED_VERSION, "UNSUPPORTED_VERSION"},
    {Rst::CANCEL, "CANCEL"},
    {Rst::INTERNAL_ERROR, "INTERNAL_ERROR"},
    {Rst::FLOW_CONTROL_ERROR, "FLOW_CONTROL_ERROR"},
    {Rst::STREAM_IN_USE, "STREAM_IN_USE"},
    {Rst::STREAM_ALREADY_CLOSED, "STREAM_ALREADY_CLOSED"},
    {Rst::INVALID_CREDENTIALS, "INVALID_CREDENTIALS"},
    {Rst::FRAME_TOO_LARGE, "FRAME_TOO_LARGE"},
    {Rst::CONNECT_ERROR, "CONNECT_ERROR"},
    {Rst::ENHANCE_YOUR_CALM, "ENHANCE_YOUR_CALM"},
    {Rst::INADEQUATE_SECURITY, "INADEQUATE_SECURITY"},
    {Rst::HTTP_1_1_REQUIRED, "HTTP_1_1_REQUIRED"},
};

using GoAway = SpdyGoAwayStatus;
constexpr Name kGoAwayNames[] = {
    {GoAway::NO_ERROR, "NO_ERROR"},
    {GoAway::PROTOCOL_ERROR, "PROTOCOL_ERROR"},
    {GoAway::INTERNAL_ERROR, "INTERNAL_ERROR"},
    {GoAway::FLOW_CONTROL_ERROR, "FLOW_CONTROL_ERROR"},
    {GoAway::SETTINGS_TIMEOUT, "SETTINGS_TIMEOUT"},
    {GoAway::STREAM_CLOSED, "STREAM_CLOSED"},
    {GoAway::FRAME_SIZE_ERROR, "FRAME_SIZE_ERROR"},
    {GoAway::REFUSED_STREAM, "REFUSED_STREAM"},
    {GoAway::CANCEL, "CANCEL"},
    {GoAway::COMPRESSION_ERROR, "COMPRESSION_ERROR"},
    {GoAway::CONNECT_ERROR, "CONNECT_ERROR"},
    {GoAway::ENHANCE_YOUR_CALM, "ENHANCE_YOUR_CALM"},
    {GoAway::INADEQUATE_SECURITY, "INADEQUATE_SECURITY"},
    {GoAway::HTTP_1_1_REQUIRED, "HTTP_1_1_REQUIRED"},
};

template <class Type>
std::string_view NameOf(std::span<const Name> names, Type value) {
    for (const Name& name : names) {
        if (name.value == int(value)) return name.text;
    }
    return "?";
}

template <class Type>
std::optional<Type> ValueOf(std::span<const Name> names, std::string_view text) {
    for (const Name& name : names) {
        if (name.text == text) return Type(name.value);
    }
    return std::nullopt;
}

/// `also` names bytes that have a meaning where the text stands.
std::string Escaped(std::string_view text, std::string_view also) {
    std::string result;
    for (unsigned char c : text) {
        if (c < ' ' || c > '~' || c == '%' || also.find(char(c)) != also.npos)
            result += '%' + EncodeHexUpper({reinterpret_cast<const char*>(&c), 1});
        else
            result += char(c);
    }
    return result;
}

std::string Unescaped(std::string_view text) {
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        unsigned byte;
        if (text[i] == '%' && i + 2 < text.size() &&
            std::from_chars(text.data() + i + 1, text.data() + i + 3, byte, 16).ptr == text.data() + i + 3) {
            result += char(byte);
            i += 2;
        } else {
            result += text[i];
        }
    }
    return result;
}

}  // namespace

std::string TextFromHeaderBlock(const SpdyHeaderBlock& block, std::string_view indent) {
    std::string text;
    for (const auto& [name, value] : block) {
        const size_t colon = name.starts_with(':') ? 1 : 0;  // only the first may stand as it is
        text.append(indent).append(name, 0, colon);
        text += Escaped(std::string_view(name).substr(colon), ":") + ": " + Escaped(value, "") + "\n";
    }
    return text;
}

bool ParseHeaderLine(std::string_view line, SpdyHeaderBlock* block) {
    line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
    const size_t colon = line.find(": ", 1);
    if (line.empty() || colon == line.npos) return false;
    return block->emplace(Unescaped(line.substr(0, colon)), Unescaped(line.substr(colon + 2))).second;
}

// Frames to text

std::string FrameTextVisitor::Take() { return std::exchange(text_, {}); }

void FrameTextVisitor::Begin(SpdyFrameType type) { text_ += NameOf(kFrameNames, type); }

void FrameTextVisitor::BeginOnStream(SpdyFrameType type, SpdyStreamId stream_id) {
    Begin(type);
    AddNumber("stream", stream_id);
}

void FrameTextVisitor::AddNumber(std::string_view name, uint64_t value) { text_.append(" ").append(name) += "=" + std::to_string(value); }

void FrameTextVisitor::AddFlag(std::string_view name, bool set) {
    if (set) text_.append(" ").append(name);
}

void FrameTextVisitor::EndLine() { text_ += '\n'; }

void FrameTextVisitor::OnFramerError(SpdyFramer* framer) {
    if (!text_.empty() && text_.back() != '\n') EndLine();
    text_ += std::string("ERROR ") + SpdyFramer::ErrorCodeToString(framer->error_code()) + "\n";
}

void FrameTextVisitor::OnDataFrameStart(SpdyStreamId stream_id, size_t length, bool fin) {
    BeginOnStream(Frame::DATA, stream_id);
    AddFlag("fin", fin);
    data_remaining_ = length;
    padding_ = 0;
    if (length == 0) EndDataFrame();
}

void FrameTextVisitor::OnDataPayload(SpdyStreamId, std::string_view data, bool) {
    if (data.empty()) return;  // the end of a stream, which its frame has told
    data_ += data;
    data_remaining_ -= data.size();
    if (data_remaining_ == 0) EndDataFrame();
}

void FrameTextVisitor::OnDataPadding(SpdyStreamId, size_t length) {
    padding_ += length;
    data_remaining_ -= length;
    if (data_remaining_ == 0) EndDataFrame();
}

void FrameTextVisitor::EndDataFrame() {
    if (padding_ > 0) AddNumber("padding", padding_ - 1);  // without the byte that tells its length
    EndData();
}

void FrameTextVisitor::EndData() {
    if (!data_.empty()) text_ += " data=" + Escaped(data_, " ");
    data_.clear();
    EndLine();
}

bool FrameTextVisitor::OnHeaderBlockData(SpdyStreamId, std::string_view data) {
    header_block_ += data;
    if (!data.empty()) return header_block_.size() < kMaxHeaderBlock;
    SpdyHeaderBlock headers;
    if (!header_block_.empty() && framer_->ParseHeaderBlockInBuffer(header_block_, &headers) == 0) text_ += " malformed";
    EndLine();
    text_ += TextFromHeaderBlock(headers, "    ");
    header_block_.clear();
    return true;
}

void FrameTextVisitor::OnSynStreamFrame(SpdyStreamId stream_id, SpdyStreamId associated_to_stream_id, uint8_t priority, bool fin,
                                        bool unidirectional) {
    BeginOnStream(Frame::SYN_STREAM, stream_id);
    AddNumber("associated", associated_to_stream_id);
    AddNumber("priority", priority);
    AddFlag("fin", fin);
    AddFlag("unidirectional", unidirectional);
}

void FrameTextVisitor::OnSynReplyFrame(SpdyStreamId stream_id, bool fin) {
    BeginOnStream(Frame::SYN_REPLY, stream_id);
    AddFlag("fin", fin);
}

void FrameTextVisitor::OnHeadersFrame(SpdyStreamId stream_id, bool has_priority, uint8_t priority, SpdyStreamId parent_stream_id,
                                      bool exclusive, bool fin, bool) {
    BeginOnStream(Frame::HEADERS, stream_id);
    if (has_priority) {
        AddNumber("priority", priority);
        AddNumber("parent", parent_stream_id);
        AddFlag("exclusive", exclusive);
    }
    AddFlag("fin", fin);
}

void FrameTextVisitor::OnPushPromiseFrame(SpdyStreamId stream_id, SpdyStreamId promised_stream_id, bool) {
    BeginOnStream(Frame::PUSH_PROMISE, stream_id);
    AddNumber("promised", promised_stream_id);
}

void FrameTextVisitor::OnRstStreamFrame(SpdyStreamId stream_id, SpdyRstStreamStatus status) {
    BeginOnStream(Frame::RST_STREAM, stream_id);
    text_.append(" status=").append(NameOf(kRstStreamNames, status));
}

void FrameTextVisitor::OnGoAwayFrame(SpdyStreamId last_accepted_stream_id, SpdyGoAwayStatus status) {
    Begin(Frame::GOAWAY);
    AddNumber("last", last_accepted_stream_id);
    text_.append(" status=").append(NameOf(kGoAwayNames, status));
}

bool FrameTextVisitor::OnOpaqueData(std::string_view data) {
    if (!data.empty()) {
        data_ += data;
        return true;
    }
    EndData();
    return true;
}

void FrameTextVisitor::OnSettingsFrameStart(bool clear_persisted) {
    Begin(Frame::SETTINGS);
    AddFlag("clear", clear_persisted);
}

void FrameTextVisitor::OnSettingEntry(SpdySettingsId id, uint8_t flags, uint32_t value) {
    AddNumber(NameOf(kSettingNames, id), value);
    if (flags & SETTINGS_FLAG_PERSIST_VALUE) text_ += ",persist";
    if (flags & SETTINGS_FLAG_PERSISTED) text_ += ",persisted";
}

void FrameTextVisitor::OnSettingsAckFrame() {
    Begin(Frame::SETTINGS);
    AddFlag("ack", true);
    EndLine();
}

void FrameTextVisitor::OnSettingsFrameEnd() { EndLine(); }

void FrameTextVisitor::OnPingFrame(uint64_t id, bool is_ack) {
    Begin(Frame::PING);
    AddNumber("id", id);
    AddFlag("ack", is_ack);
    EndLine();
}

void FrameTextVisitor::OnWindowUpdateFrame(SpdyStreamId stream_id, uint32_t delta) {
    BeginOnStream(Frame::WINDOW_UPDATE, stream_id);
    AddNumber("delta", delta);
    EndLine();
}

void FrameTextVisitor::OnBlockedFrame(SpdyStreamId stream_id) {
    BeginOnStream(Frame::BLOCKED, stream_id);
    EndLine();
}

void FrameTextVisitor::OnAltSvcFrame(SpdyStreamId stream_id, std::string_view origin, const std::vector<AltSvcEntry>& alternatives) {
    BeginOnStream(Frame::ALTSVC, stream_id);
    text_ += " origin=" + Escaped(origin, " ") + " value=" + Escaped(SerializeAltSvcValue(alternatives), " ") + "\n";
}

void FrameTextVisitor::OnPriorityFrame(SpdyStreamId stream_id, SpdyStreamId parent, uint8_t weight, bool exclusive) {
    BeginOnStream(Frame::PRIORITY, stream_id);
    AddNumber("parent", parent);
    AddNumber("weight", weight);
    AddFlag("exclusive", exclusive);
    EndLine();
}

bool FrameTextVisitor::OnUnknownFrame(SpdyStreamId stream_id, int wire_type) {
    text_ += "# unknown frame of type " + std::to_string(wire_type) + " on stream " + std::to_string(stream_id) + "\n";
    return true;
}

// Text to frames

namespace {

/// The words behind a frame's name. Each must be asked for, or the line has a word that the frame doesn't know.
class Attributes {
public:
    explicit Attributes(std::string_view line) {
        while (!line.empty()) {
            const std::string_view word = line.substr(0, line.find(' '));
            line.remove_prefix(std::min(word.size() + 1, line.size()));
            const size_t equals = std::min(word.find('='), word.size());
            if (!word.empty()) words_[std::string(word.substr(0, equals))] = word.substr(std::min(equals + 1, word.size()));
        }
    }
    std::optional<std::string> Text(std::string_view name) {
        const auto found = words_.find(name);
        if (found == words_.end()) return std::nullopt;
        return Unescaped(words_.extract(found).mapped());
    }
    bool Flag(std::string_view name) { return Text(name).has_value(); }
    template <class Number>
    bool Get(std::string_view name, Number* number) {
        const std::optional<std::string> text = Text(name);
        if (!text) return false;
        const char* end = text->data() + text->size();
        const auto [stopped, error] = std::from_chars(text->data(), end, *number);
        bad_ = bad_ || error != std::errc() || stopped != end;
        return true;
    }
    template <class Type>
    void GetNamed(std::span<const Name> names, Type* value) {
        const auto found = ValueOf<Type>(names, Text("status").value_or(""));
        if (found)
            *value = *found;
        else
            bad_ = true;
    }
    void GetSettings(SpdySettingsRecord* record) {
        for (const Name& name : kSettingNames) {
            std::optional<std::string> text = Text(name.text);
            if (!text) continue;
            const std::string flags = text->substr(std::min(text->find(','), text->size()));
            words_.emplace("value", text->substr(0, text->size() - flags.size()));
            uint32_t value = 0;
            Get("value", &value);
            const bool both = flags == ",persist,persisted";
            bad_ = bad_ || !(both || flags.empty() || flags == ",persist" || flags == ",persisted");
            record->AddSetting(SpdySettingsId(name.value), both || flags == ",persist", both || flags == ",persisted", value);
        }
    }
    bool AllUnderstood() const { return !bad_ && words_.empty(); }

private:
    std::map<std::string, std::string, std::less<>> words_;
    bool bad_ = false;
};

template <class Record>
void GetPadding(Attributes* attributes, Record* record) {
    record->padded = attributes->Get("padding", &record->padding_length);
}

SpdySerializedFrame FrameFromText(Frame type, Attributes* attributes, const SpdyHeaderBlock& headers, SpdyFramer* framer) {
    SpdyStreamId stream_id = 0;
    attributes->Get("stream", &stream_id);
    const std::string data = attributes->Text("data").value_or("");
    const auto serialize = [&](auto& record) {
        record.stream_id = stream_id;
        return attributes->AllUnderstood() ? framer->SerializeFrame(record) : SpdySerializedFrame();
    };
    const auto serialize_block = [&](auto& record) {
        record.header_block = headers;
        record.fin = attributes->Flag("fin");
        return serialize(record);
    };
    const bool http2 = framer->protocol_version() == HTTP2;
    switch (type) {
        case Frame::DATA: {
            SpdyDataRecord record;
            record.fin = attributes->Flag("fin");
            record.data = data;
            GetPadding(attributes, &record);
            return serialize(record);
        }
        case Frame::SYN_STREAM: {
            SpdySynStreamRecord record;
            attributes->Get("associated", &record.associated_to_stream_id);
            attributes->Get("priority", &record.priority);
            record.unidirectional = attributes->Flag("unidirectional");
            return http2 ? SpdySerializedFrame() : serialize_block(record);
        }
        case Frame::SYN_REPLY: {
            SpdySynReplyRecord record;
            return http2 ? SpdySerializedFrame() : serialize_block(record);
        }
        case Frame::HEADERS: {
            SpdyHeadersRecord record;
            record.has_priority = attributes->Get("priority", &record.priority);
            attributes->Get("parent", &record.parent_stream_id);
            record.exclusive = attributes->Flag("exclusive");
            GetPadding(attributes, &record);
            return serialize_block(record);
        }
        case Frame::PUSH_PROMISE: {
            SpdyPushPromiseRecord record;
            attributes->Get("promised", &record.promised_stream_id);
            GetPadding(attributes, &record);
            return http2 ? serialize_block(record) : SpdySerializedFrame();
        }
        case Frame::RST_STREAM: {
            SpdyRstStreamRecord record;
            attributes->GetNamed(kRstStreamNames, &record.status);
            record.description = data;
            return serialize(record);
        }
        case Frame::GOAWAY: {
            SpdyGoAwayRecord record;
            attributes->Get("last", &record.last_good_stream_id);
            attributes->GetNamed(kGoAwayNames, &record.status);
            record.description = data;
            return serialize(record);
        }
        case Frame::SETTINGS: {
            SpdySettingsRecord record;
            record.clear_settings = attributes->Flag("clear");
            record.is_ack = attributes->Flag("ack");
            attributes->GetSettings(&record);
            return serialize(record);
        }
        case Frame::PING: {
            SpdyPingRecord record;
            attributes->Get("id", &record.id);
            record.is_ack = attributes->Flag("ack");
            return serialize(record);
        }
        case Frame::WINDOW_UPDATE: {
            SpdyWindowUpdateRecord record;
            attributes->Get("delta", &record.delta);
            return serialize(record);
        }
        case Frame::PRIORITY: {
            SpdyPriorityRecord record;
            attributes->Get("parent", &record.parent_stream_id);
            attributes->Get("weight", &record.weight);
            record.exclusive = attributes->Flag("exclusive");
            return http2 ? serialize(record) : SpdySerializedFrame();
        }
        case Frame::BLOCKED: {
            SpdyBlockedRecord record;
            return http2 ? serialize(record) : SpdySerializedFrame();
        }
        case Frame::ALTSVC: {
            SpdyAltSvcRecord record;
            record.origin = attributes->Text("origin").value_or("");
            if (!http2 || !ParseAltSvcValue(attributes->Text("value").value_or(""), &record.alternatives)) return {};
            return serialize(record);
        }
        default:
            return {};
    }
}

std::string_view TakeLine(std::string_view* text) {
    const std::string_view line = text->substr(0, text->find('\n'));
    text->remove_prefix(std::min(line.size() + 1, text->size()));
    return line;
}

}  // namespace

bool FramesFromText(std::string_view text, SpdyFramer* framer, std::string* bytes, std::string* bad_line) {
    while (!text.empty()) {
        std::string_view line = TakeLine(&text);
        *bad_line = line;
        if (line.empty() || line.starts_with('#')) continue;
        const std::string_view name = line.substr(0, line.find(' '));
        const std::optional<Frame> type = ValueOf<Frame>(kFrameNames, name);
        if (!type) return false;
        SpdyHeaderBlock headers;
        while (text.starts_with(' ')) {
            const std::string_view header = TakeLine(&text);
            if (ParseHeaderLine(header, &headers)) continue;
            *bad_line = header;
            return false;
        }
        Attributes attributes(line.substr(name.size()));
        const SpdySerializedFrame frame = FrameFromText(*type, &attributes, headers, framer);
        if (frame.empty()) return false;
        *bytes += frame.bytes();
    }
    return true;
}

}  // namespace net
