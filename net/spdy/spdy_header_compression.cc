/*
 * Packs SPDY header blocks with zlib, and unpacks them, using a dictionary that both ends know.
 * The compressor weaves two deflate streams into one output: the standard stream matches against
 * history, while the secret stream only Huffman-codes values that nobody should be able to guess
 * from sizes. Compress sends each piece through WriteZ, which picks the stream, and BecomeStandard
 * leads back from a run of secrets. The receiver sees a single zlib stream. History lasts from
 * block to block, so blocks must be unpacked in the order in which they were packed.
 */
#include "net/spdy/spdy_header_compression.h"

#include <iterator>

#include "net/runtime/logging.h"
#include "net/spdy/spdy_frame_builder.h"

namespace net {
namespace {

// What both ends know before the first header block. Each version has its own.
// clang-format off
constexpr std::string_view kSpdy2Dictionary(
    "optionsgetheadpostputdeletetraceacceptaccept-charsetaccept-encodingaccept-languageauthorizationexpectfromhostif-modi"
    "fied-sinceif-matchif-none-matchif-rangeif-unmodifiedsincemax-forwardsproxy-authorizationrangerefererteuser-agent1001"
    "01200201202203204205206300301302303304305306307400401402403404405406407408409410411412413414415416417500501502503504"
    "505accept-rangesageetaglocationproxy-authenticatepublicretry-afterservervarywarningwww-authenticateallowcontent-base"
    "content-encodingcache-controlconnectiondatetrailertransfer-encodingupgradeviawarningcontent-languagecontent-lengthco"
    "ntent-locationcontent-md5content-rangecontent-typeetagexpireslast-modifiedset-cookieMondayTuesdayWednesdayThursdayFr"
    "idaySaturdaySundayJanFebMarAprMayJunJulAugSepOctNovDecchunkedtext/htmlimage/pngimage/jpgimage/gifapplication/xmlappl"
    "ication/xhtmltext/plainpublicmax-agecharset=iso-8859-1utf-8gzipdeflateHTTP/1.1statusversionurl\0", 907);

/// SPDY/3 begins with these words, each behind its length in four bytes.
constexpr std::string_view kSpdy3Words[] = {
    "options", "head", "post", "put", "delete", "trace", "accept", "accept-charset", "accept-encoding",
    "accept-language", "accept-ranges", "age", "allow", "authorization", "cache-control", "connection", "content-base",
    "content-encoding", "content-language", "content-length", "content-location", "content-md5", "content-range",
    "content-type", "date", "etag", "expect", "expires", "from", "host", "if-match", "if-modified-since",
    "if-none-match", "if-range", "if-unmodified-since", "last-modified", "location", "max-forwards", "pragma",
    "proxy-authenticate", "proxy-authorization", "range", "referer", "retry-after", "server", "te", "trailer",
    "transfer-encoding", "upgrade", "user-agent", "vary", "via", "warning", "www-authenticate", "method", "get",
    "status", "200 OK", "version", "HTTP/1.1", "url", "public", "set-cookie", "keep-alive", "origin",
};

constexpr std::string_view kSpdy3Text =
    "100101201202205206300302303304305306307402405406407408409410411412413414415416417502504505203 Non-Authoritative Info"
    "rmation204 No Content301 Moved Permanently400 Bad Request401 Unauthorized403 Forbidden404 Not Found500 Internal Serv"
    "er Error501 Not Implemented503 Service UnavailableJan Feb Mar Apr May Jun Jul Aug Sept Oct Nov Dec 00:00:00 Mon, Tue"
    ", Wed, Thu, Fri, Sat, Sun, GMTchunked,text/html,image/png,image/jpg,image/gif,application/xml,application/xhtml+xml,"
    "text/plain,text/javascript,publicprivatemax-age=gzip,deflate,sdchcharset=utf-8charset=iso-8859-1,utf-,*,enq=0.";
// clang-format on

/// zlib takes no pointers to constants, but leaves its input alone.
Bytef* ForZlib(std::string_view text) { return reinterpret_cast<Bytef*>(const_cast<char*>(text.data())); }

// The order of the members matters: id is computed from bytes, which must be initialized first.
struct Dictionary {
    explicit Dictionary(std::string text) : bytes(std::move(text)), id(adler32(adler32(0, nullptr, 0), ForZlib(bytes), bytes.size())) {}

