/*
 * Decodes gzip and deflate bodies with zlib, from input that may arrive in pieces of any size.
 * DecodeInto calls DecodeMember, which does the step that state_ asks for: reading the head,
 * inflating, skipping the trailer, or copying bytes through unchanged. The steps share input_ and
 * take off its front what they have used, so the next call goes on where the last one stopped.
 * length holds the room in output on the way in and the bytes written on the way out.
 */
#include "net/url_request/filters/gzip_filter.h"

namespace net {

constexpr uint8_t kFirstMagicByte = 0x1F;
constexpr uint8_t kHasChecksum = 0x02, kHasExtra = 0x04, kHasName = 0x08, kHasComment = 0x10;
constexpr uint32_t kTimeAndSystemSize = 6;
constexpr size_t kTrailerSize = 8;      // a checksum and the length, which nobody verifies
constexpr int kRawDeflateWindow = -15;  // without a zlib header, for that of gzip is read here

// ---- The head

void GzipHeaderReader::Next() {
    // Relies on the order of the enum. The position restarts at 0, so TakeByte counts each field's
    // bytes from 1.
    field_ = Field(field_ + 1);
    position_ = 0;
}

bool GzipHeaderReader::IsAbsent(Field field) const {
    switch (field) {
        case kExtraLength:
            return !(flags_ & kHasExtra);
        case kExtra:
            // Without kHasExtra the length was not read and is still 0, so this field is skipped
            // along with it.
            return extra_length_ == 0;
        case kName:
            return !(flags_ & kHasName);
        case kComment:
            return !(flags_ & kHasComment);
        case kChecksum:
            return !(flags_ & kHasChecksum);
        default:
            return false;
    }
}

GzipHeaderReader::Result GzipHeaderReader::Consume(std::string_view& input) {
    for (;;) {
        while (IsAbsent(field_)) Next();
        if (field_ == kDone) return kComplete;
        if (input.empty()) return kIncomplete;
        if (!TakeByte(uint8_t(input.front()))) return kInvalid;
        input.remove_prefix(1);
    }
}

bool GzipHeaderReader::TakeByte(uint8_t byte) {
    ++position_;
    bool is_last = true;
    switch (field_) {
        case kMagic1:
            if (byte != kFirstMagicByte) return false;
            break;
        case kMagic2:
            if (byte != 0x8B) return false;
            break;
        case kMethod:
            if (byte != Z_DEFLATED) return false;
            break;
        case kFlags:
            flags_ = byte;
            break;
        case kTimeAndSystem:
            is_last = position_ == kTimeAndSystemSize;
            break;
        case kExtraLength:
            // The low byte comes first: 0x34, then 0x12 gives 0x1234.
            extra_length_ |= uint32_t(byte) << (8 * (position_ - 1));
            is_last = position_ == 2;
            break;
        case kExtra:
            is_last = position_ == extra_length_;
            break;
        case kName:
        case kComment:
            is_last = byte == 0;
            break;
        case kChecksum:
            is_last = position_ == 2;
            break;
        case kDone:
            break;
    }
    if (is_last) Next();
    return true;
}

// ---- The body

GzipContentFilter::GzipContentFilter(ContentFilterType type)
    : ContentFilter(type),
      may_pass_through_(type == ContentFilterType::kGzipHelpingSdch),
      may_lack_zlib_header_(type == ContentFilterType::kDeflate) {
    const bool is_zlib = type == ContentFilterType::kDeflate;
    // A positive window size makes zlib expect its own header and checksum, a negative one bare
    // deflate data.
    const bool is_ready = inflateInit2(&stream_, is_zlib ? MAX_WBITS : kRawDeflateWindow) == Z_OK;
    state_ = !is_ready ? State::kFailed : is_zlib ? State::kInflating : State::kHeader;
}

/// Where a member ends, another may follow: no output there doesn't mean that the body is at its end.
ContentFilterStatus GzipContentFilter::DecodeInto(char* output, int& length) {
    if (length <= 0) return ContentFilterStatus::kFailed;
    // DecodeMember overwrites length with what it wrote, so each further round has to get the full
    // room back.
    for (const int capacity = length;; length = capacity) {
        const ContentFilterStatus status = DecodeMember(output, length);
        if (status != ContentFilterStatus::kFinished || type() == ContentFilterType::kDeflate) return status;
        if (!HasPendingInput()) return ContentFilterStatus::kWantsInput;
        // The next member would be written to the start of output again, so what is there has to
        // be handed out first.
        if (length > 0) return ContentFilterStatus::kReady;
    }
}

ContentFilterStatus GzipContentFilter::DecodeMember(char* output, int& length) {
    switch (state_) {
        case State::kHeader:
            return ReadHeader(output, length);
        case State::kInflating:
            return may_lack_zlib_header_ ? InflateFirst(output, length) : Inflate(output, length);
        case State::kTrailer:
            SkipTrailer();
            BeginWhatFollows();
            if (state_ == State::kHeader) return ReadHeader(output, length);
            return CopyThrough(output, length);
        case State::kPassingThrough:
            return CopyThrough(output, length);
        case State::kFailed:
            break;
    }
    return ContentFilterStatus::kFailed;
}

ContentFilterStatus GzipContentFilter::ReadHeader(char* output, int& length) {
    // Works on a copy: if the bytes are no gzip head, input_ is still whole and can be passed
    // through.
    std::string_view rest = input_;
    const GzipHeaderReader::Result result = header_.Consume(rest);
    if (result == GzipHeaderReader::kInvalid) {
        state_ = may_pass_through_ ? State::kPassingThrough : State::kFailed;
        return DecodeMember(output, length);
    }
    input_ = rest;
    may_pass_through_ = false;  // part of it is gone
    if (result == GzipHeaderReader::kComplete) state_ = State::kInflating;
    if (HasPendingInput()) return Inflate(output, length);
    length = 0;
    return ContentFilterStatus::kWantsInput;
}

ContentFilterStatus GzipContentFilter::InflateFirst(char* output, int& length) {
    // zlib judges its header by two bytes together. A lone first byte is held back and inflated
    // ahead of the next piece.
    if (held_back_.size() + input_.size() < 2) {
        held_back_ += input_;
        input_ = {};
        length = 0;
        return ContentFilterStatus::kWantsInput;
    }
    const int capacity = length;
    const ContentFilterStatus status = Inflate(output, length);
    // Cleared before the second try, which thereby goes from DecodeMember to Inflate and not back
    // here. An Inflate that fails leaves input_ and held_back_ as they were, so the same bytes can
    // be read again as bare deflate data.
    may_lack_zlib_header_ = false;
    if (status != ContentFilterStatus::kFailed) return status;
    length = capacity;
    state_ = PrimeZlibHeader() ? State::kInflating : State::kFailed;
    return DecodeMember(output, length);
}

/// As if the two bytes had been there.
bool GzipContentFilter::PrimeZlibHeader() {
    // Read as one number this is 30721, or 31 times 991, and zlib demands a multiple of 31.
    // stream_ keeps pointing to these locals, but Inflate sets both pointers anew before zlib uses
    // them.
    Bytef header[] = {0x78, 0x01}, nothing[4];
    // The failed try has left the stream in an error state, in which it would refuse all further
    // input.
    inflateReset(&stream_);
    stream_.next_in = header;
    stream_.avail_in = sizeof header;
    stream_.next_out = nothing;
    stream_.avail_out = sizeof nothing;
    return inflate(&stream_, Z_NO_FLUSH) == Z_OK;
}

ContentFilterStatus GzipContentFilter::Inflate(char* output, int& length) {
    stream_.next_out = reinterpret_cast<Bytef*>(output);
    stream_.avail_out = uInt(length);
    const auto inflate_piece = [this](std::string_view piece) {
        stream_.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(piece.data()));
        stream_.avail_in = uInt(piece.size());
        return inflate(&stream_, Z_NO_FLUSH);
    };
    int result = held_back_.empty() ? Z_OK : inflate_piece(held_back_);
    if (result == Z_OK) result = inflate_piece(input_);  // also without input: the last output may have been too small for what zlib has
    // zlib says Z_BUF_ERROR when it can't get any further. With no input left that is no failure,
    // just a wish for more.
    const bool wants_more = result == Z_BUF_ERROR && input_.empty();
    if (result != Z_OK && result != Z_STREAM_END && !wants_more) {
        state_ = State::kFailed;
        return ContentFilterStatus::kFailed;
    }
    length -= int(stream_.avail_out);
    input_.remove_prefix(input_.size() - stream_.avail_in);
    held_back_.clear();
    if (result == Z_STREAM_END) {
        state_ = State::kTrailer;
        SkipTrailer();
        return ContentFilterStatus::kFinished;
    }
    // A full output may mean that zlib holds more, so the caller has to come again even without
    // new input.
    return HasPendingInput() || stream_.avail_out == 0 ? ContentFilterStatus::kReady : ContentFilterStatus::kWantsInput;
}

void GzipContentFilter::SkipTrailer() {
    // The trailer can be split: if 3 of its 8 bytes are here, the next call takes the other 5.
    const size_t count = std::min(kTrailerSize - trailer_bytes_skipped_, input_.size());
    input_.remove_prefix(count);
    trailer_bytes_skipped_ += count;
}

/// A gzip body may be several, one after the other. Anything else is handed out as it is.
void GzipContentFilter::BeginWhatFollows() {
    // Without a byte to judge by, state_ stays kTrailer and the question comes up again with the
    // next piece.
    if (input_.empty()) return;
    const bool is_member = type() != ContentFilterType::kDeflate && uint8_t(input_.front()) == kFirstMagicByte;
    state_ = is_member ? State::kHeader : State::kPassingThrough;
    header_ = {};
    trailer_bytes_skipped_ = 0;
    inflateReset(&stream_);
}

}  // namespace net
