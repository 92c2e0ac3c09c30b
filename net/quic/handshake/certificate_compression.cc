/*
 * Rebuilds a server's certificate chain from a short form, in which known certificates are named
 * by hash or index and the others travel in one zlib stream. DecompressChain reads the whole list
 * of entries first, because the certificates found there, with the common substrings, make up the
 * dictionary for that stream. MatchCert turns a certificate into a set's hash and an index, and
 * GetCert turns these back. The caller gets a chain only after every check has passed.
 */
#include "net/quic/handshake/certificate_compression.h"

#include <zlib.h>

#include <algorithm>
#include <optional>

#include "net/quic/crypto/fnv_hash.h"
#include "net/quic/wire/quic_data_reader.h"
#include "net/quic/wire/quic_data_writer.h"

namespace net {

// MatchCert's binary search needs this order. It also makes an index mean the same certificate at
// both ends, in whatever order each one listed them.
static std::vector<std::string> SortedTexts(std::vector<std::string> texts) {
    std::sort(texts.begin(), texts.end());
    return texts;
}

CommonCertSets::CommonCertSets(uint64_t set_hash, std::vector<std::string> certificates, std::string substrings)
    : set_hash_(set_hash), certificates_(SortedTexts(std::move(certificates))), substrings_(std::move(substrings)) {}

std::string CommonCertSets::GetCommonHashes() const { return LittleEndianBytes(set_hash_); }

// The view points into certificates_, so it must not outlive this object.
std::string_view CommonCertSets::GetCert(uint64_t set_hash, uint32_t index) const {
    return set_hash == set_hash_ && index < certificates_.size() ? certificates_[index] : std::string_view();
}

// The peer's hashes stand in a row, 8 bytes each: 16 bytes are two sets, and 12 bytes match
// nothing. The outputs are written only on success.
bool CommonCertSets::MatchCert(std::string_view certificate, std::string_view peer_hashes, uint64_t* set_hash, uint32_t* index) const {
    if (peer_hashes.size() % 8 != 0) return false;
    for (; !peer_hashes.empty(); peer_hashes.remove_prefix(8)) {
        if (!peer_hashes.starts_with(GetCommonHashes())) continue;
        const auto found = std::lower_bound(certificates_.begin(), certificates_.end(), certificate);
        // lower_bound gives the first certificate that is not less, which may be a different one,
        // so equality has to be checked as well.
        if (found == certificates_.end() || *found != certificate) continue;
        *set_hash = set_hash_;
        *index = uint32_t(found - certificates_.begin());
        return true;
    }
    return false;
}

std::string CertCompressor::ZlibDictForEntries(const std::vector<std::string>& known, const CommonCertSets* common_sets) {
    std::string dictionary;  // what is more likely to help stands at its end
    // Goes backwards, so that the first certificate ends up nearest the end: known A and B with
    // substrings S give B, A, S. The order is part of the format, since another dictionary than
    // the sender's does not fit the stream. Empty entries add nothing.
    for (auto certificate = known.rbegin(); certificate != known.rend(); ++certificate) dictionary += *certificate;
    if (common_sets) dictionary += common_sets->substrings();
    return dictionary;
}

/// The input must end where the output is full.
static std::optional<std::string> Inflate(std::string_view input, size_t size, const std::string& dictionary) {
    z_stream stream{};
    if (inflateInit(&stream) != Z_OK) return std::nullopt;
    // Frees zlib's state on each return from here on.
    const std::unique_ptr<z_stream, decltype(&inflateEnd)> ending(&stream, inflateEnd);
    std::string output(size, '\0');
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(input.data()));
    stream.avail_in = uInt(input.size());
    stream.next_out = reinterpret_cast<Bytef*>(output.data());
    stream.avail_out = uInt(output.size());
    // The output has room for the full stated size, so one call with Z_FINISH can do it all.
    int result = inflate(&stream, Z_FINISH);
    // zlib asks for the dictionary only if the stream was made with one; otherwise the first call
    // has already finished. A dictionary with the wrong checksum is refused.
    if (result == Z_NEED_DICT) {
        if (inflateSetDictionary(&stream, reinterpret_cast<const Bytef*>(dictionary.data()), uInt(dictionary.size())) != Z_OK)
            return std::nullopt;
        result = inflate(&stream, Z_FINISH);
    }
    // A stated size of 500 for 480 actual bytes leaves avail_out at 20 and fails, as do bytes
    // after the end of the stream.
    if (result != Z_STREAM_END || stream.avail_in != 0 || stream.avail_out != 0) return std::nullopt;
    return output;
}

bool CertCompressor::DecompressChain(std::string_view compressed, const std::vector<std::string>& cached_certificates,
                                     const CommonCertSets* common_sets, std::vector<std::string>* chain) {
    enum EntryType : uint8_t { kEnd, kCompressed, kCached, kCommon };
    chain->clear();
    std::vector<std::string> found;
    size_t known_size = 0;
    QuicDataReader reader(compressed);
    for (;;) {
        uint8_t type;
        if (!reader.ReadU8(&type)) return false;
        if (type == kEnd) break;
        uint64_t hash;
        if (type == kCompressed) {
            // An empty string holds the place in the chain until the second pass fills it.
            found.emplace_back();
        } else if (type == kCached) {
            if (!reader.ReadU64(&hash)) return false;
            const auto cached = std::find_if(cached_certificates.begin(), cached_certificates.end(),
                                             [hash](const std::string& certificate) { return Fnv1a64(certificate) == hash; });
            if (cached == cached_certificates.end()) return false;
            found.push_back(*cached);
        } else if (type == kCommon) {
            uint32_t index;
            if (!common_sets || !reader.ReadU64(&hash) || !reader.ReadU32(&index)) return false;
            found.emplace_back(common_sets->GetCert(hash, index));
            // Must fail here, or the second pass would take the empty entry for a compressed one.
            if (found.back().empty()) return false;
        } else {
            return false;
        }
        known_size += found.back().size();
        // Checked with each entry, so a long list is given up early: the 101st certificate fails.
        // Places held for compressed ones count towards the length but add no bytes.
        if (found.size() > kMaxChainLength || known_size > kMaxUncompressedSize) return false;
    }

    std::string uncompressed;
    if (!reader.AtEnd()) {
        uint32_t size;
        // The limit comes before Inflate, which allocates this many bytes at once.
        if (!reader.ReadU32(&size) || size > kMaxUncompressedSize) return false;
        auto inflated = Inflate(reader.ReadRest(), size, ZlibDictForEntries(found, common_sets));
        if (!inflated) return false;
        uncompressed = std::move(*inflated);
    }
    QuicDataReader others(uncompressed);
    // Fills the held places in order, each from a 4-byte length and that many bytes. Without a
    // compressed part there is nothing to read, so a held place fails here.
    for (std::string& certificate : found) {
        if (!certificate.empty()) continue;
        uint32_t size;
        std::string_view bytes;
        if (!others.ReadU32(&size) || !others.ReadView(&bytes, size)) return false;
        certificate = bytes;
    }
    // More certificates than held places are an error, too.
    if (!others.AtEnd()) return false;
    *chain = std::move(found);
    return true;
}

}  // namespace net
