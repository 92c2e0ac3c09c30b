/*
 * Translates the SPDY layer's shared enum values to and from wire numbers, and gives the frame
 * sizes that depend on the version. Frame types, settings and RST_STREAM statuses go through
 * constant tables, which two templates scan in opposite directions after the version has been
 * checked. GOAWAY statuses need no table, because their enum already has HTTP/2's numbers. The
 * rest converts priorities, packs the first word of a SETTINGS entry, copies bytes into a frame
 * and sends each record to its visitor method. Nothing here keeps state between calls.
 */
#include "net/spdy/spdy_protocol.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <optional>
#include <span>

#include "net/runtime/logging.h"

namespace net {
namespace {

constexpr int kNone = -1;

/// A word of ours and what the versions write for it.
struct WireCode {
    // A plain int, so that tables for three different enums can share one row type and one pair of
    // lookup templates.
    int value;
    int spdy;
    int http2;
};

template <class Type>
constexpr WireCode Code(Type value, int spdy, int http2) {
    return {int(value), spdy, http2};
}

// The enum's own numbers are not wire codes, so a cast can't replace this table: PING is 5 in the
// enum but 6 on the wire, and HEADERS is 8 in SPDY but 1 in HTTP/2. Codes must stay unique within
// a column, because Parse takes the first match. DATA has no SPDY code here; DataFrameType
// supplies its 0.
constexpr WireCode kFrameTypes[] = {
    Code(SpdyFrameType::DATA, kNone, 0),        Code(SpdyFrameType::SYN_STREAM, 1, kNone),   Code(SpdyFrameType::SYN_REPLY, 2, kNone),
    Code(SpdyFrameType::RST_STREAM, 3, 3),      Code(SpdyFrameType::SETTINGS, 4, 4),         Code(SpdyFrameType::PING, 6, 6),
    Code(SpdyFrameType::GOAWAY, 7, 7),          Code(SpdyFrameType::HEADERS, 8, 1),          Code(SpdyFrameType::WINDOW_UPDATE, 9, 8),
    Code(SpdyFrameType::CREDENTIAL, 10, kNone), Code(SpdyFrameType::PUSH_PROMISE, kNone, 5), Code(SpdyFrameType::CONTINUATION, kNone, 9),
    Code(SpdyFrameType::PRIORITY, kNone, 2),    Code(SpdyFrameType::BLOCKED, kNone, 11),     Code(SpdyFrameType::ALTSVC, kNone, 10),
};

constexpr WireCode kSettings[] = {
    Code(SpdySettingsId::UPLOAD_BANDWIDTH, 1, kNone),     Code(SpdySettingsId::DOWNLOAD_BANDWIDTH, 2, kNone),
    Code(SpdySettingsId::ROUND_TRIP_TIME, 3, kNone),      Code(SpdySettingsId::MAX_CONCURRENT_STREAMS, 4, 3),
    Code(SpdySettingsId::CURRENT_CWND, 5, kNone),         Code(SpdySettingsId::DOWNLOAD_RETRANS_RATE, 6, kNone),
    Code(SpdySettingsId::INITIAL_WINDOW_SIZE, 7, 4),      Code(SpdySettingsId::HEADER_TABLE_SIZE, kNone, 1),
    Code(SpdySettingsId::ENABLE_PUSH, kNone, 2),          Code(SpdySettingsId::MAX_FRAME_SIZE, kNone, 5),
    Code(SpdySettingsId::MAX_HEADER_LIST_SIZE, kNone, 6),
};

// INVALID has no row, so serializing a record whose status was left at its default logs an error
// and gives -1.
constexpr WireCode kRstStreamStatuses[] = {
    Code(SpdyRstStreamStatus::PROTOCOL_ERROR, 1, 1),
    Code(SpdyRstStreamStatus::INVALID_STREAM, 2, 5),
    Code(SpdyRstStreamStatus::REFUSED_STREAM, 3, 7),
    Code(SpdyRstStreamStatus::UNSUPPORTED_VERSION, 4, kNone),
    Code(SpdyRstStreamStatus::CANCEL, 5, 8),
    Code(SpdyRstStreamStatus::INTERNAL_ERROR, 6, 2),
    Code(SpdyRstStreamStatus::FLOW_CONTROL_ERROR, 7, 3),
    Code(SpdyRstStreamStatus::STREAM_IN_USE, 8, kNone),
    Code(SpdyRstStreamStatus::STREAM_ALREADY_CLOSED, 9, kNone),
    Code(SpdyRstStreamStatus::INVALID_CREDENTIALS, 10, kNone),
    Code(SpdyRstStreamStatus::FRAME_TOO_LARGE, 11, 6),
    Code(SpdyRstStreamStatus::CONNECT_ERROR, kNone, 10),
    Code(SpdyRstStreamStatus::ENHANCE_YOUR_CALM, kNone, 11),
    Code(SpdyRstStreamStatus::INADEQUATE_SECURITY, kNone, 12),
    Code(SpdyRstStreamStatus::HTTP_1_1_REQUIRED, kNone, 13),
};

// Guards the choices below that test only `version < HTTP2`: without it a number below 2 would
// pass for SPDY and one above 4 for HTTP/2.
bool IsKnown(SpdyMajorVersion version, const char* complaint = "Unhandled SPDY version ") {
    if (version >= SPDY2 && version <= HTTP2) return true;
    LogError(complaint + std::to_string(int(version)));
    return false;
}

// Both upper limits are inclusive and 0 is refused, so a caller for which 0 is a code must admit
// it separately. An unknown version is logged and counts as not valid.
bool IsWithin(SpdyMajorVersion version, int wire, int last_spdy, int last_http2) {
    return IsKnown(version) && wire >= 1 && wire <= (version < HTTP2 ? last_spdy : last_http2);
}

template <class Type>
Type Parse(std::span<const WireCode> codes, SpdyMajorVersion version, int wire, const char* complaint, Type otherwise) {
    if (!IsKnown(version)) return otherwise;
    for (const WireCode& code : codes) {
        // A wire value of -1 must not match, or it would find the first row that has no code for
        // this version. For example, 8 gives HEADERS in SPDY and WINDOW_UPDATE in HTTP/2.
        if (wire != kNone && (version < HTTP2 ? code.spdy : code.http2) == wire) return Type(code.value);
    }
    LogError(complaint + std::to_string(wire));
    return otherwise;
}

template <class Type>
int Serialize(std::span<const WireCode> codes, SpdyMajorVersion version, Type value, const char* complaint) {
    if (!IsKnown(version)) return kNone;
    for (const WireCode& code : codes) {
        const int wire = version < HTTP2 ? code.spdy : code.http2;
        // Skipping a row without a code lets the loop run out, so that the failure is logged.
        // Returning it here would give the same -1 silently.
        if (code.value == int(value) && wire != kNone) return wire;
    }
    LogError(complaint + std::to_string(int(value)));
    return kNone;
}

}  // namespace

// HTTP/2 numbers DATA as 0, which IsWithin refuses, so it is let in first.
bool SpdyProtocol::IsValidFrameType(SpdyMajorVersion version, int wire) {
    return (version == HTTP2 && wire == 0) || IsWithin(version, wire, 9, 11);
}

SpdyFrameType SpdyProtocol::ParseFrameType(SpdyMajorVersion version, int wire) {
    return Parse(kFrameTypes, version, wire, "Unhandled frame type ", SpdyFrameType::DATA);
}

int SpdyProtocol::SerializeFrameType(SpdyMajorVersion version, SpdyFrameType type) {
    return Serialize(kFrameTypes, version, type, "Serializing unhandled frame type ");
}

int SpdyProtocol::DataFrameType(SpdyMajorVersion version) {
    // Called only for its log entry; the result is 0 even for an unknown version.
    IsKnown(version);
    return 0;
}

// Both ranges are free of gaps in kSettings, so an id that passes here also has a row for
// ParseSettingId to find.
bool SpdyProtocol::IsValidSettingId(SpdyMajorVersion version, int wire) { return IsWithin(version, wire, 7, 6); }

SpdySettingsId SpdyProtocol::ParseSettingId(SpdyMajorVersion version, int wire) {
    return Parse(kSettings, version, wire, "Unhandled setting ID ", SpdySettingsId::UPLOAD_BANDWIDTH);
}

int SpdyProtocol::SerializeSettingId(SpdyMajorVersion version, SpdySettingsId id) {
    return Serialize(kSettings, version, id, "Serializing unhandled setting id ");
}

// Tests the range and not the table: HTTP/2's 4 passes, but has no row, so ParseRstStreamStatus
// logs it and gives PROTOCOL_ERROR.
bool SpdyProtocol::IsValidRstStreamStatus(SpdyMajorVersion version, int wire) { return IsWithin(version, wire, 11, 13); }

SpdyRstStreamStatus SpdyProtocol::ParseRstStreamStatus(SpdyMajorVersion version, int wire) {
    return Parse(kRstStreamStatuses, version, wire, "Invalid RST_STREAM status ", SpdyRstStreamStatus::PROTOCOL_ERROR);
}

int SpdyProtocol::SerializeRstStreamStatus(SpdyMajorVersion version, SpdyRstStreamStatus status) {
    return Serialize(kRstStreamStatuses, version, status, "Unhandled RST_STREAM status ");
}

// Our GOAWAY statuses are HTTP/2's codes. SPDY/3 only tells whether there was an error.

constexpr const char* kUnknownGoAwayVersion = "Unknown SpdyMajorVersion ";

// Has its own range test because 0, which IsWithin refuses, is a proper status here.
bool SpdyProtocol::IsValidGoAwayStatus(SpdyMajorVersion version, int wire) {
    return IsKnown(version, kUnknownGoAwayVersion) && wire >= 0 && wire <= (version < HTTP2 ? 1 : 13);
}

SpdyGoAwayStatus SpdyProtocol::ParseGoAwayStatus(SpdyMajorVersion version, int wire) {
    if (!IsKnown(version, kUnknownGoAwayVersion)) return SpdyGoAwayStatus::PROTOCOL_ERROR;
    // The cast relies on the enumerators running from 0 to 13 without gaps; renumbering them would
    // change what is read from the wire.
    if (wire >= 0 && wire <= (version < HTTP2 ? 2 : 13)) return SpdyGoAwayStatus(wire);
    LogError("Unhandled GOAWAY status " + std::to_string(wire));
    return SpdyGoAwayStatus::PROTOCOL_ERROR;
}

int SpdyProtocol::SerializeGoAwayStatus(SpdyMajorVersion version, SpdyGoAwayStatus status) {
    if (!IsKnown(version, kUnknownGoAwayVersion)) return kNone;
    if (status > SpdyGoAwayStatus::HTTP_1_1_REQUIRED) {
        LogError("Serializing unhandled GOAWAY status " + std::to_string(int(status)));
        return kNone;
    }
    // For SPDY the comparison itself becomes the code, 0 or 1. COMPRESSION_ERROR is thus sent as 1
    // in SPDY/3 but as 9 in HTTP/2.
    return version < HTTP2 ? status != SpdyGoAwayStatus::NO_ERROR : int(status);
}

// The fallback is itself a usable version, so a caller can't tell from the result that, say, 5 was
// refused.
SpdyMajorVersion SpdyProtocol::ParseMajorVersion(int number) {
    if (number >= SPDY2 && number <= HTTP2) return SpdyMajorVersion(number);
    LogError("Unsupported SPDY version number: " + std::to_string(number));
    return SPDY3;
}

int SpdyProtocol::SerializeMajorVersion(SpdyMajorVersion version) {
    return IsKnown(version, "Unsupported SPDY major version: ") ? version : kNone;
}

// An unknown version gives 0, which the sizes derived from this one then silently build on.
size_t SpdyProtocol::ControlFrameHeaderSize(SpdyMajorVersion version) {
    if (version >= SPDY2 && version <= HTTP2) return version < HTTP2 ? 8 : 9;
    LogError("Unhandled SPDY version.");
    return 0;
}

size_t SpdyProtocol::DataFrameHeaderSize(SpdyMajorVersion version) { return ControlFrameHeaderSize(version); }

size_t SpdyProtocol::FrameHeaderSize(bool is_data, SpdyMajorVersion version) {
    return is_data ? DataFrameHeaderSize(version) : ControlFrameHeaderSize(version);
}

// Comes to 8 + 10 = 18 bytes for SPDY and 9 + 5 = 14 for HTTP/2.
size_t SpdyProtocol::MinimumSynStreamSize(SpdyMajorVersion version) { return ControlFrameHeaderSize(version) + (version < HTTP2 ? 10 : 5); }

size_t SpdyProtocol::MaxFrameSize(SpdyMajorVersion version) { return version < HTTP2 ? 0xFFFFFF + 8 : 16384 + 9; }

// The header cancels out, leaving 16,777,215 bytes for SPDY and 16,384 for HTTP/2.
size_t SpdyProtocol::MaxPayloadSize(SpdyMajorVersion version) { return MaxFrameSize(version) - DataFrameHeaderSize(version); }

size_t SpdyProtocol::SettingEntrySize(SpdyMajorVersion version) { return version < HTTP2 ? 8 : 6; }

SpdyMajorVersion SpdyVersionForNextProtocol(int next_protocol) {
    switch (next_protocol) {
        case 101:  // "spdy/3"
        case 102:  // "spdy/3.1"
            return SPDY3;
        case 103:  // "h2-14"
        case 107:  // "h2"
            return HTTP2;
        // Also takes 100, "spdy/2", and logs nothing for numbers it doesn't know.
        default:
            return SPDY2;
    }
}

// About 36.56. The extra 0.9 keeps the top product, 7 times this, clear of 255 despite float
// rounding, so that it truncates to 255 and still fits a byte.
constexpr float kWeightsPerPriority = 255.9f / 7;

// Truncation undoes PriorityToHttp2Weight for each priority from 0 to 7: priority 1 becomes weight
// 219, and 7 - 219 / 36.56 is about 1.01, which gives 1 again. Only weight 0 gives priority 7;
// weights 1 to 36 give 6.
uint8_t Http2WeightToPriority(uint8_t weight) { return uint8_t(7 - weight / kWeightsPerPriority); }

// Priorities above 7 are treated as 7 and give weight 0. Without the limit the product would be
// negative, and converting that to uint8_t is undefined.
uint8_t PriorityToHttp2Weight(uint8_t priority) { return uint8_t((7 - std::min<int>(priority, 7)) * kWeightsPerPriority); }

// Swaps the four bytes end for end. It is its own inverse, so Parse and Serialize can both use it.
static uint32_t Reverse(uint32_t word) { return word << 24 | (word & 0xFF00) << 8 | (word >> 8 & 0xFF00) | word >> 24; }

SpdySettingWireId SpdySettingWireId::Make(uint8_t flags, uint32_t id) {
    if (id > 0x1000000) LogError("SPDY setting ID too large: " + std::to_string(id));
    // Cuts the id to 24 bits even after logging, so 0x1000005 is kept as 5. Higher bits would run
    // into the flags in Serialize.
    return {flags, id & 0xFFFFFF};
}

SpdySettingWireId SpdySettingWireId::Parse(SpdyMajorVersion version, uint32_t word) {
    // Must come before the split. With flags 1 and id 4, SPDY/2 has the word 0x04000001, which
    // turns into 0x01000004, the layout that later SPDY uses.
    if (version == SPDY2) word = Reverse(word);
    return {uint8_t(word >> 24), word & 0xFFFFFF};
}

uint32_t SpdySettingWireId::Serialize(SpdyMajorVersion version) const {
    // Doesn't mask the id, so whoever fills in the struct without Make must keep it within 24
    // bits.
    const uint32_t word = uint32_t(flags) << 24 | id;
    return version == SPDY2 ? Reverse(word) : word;
}

// Takes a copy, so the frame stays valid after the viewed bytes are gone.
SpdySerializedFrame::SpdySerializedFrame(std::string_view bytes) : data_(new char[bytes.size()]), size_(bytes.size()) {
    std::copy(bytes.begin(), bytes.end(), data_.get());
}

// Each override passes itself under its concrete type, so a framer holding only a SpdyFrameRecord
// reaches the right method without a cast. The visitor must not be null. A new kind of record
// needs its own Visit here and a method in SpdyFrameRecordVisitor, which every concrete visitor
// must then implement.
void SpdyDataRecord::Visit(SpdyFrameRecordVisitor* visitor) const { visitor->VisitData(*this); }
void SpdySynStreamRecord::Visit(SpdyFrameRecordVisitor* visitor) const { visitor->VisitSynStream(*this); }
void SpdySynReplyRecord::Visit(SpdyFrameRecordVisitor* visitor) const { visitor->VisitSynReply(*this); }
void SpdyHeadersRecord::Visit(SpdyFrameRecordVisitor* visitor) const { visitor->VisitHeaders(*this); }
void SpdyPushPromiseRecord::Visit(SpdyFrameRecordVisitor* visitor) const { visitor->VisitPushPromise(*this); }
void SpdyContinuationRecord::Visit(SpdyFrameRecordVisitor* visitor) const { visitor->VisitContinuation(*this); }
void SpdyRstStreamRecord::Visit(SpdyFrameRecordVisitor* visitor) const { visitor->VisitRstStream(*this); }
void SpdySettingsRecord::Visit(SpdyFrameRecordVisitor* visitor) const { visitor->VisitSettings(*this); }
void SpdyPingRecord::Visit(SpdyFrameRecordVisitor* visitor) const { visitor->VisitPing(*this); }
void SpdyGoAwayRecord::Visit(SpdyFrameRecordVisitor* visitor) const { visitor->VisitGoAway(*this); }
void SpdyWindowUpdateRecord::Visit(SpdyFrameRecordVisitor* visitor) const { visitor->VisitWindowUpdate(*this); }
void SpdyPriorityRecord::Visit(SpdyFrameRecordVisitor* visitor) const { visitor->VisitPriority(*this); }
void SpdyBlockedRecord::Visit(SpdyFrameRecordVisitor* visitor) const { visitor->VisitBlocked(*this); }
void SpdyAltSvcRecord::Visit(SpdyFrameRecordVisitor* visitor) const { visitor->VisitAltSvc(*this); }

}  // namespace net
