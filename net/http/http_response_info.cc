/*
 * Turns a response's facts into a record for the cache and back, and computes the digest that ties
 * a stored response to the request headers it depends on. A record opens with a number that holds
 * the format version and a bit for each optional part; then come the times, the headers, the TLS
 * facts, the digest, the address and the protocol. The fields carry no names, so writing and
 * reading must go through them in the same order under the same bits. A new field needs both sides
 * changed together.
 */
#include "net/http/http_response_info.h"

#include <algorithm>

#include "platform/system/security.h"

namespace net {

// The low eight bits of the first field hold the version, so the flags start at 0x100. In 0x503
// the version is 3 and the flags are 0x500.
constexpr int32_t kVersion = 3, kVersionBits = 0xFF;

// What the first field of a stored record says about the others.
enum StoredResponseFlags : int32_t {
    // Stored records contain these bits, so a value can't be given another meaning without
    // misreading them.
    kHasCertificate = 0x100,
    kHasSecurityBits = 0x200,
    kHasCertStatus = 0x400,
    kHasVaryData = 0x800,
    kIsTruncated = 0x1000,
    kOverSpdy = 0x2000,
    kProtocolNegotiated = 0x4000,
    kThroughProxy = 0x8000,
    kHasConnectionStatus = 0x10000,
    kHasNegotiatedProtocol = 0x20000,
    kHasConnectionKind = 0x40000,
    kSentHttpAuth = 0x80000,
    kHasCertificateTimestamps = 0x100000,
    kPrefetchedUnused = 0x200000,
};

// Facts that are nothing but their bit, with no field later in the record. Writing and reading
// both walk this table, so one more row is enough to store another bool.
constexpr std::pair<int32_t, bool HttpResponseInfo::*> kStoredFacts[] = {
    {kOverSpdy, &HttpResponseInfo::over_spdy},
    {kProtocolNegotiated, &HttpResponseInfo::protocol_negotiated},
    {kThroughProxy, &HttpResponseInfo::through_proxy},
    {kSentHttpAuth, &HttpResponseInfo::sent_http_auth},
    {kPrefetchedUnused, &HttpResponseInfo::prefetched_unused},
};

// SPDY 3 and 3.1 share one kind. A protocol without a case, such as HTTP/1.1, gives `kUnknown`,
// which `Persist` leaves out of the record.
ConnectionKind ConnectionKindFromProtocol(NextProtocol protocol) {
    switch (protocol) {
        case kProtocolSPDY2:
            return ConnectionKind::kSPDY2;
        case kProtocolSPDY3:
        case kProtocolSPDY31:
            return ConnectionKind::kSPDY3;
        case kProtocolHTTP2Draft14:
            return ConnectionKind::kHTTP2Draft14;
        case kProtocolHTTP2:
            return ConnectionKind::kHTTP2;
        case kProtocolQUIC1SPDY3:
            return ConnectionKind::kQUIC1SPDY3;
        default:
            return ConnectionKind::kUnknown;
    }
}

// Decides which parts `WriteSSLInfo` writes. The certificate's status goes along even when it is
// 0, whereas security bits of -1, a connection status of 0 and an empty list of timestamps take no
// room; the reader then leaves those fields as they were.
static int32_t FlagsOfSSLInfo(const SSLInfo& info) {
    if (!info.is_valid()) return 0;
    int32_t flags = kHasCertificate | kHasCertStatus;
    if (info.security_bits != -1) flags |= kHasSecurityBits;
    if (info.connection_status != 0) flags |= kHasConnectionStatus;
    if (!info.signed_certificate_timestamps.empty()) flags |= kHasCertificateTimestamps;
    return flags;
}

// The flags must come from `FlagsOfSSLInfo` for the same info, because the certificate is used
// here without another look. The number of timestamps precedes them, so that the reader knows
// where they end.
static void WriteSSLInfo(int32_t flags, const SSLInfo& info, Pickle& pickle) {
    if (flags & kHasCertificate) info.cert->WriteToPickle(pickle);
    if (flags & kHasCertStatus) pickle.WriteUInt32(info.cert_status);
    if (flags & kHasSecurityBits) pickle.WriteInt(info.security_bits);
    if (flags & kHasConnectionStatus) pickle.WriteInt(info.connection_status);
    if (!(flags & kHasCertificateTimestamps)) return;
    pickle.WriteInt(int32_t(info.signed_certificate_timestamps.size()));
    for (const auto& [timestamp, status] : info.signed_certificate_timestamps) {
        timestamp->WriteToPickle(pickle);
        pickle.WriteUInt16(status);
    }
}

static bool ReadSSLInfo(int32_t flags, PickleReader& reader, SSLInfo& info) {
    if (flags & kHasCertificate) {
        // The layout of the certificate follows from the record's version: version 1 has layout 0,
        // version 3 has layout 2. `InitFromPickle` has checked the range before, so nothing
        // outside 0 to 2 gets here.
        info.cert = X509Certificate::CreateFromPickle(reader, X509Certificate::PickleLayout((flags & kVersionBits) - 1));
        if (!info.cert) return false;
    }
    // The & binds more tightly than the &&, so a field is read just when its bit is set, and a
    // missing bit is no failure.
    if (flags & kHasCertStatus && !reader.ReadUInt32(info.cert_status)) return false;
    if (flags & kHasSecurityBits && !reader.ReadInt(info.security_bits)) return false;
    if (flags & kHasConnectionStatus && !reader.ReadInt(info.connection_status)) return false;
    int32_t timestamps = 0;
    if (flags & kHasCertificateTimestamps && !reader.ReadInt(timestamps)) return false;
    // No memory is reserved from the stored count. One that is too large ends at a failed read,
    // and a negative one is taken as an empty list.
    for (; timestamps > 0; --timestamps) {
        uint16_t status = 0;
        const SignedCertificateTimestampRef timestamp = SignedCertificateTimestamp::ReadFromPickle(reader);
        if (!timestamp || !reader.ReadUInt16(status)) return false;
        info.signed_certificate_timestamps.push_back({timestamp, SCTVerifyStatus(status)});
    }
    return true;
}

// `headers` must be set. The flags are complete before anything is written, since they come first
// and the reader decides by them what follows.
void HttpResponseInfo::Persist(Pickle& pickle, bool skip_transient_headers, bool is_truncated) const {
    int32_t flags = kVersion | FlagsOfSSLInfo(ssl_info);
    for (const auto& [flag, fact] : kStoredFacts)
        if (this->*fact) flags |= flag;
    if (vary_data.is_valid()) flags |= kHasVaryData;
    if (is_truncated) flags |= kIsTruncated;
    // This bit follows `protocol_negotiated`, not the name itself: a name without that fact isn't
    // stored, and an empty one with it is.
    if (protocol_negotiated) flags |= kHasNegotiatedProtocol;
    if (connection_kind != ConnectionKind::kUnknown) flags |= kHasConnectionKind;

    pickle.WriteInt(flags);
    pickle.WriteInt64(request_time.InMicroseconds());
    pickle.WriteInt64(response_time.InMicroseconds());
    headers->SaveToPickle(pickle, skip_transient_headers ? HttpResponseHeaders::kPersistSansTransient : HttpResponseHeaders::kPersistRaw);
    WriteSSLInfo(flags, ssl_info, pickle);
    if (flags & kHasVaryData) vary_data.WriteDigest(pickle);
    // The address has no bit of its own and is written even when empty. From version 2 on the
    // reader insists on it.
    pickle.WriteString(socket_address.host);
    pickle.WriteUInt16(socket_address.port);
    if (flags & kHasNegotiatedProtocol) pickle.WriteString(negotiated_protocol);
    if (flags & kHasConnectionKind) pickle.WriteInt(int32_t(connection_kind));
}

// Fields are set as they are read, so a failure halfway leaves the object partly filled. Parts
// that the record doesn't have keep their earlier values, which is why it should be called on a
// new object.
bool HttpResponseInfo::InitFromPickle(const Pickle& pickle, bool& is_truncated) {
    PickleReader reader(pickle);
    int32_t flags = 0;
    int64_t requested = 0, responded = 0;
    if (!reader.ReadInt(flags) || !reader.ReadInt64(requested) || !reader.ReadInt64(responded)) return false;
    const int32_t version = flags & kVersionBits;
    // Versions 1 to 3 are accepted. A newer one may order its fields differently, so it is refused
    // before the rest is interpreted.
    if (version < 1 || version > kVersion) return false;
    request_time = Time::FromMicroseconds(requested);
    response_time = Time::FromMicroseconds(responded);
    from_cache = true;
    if (!HttpResponseHeaders::LoadFromPickle(reader, headers) || !ReadSSLInfo(flags, reader, ssl_info)) return false;

    if (flags & kHasVaryData && !vary_data.ReadDigest(reader)) return false;
    if (reader.ReadString(socket_address.host)) {
        if (!reader.ReadUInt16(socket_address.port)) return false;
    } else if (version > 1) {  // the first ones had no address
        return false;
    }
    if (flags & kHasNegotiatedProtocol && !reader.ReadString(negotiated_protocol)) return false;
    if (flags & kHasConnectionKind) {
        int32_t kind = 0;
        if (!reader.ReadInt(kind)) return false;
        // A number outside 1 to 7 is skipped without refusing the record. It has been read all the
        // same, and the kind stays what it was.
        if (kind >= int32_t(ConnectionKind::kHTTP1) && kind <= int32_t(ConnectionKind::kOther)) connection_kind = ConnectionKind(kind);
    }
    // Reached once all reads have succeeded, so after a failure `is_truncated` still has the
    // caller's value.
    for (const auto& [flag, fact] : kStoredFacts) this->*fact = flags & flag;
    is_truncated = flags & kIsTruncated;
    return true;
}

// Strings together the values of the named request headers, each followed by a line break, and
// hashes the result: "Vary: Accept-Language" and a request for "de" give "de\n". The names needn't
// be included, because they come from the response, which is the same one when `DigestMatches`
// computes it again.
bool HttpVaryData::ComputeDigest(const HttpRequestInfo& request, const HttpResponseHeaders& response) {
    // Cleared first, so that each early return leaves the digest invalid, even if an earlier call
    // had made it valid.
    is_valid_ = false;
    std::string text, name;
    const auto add_request_header = [&](std::string_view header) {
        std::string value;
        request.extra_headers.FindHeaderValue(header, value);
        text += value + '\n';
    };
    for (size_t iterator = 0; response.NextHeaderValue(iterator, "vary", name);) {
        if (name == "*") return false;
        add_request_header(name);
    }
    // Where a redirect leads often depends on who asks, though few servers say so.
    if (response.IsRedirect(nullptr)) add_request_header("cookie");
    // Even an empty value adds its line break, so an empty text means that no header was named at
    // all.
    if (text.empty()) return false;
    dulm::md5(text).copy(digest_.data(), digest_.size());
    is_valid_ = true;
    return true;
}

// Computes the digest anew in a separate object, so the stored one stays unchanged. If the stored
// response yields no digest for this request, nothing matches.
bool HttpVaryData::DigestMatches(const HttpRequestInfo& request, const HttpResponseHeaders& cached_response) const {
    HttpVaryData fresh;
    return fresh.ComputeDigest(request, cached_response) && fresh.digest_ == digest_;
}

// Exactly 16 bytes are taken, the size `WriteDigest` writes, as no length is stored with them. The
// digest becomes valid by being read.
bool HttpVaryData::ReadDigest(PickleReader& reader) {
    std::string_view bytes;
    is_valid_ = reader.ReadBytes(int64_t(digest_.size()), bytes);
    if (is_valid_) bytes.copy(digest_.data(), digest_.size());
    return is_valid_;
}

// Doesn't ask whether the digest is valid; `Persist` does so before it sets the bit and calls
// this.
void HttpVaryData::WriteDigest(Pickle& pickle) const { pickle.WriteBytes({digest_.data(), digest_.size()}); }

}  // namespace net
