#pragma once
#include <zlib.h>

#include "net/url_request/filters/content_filter.h"

namespace net {

/// Reads the head of a gzip body, in pieces of any size.
class GzipHeaderReader {
public:
    enum Result { kIncomplete, kComplete, kInvalid };
    Result Consume(std::string_view& input);  // leaves what comes after the head

private:
    // In the order in which they come; the optional ones are there if a flag says so.
    enum Field { kMagic1, kMagic2, kMethod, kFlags, kTimeAndSystem, kExtraLength, kExtra, kName, kComment, kChecksum, kDone };
    bool IsAbsent(Field field) const;
    bool TakeByte(uint8_t byte);
    void Next();

    Field field_ = kMagic1;
    uint8_t flags_ = 0;
    uint32_t position_ = 0;  // in the field
    uint32_t extra_length_ = 0;
};

/// Inflates. "deflate" means a zlib stream, but some servers send it without its two bytes of header.
class GzipContentFilter : public ContentFilter {
public:
    explicit GzipContentFilter(ContentFilterType type);
    ~GzipContentFilter() override { inflateEnd(&stream_); }

protected:
    ContentFilterStatus DecodeInto(char* output, int& length) override;

private:
    enum class State { kHeader, kInflating, kTrailer, kPassingThrough, kFailed };

    ContentFilterStatus DecodeMember(char* output, int& length);
    ContentFilterStatus ReadHeader(char* output, int& length);
    ContentFilterStatus InflateFirst(char* output, int& length);
    ContentFilterStatus Inflate(char* output, int& length);
    bool PrimeZlibHeader();
    void SkipTrailer();
    void BeginWhatFollows();

    State state_;
    z_stream stream_{};
    GzipHeaderReader header_;
    bool may_pass_through_;      // as it has no head of gzip
    bool may_lack_zlib_header_;  // until something could be inflated
    std::string held_back_;      // the first byte of a zlib stream, until there are two to judge by
    size_t trailer_bytes_skipped_ = 0;
};

}  // namespace net