    std::string bytes;
    uLong id;  // by which a stream names the dictionary it wants
};

// Both dictionaries are built on first use and kept. Any version other than SPDY/2 gets that of
// SPDY/3.
const Dictionary& DictionaryOf(SpdyMajorVersion version) {
    static const Dictionary spdy2{std::string(kSpdy2Dictionary)};
    static const Dictionary spdy3 = [] {
        std::string text;
        for (std::string_view word : kSpdy3Words) {
            // "options" becomes 00 00 00 07 and the word, just as a SPDY/3 block writes it, so a
            // length and its name can be matched together.
            AppendNumber(word.size(), 4, &text);
            text += word;
        }
        return Dictionary(text.append(kSpdy3Text));
    }();
    return version == SPDY2 ? spdy2 : spdy3;
}

/// Feeds a deflate stream. Output has no bound that is worth computing: many short pieces, each with its flush.
void Deflate(z_stream* stream, std::string_view input, int flush, std::string* output) {
    stream->next_in = ForZlib(input);
    stream->avail_in = uInt(input.size());
    // Runs at least once, so that a flush works without input. A full room may mean that more
    // output waits, so the call is repeated with the same flush until some room is left.
    do {
        char room[1024];
        stream->next_out = reinterpret_cast<Bytef*>(room);
        stream->avail_out = sizeof room;
        deflate(stream, flush);
        output->append(room, sizeof room - stream->avail_out);
    } while (stream->avail_out == 0);
}

/// Values that are the same in most requests and no secret.
bool IsStandardHeader(std::string_view name) {
    // A name that isn't listed counts as secret. Values of listed names are matched against
    // history, so their sizes show what they repeat: a name whose value may be private must stay
    // out. The comparison is exact, in lower case.
    static constexpr std::string_view names[] = {"accept",  "accept-charset", "accept-encoding", "accept-language", "host",
                                                 "version", "method",         "scheme",          ":host",           ":version",
                                                 ":method", ":scheme",        "user-agent"};
    return std::find(std::begin(names), std::end(names), name) != std::end(names);
}

/// Cuts a cookie value at each ';' and drops empty crumbs and those that are a lone "=".
std::vector<std::string_view> CookieCrumbs(std::string_view value) {
    // The crumbs point into the given value and live no longer than it does.
    std::vector<std::string_view> crumbs;
    while (!value.empty()) {
        // A rest of nothing but blanks gives npos, which the min turns into the whole length.
        value.remove_prefix(std::min(value.find_first_not_of(" \t"), value.size()));
        const std::string_view crumb = value.substr(0, value.find(';'));
        // The extra one skips the ';', which the last crumb may lack.
        value.remove_prefix(std::min(crumb.size() + 1, value.size()));
        const bool empty = crumb.empty() || (crumb[0] == '=' && crumb.find_first_not_of(" \t", 1) == crumb.npos);
        if (!empty) crumbs.push_back(crumb);
    }
    return crumbs;
}

// A window of 2^11 = 2048 bytes, which also bounds how far back a match can reach.
constexpr int kWindowBits = 11;
constexpr int kMemoryLevel = 1;
constexpr char kSecretByte = '\xFF';  // stands for secrets in the history of the standard stream

}  // namespace

// The standard stream writes the zlib header and names the dictionary. The secret stream has
// negative window bits, which means raw deflate without header or checksum, so its blocks can
// stand between those of the other. Returns null if zlib can't set up either stream.
std::unique_ptr<SpdyHeaderCompressor> SpdyHeaderCompressor::Create(SpdyMajorVersion version) {
    std::unique_ptr<SpdyHeaderCompressor> compressor(new SpdyHeaderCompressor(version));
    const Dictionary& dictionary = DictionaryOf(version);
    int result = deflateInit2(&compressor->standard_, 9, Z_DEFLATED, kWindowBits, kMemoryLevel, Z_DEFAULT_STRATEGY);
    if (result == Z_OK) result = deflateSetDictionary(&compressor->standard_, ForZlib(dictionary.bytes), dictionary.bytes.size());
    if (result == Z_OK) result = deflateInit2(&compressor->secret_, 9, Z_DEFLATED, -kWindowBits, kMemoryLevel, Z_HUFFMAN_ONLY);
    if (result == Z_OK) return compressor;
    LogWarning("deflateSetDictionary failure: " + std::to_string(result));
    return nullptr;
}

SpdyHeaderCompressor::~SpdyHeaderCompressor() {
    deflateEnd(&standard_);
    deflateEnd(&secret_);
}

std::string SpdyHeaderCompressor::Compress(const SpdyHeaderBlock& block) {
    output_.clear();
    WriteLengthToZ(block.size());
    for (const auto& [name, value] : block) {
        WriteLengthToZ(name.size());
        WriteZ(name, DataClass::STANDARD);
        if (name == "cookie") {
            WriteCookie(value);
        } else {
            WriteLengthToZ(value.size());
            WriteZ(value, IsStandardHeader(name) ? DataClass::STANDARD : DataClass::HUFFMAN_ONLY);
        }
    }
    // Must come before the last flush. If the block ends with a secret, its stream still has to
    // reach a byte boundary, and the standard stream has to catch up.
    BecomeStandard();
    // Ends the block on a byte boundary with nothing held back, so the receiver can unpack all of
    // it at once.
    Deflate(&standard_, {}, Z_SYNC_FLUSH, &output_);
    // Leaves the member in no particular state, which is why Compress clears it first.
    return std::move(output_);
}

void SpdyHeaderCompressor::WriteLengthToZ(size_t length) {
    std::string bytes;
    // SPDY/2 has two bytes for counts and lengths, the others four. The caller must see to it that
    // the number fits.
    AppendNumber(length, version_ == SPDY2 ? 2 : 4, &bytes);
    WriteZ(bytes, DataClass::STANDARD);
}

/// A crumb is a piece of its own, so that its size doesn't depend on its neighbours.
void SpdyHeaderCompressor::WriteCookie(std::string_view value) {
    const std::vector<std::string_view> crumbs = CookieCrumbs(value);
    std::vector<std::string> pieces;
    size_t length = 0;
    for (std::string_view crumb : crumbs) {
        // Puts back the separators: "a=1" and "b=2" become "a=1;" and " b=2". Their sum, 4 + 4 =
        // 8, is the length to announce, and not the length of the given value, which may have held
        // dropped crumbs.
        pieces.push_back((pieces.empty() ? "" : " ") + std::string(crumb) + (pieces.size() + 1 < crumbs.size() ? ";" : ""));
        length += pieces.back().size();
    }
    WriteLengthToZ(length);
    for (const std::string& piece : pieces) WriteZ(piece, DataClass::HUFFMAN_ONLY);
}

void SpdyHeaderCompressor::WriteZ(std::string_view piece, DataClass data_class) {
    // An empty piece would open a run of secrets without raising secret_length_, which tells
    // whether such a run is open.
    if (piece.empty()) return;
    // A standard piece with the byte FF goes the secret way too, such as the length 255 in SPDY/3,
    // 00 00 00 ff. In the standard stream it could match the FF bytes that stand for a secret, and
    // the receiver, who has the real bytes at that place, would copy those.
    if (data_class == DataClass::STANDARD && piece.find(kSecretByte) == piece.npos) {
        BecomeStandard();
        Deflate(&standard_, piece, Z_NO_FLUSH, &output_);
        return;
    }
    // A run of secrets begins: the standard stream must give out all it holds and stop at a byte
    // boundary before another stream's blocks can follow.
    if (secret_length_ == 0) Deflate(&standard_, {}, Z_SYNC_FLUSH, &output_);
    // The flush ends the deflate block, so each secret piece is coded apart from the next.
    Deflate(&secret_, piece, Z_PARTIAL_FLUSH, &output_);
    secret_length_ += piece.size();
}

/// Ends a run of secrets. The standard stream must count its bytes, or its distances would point to the wrong place;
/// it is fed a byte that it never matches, and what it makes of that is thrown away.
void SpdyHeaderCompressor::BecomeStandard() {
    if (secret_length_ == 0) return;
    // Brings the output back to a byte boundary, where the standard stream can go on.
    Deflate(&secret_, {}, Z_SYNC_FLUSH, &output_);
    std::string ignored;
    // After a secret of 5000 bytes, 2048 are enough: they fill the window, and nothing older can
    // be reached. The flush leaves no bits of this filler behind to slip into the real output.
    Deflate(&standard_, std::string(std::min<size_t>(secret_length_, 1 << kWindowBits), kSecretByte), Z_SYNC_FLUSH, &ignored);
    secret_length_ = 0;
}

// Sets no dictionary yet, because zlib takes it only after the stream has asked for it in
// Decompress.
std::unique_ptr<SpdyHeaderDecompressor> SpdyHeaderDecompressor::Create(SpdyMajorVersion version) {
    std::unique_ptr<SpdyHeaderDecompressor> decompressor(new SpdyHeaderDecompressor(version));
    const int result = inflateInit(&decompressor->stream_);
    if (result == Z_OK) return decompressor;
    LogWarning("inflateInit failure: " + std::to_string(result));
    return nullptr;
}

SpdyHeaderDecompressor::~SpdyHeaderDecompressor() { inflateEnd(&stream_); }

// Keeps its state between calls, so a block may come in pieces. Output goes to deliver in parts of
// at most 1024 bytes, valid only during that call; if it returns false, unpacking ends with
// CONTROL_PAYLOAD_TOO_LARGE.
SpdyFramerError SpdyHeaderDecompressor::Decompress(std::string_view bytes, const std::function<bool(std::string_view)>& deliver) {
    stream_.next_in = ForZlib(bytes);
    stream_.avail_in = uInt(bytes.size());
    do {  // also while output that found no room waits inside the stream
        char room[1024];
        stream_.next_out = reinterpret_cast<Bytef*>(room);
        stream_.avail_out = sizeof room;
        int result = inflate(&stream_, Z_SYNC_FLUSH);
        const Dictionary& dictionary = DictionaryOf(version_);
        // At the start of a stream inflate stops and puts the id of the wanted dictionary into
        // adler. If it is the version's own, it is set and the same input goes on. Otherwise the
        // result stays Z_NEED_DICT and fails below.
        if (result == Z_NEED_DICT && stream_.adler == dictionary.id) {
            result = inflateSetDictionary(&stream_, ForZlib(dictionary.bytes), dictionary.bytes.size());
            if (result == Z_OK) result = inflate(&stream_, Z_SYNC_FLUSH);
        }
        // Z_BUF_ERROR without input left only means that there was nothing to do, as when the last
        // round filled the room exactly. The end of the stream counts as a failure, since it has
        // to last for later blocks.
        if (result != Z_OK && !(result == Z_BUF_ERROR && stream_.avail_in == 0)) return SpdyFramerError::DECOMPRESS_FAILURE;
        const std::string_view produced(room, sizeof room - stream_.avail_out);
        if (!produced.empty() && !deliver(produced)) return SpdyFramerError::CONTROL_PAYLOAD_TOO_LARGE;
    } while (stream_.avail_in > 0 || stream_.avail_out == 0);
    return SpdyFramerError::NO_ERROR;
}

}  // namespace net
