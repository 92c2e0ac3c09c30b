/*
 * Keeps the place in a resource while a transaction takes its bytes by turns from the cache and
 * the network. The range is parsed first, then the stored headers or the first response supply the
 * size against which it is resolved. From then on position_ is the next byte owed;
 * FindCachedSegment looks for stored bytes from there, PrepareSegmentRequest fixes the segment's
 * ends, and the two Done methods move on. Reads and writes use position_ as their offset, so Done
 * comes after them.
 */
#include "net/http/cache/range_request_tracker.h"

#include <algorithm>

#include "net/http/cache/active_entry.h"
#include "net/http/http_text.h"

namespace net {
namespace {

void AppendContentLength(HttpResponseHeaders& headers, int64_t length) {
    headers.AppendHeaderLine("Content-Length: " + std::to_string(length));
}

}  // namespace

// Several ranges in one header are refused like a malformed one. A suffix such as "bytes=-5" has
// no first byte yet: position_ stays negative until CheckRequestedRange or the first response
// settles it.
bool RangeRequestTracker::StartFromRequestHeaders(const HttpRequestHeaders& headers) {
    std::string value;
    std::vector<ByteRange> ranges;
    if (!headers.FindHeaderValue("Range", value) || !ParseBytesRangeHeader(value, ranges) || ranges.size() != 1) return false;
    asked_ = requested_ = ranges[0];
    position_ = requested_.first;
    return requested_.IsWellFormed();
}

void RangeRequestTracker::KeepExtraHeaders(HttpRequestHeaders headers) {
    headers.DropHeader("Range");
    extra_headers_ = std::move(headers);
}

void RangeRequestTracker::BuildRestartHeaders(HttpRequestHeaders& headers) const {
    headers = extra_headers_;
    if (!asked_.IsWellFormed()) return;
    // The size of the resource may have changed since the range was resolved.
    const bool is_at_start = position_ < 0 || position_ == requested_.first;
    // With "bytes=-5" of ten bytes the range resolves to 5-9. Before anything is handed out the
    // suffix itself is asked for again; after two bytes it is 7-9, since the caller already holds
    // the start.
    headers.PutHeader("Range", (is_at_start ? asked_ : ByteRange::Bounded(position_, requested_.last)).RangeHeaderValue());
}

bool RangeRequestTracker::LoadStoredHeaders(const HttpResponseHeaders& headers, const CacheEntry& entry, bool truncated) {
    resource_size_ = 0;
    const int code = headers.response_code();
    if (code != 200 && code != 206) return false;  // of an error page, nobody wants a part
    const int stored = entry.GetDataSize(kBodyStream);
    // A complete 200 lies in one piece in the body stream, so the number of stored bytes is the
    // size of the resource.
    if (!truncated && code != 206) {
        is_sparse_ = false;
        resource_size_ = stored;
        return true;
    }
    if (truncated && requested_.IsWellFormed()) return false;  // parts don't fit into this entry
    // Bytes of two responses are going to be joined, which takes a strong validator to prove that
    // they belong to the same version. The length is needed because it is the only record of the
    // full size here.
    if (!headers.ValidatorsAreStrong() || headers.ContentLengthValue() <= 0) return false;
    resource_size_ = headers.ContentLengthValue();
    if (!truncated) return entry.CanBeSparse();

    // The first byte that is missing is asked for alone: can the server go on from here?
    is_initial_validation_ = is_truncated_ = true;
    is_sparse_ = false;
    // With 4 of 10 bytes stored, position_ is 4 and cached_start_ 5, so PrepareSegmentRequest asks
    // for 4-4. After RestartFromZero, bytes 0-3 come from the entry and 4-9 from the network.
    requested_.first = position_ = cached_length_ = stored;
    cached_start_ = stored + 1;
    return true;
}

bool RangeRequestTracker::CheckRequestedRange() {
    if (!requested_.IsWellFormed()) {
        position_ = 0;
        requested_.last = resource_size_ - 1;
        return true;
    }
    // Fails for a range beyond the end, which RewriteResponseHeaders then turns into a 416 when
    // told of the failure.
    if (!requested_.ResolveAgainstSize(resource_size_)) return false;
    if (position_ < 0) position_ = requested_.first;
    return true;
}

void RangeRequestTracker::RestartFromZero() {
    position_ = cached_start_ = 0;
    is_initial_validation_ = false;
}

// How much is still owed, 0 once position_ has passed the last byte. It is cut to what an int
// holds, so a longer rest is looked up in several steps.
int RangeRequestTracker::SegmentLength() const {
    if (!requested_.HasLast()) return INT32_MAX;
    return int(std::clamp<int64_t>(requested_.last - position_ + 1, 0, INT32_MAX));
}

int RangeRequestTracker::FindCachedSegment(CacheEntry& entry, CompletionCallback callback) {
    const int length = SegmentLength();
    if (length == 0) return 0;
    if (is_sparse_) {
        // The lookup may end later, when the transaction and this tracker are gone; hence the weak
        // pointer around a callback that uses this.
        const auto range = entry.GetAvailableRange(
            position_, length,
            weak_.GetWeakPtr().Bind([this, callback](CacheEntry::AvailableRange found) { callback(TakeCachedRange(found)); }));
        return range.result == ERR_IO_PENDING ? range.result : TakeCachedRange(range);
    }
    if (is_truncated_) return 1;
    // A complete entry holds everything from position_ on, unless the range starts behind its end.
    return TakeCachedRange({requested_.HasFirst() && requested_.first >= resource_size_ ? 0 : length, position_});
}

// Finding no stored bytes still gives 1, because the gap is a segment to be fetched. An error is
// passed on as it is.
int RangeRequestTracker::TakeCachedRange(CacheEntry::AvailableRange range) {
    cached_start_ = range.start;
    cached_length_ = range.result;
    return range.result < 0 ? range.result : 1;
}

// Take 0-9 wanted and 4-6 stored. The first lookup finds start 4 and length 3, so the segment is
// the gap 0-3; the second is 4-6 from the cache. The third lookup finds nothing, which makes 7-9
// the final segment, with cached_start_ at 10 just behind it.
void RangeRequestTracker::PrepareSegmentRequest(HttpRequestHeaders& headers) {
    const int length = SegmentLength();
    if (cached_length_ == 0) {
        is_final_segment_ = true;
        cached_start_ = requested_.HasLast() ? position_ + length : 0;
    }
    segment_start_ = position_;
    segment_is_cached_ = position_ == cached_start_;
    if (segment_is_cached_) {
        segment_end_ = cached_start_ + cached_length_ - 1;
        if (length == cached_length_) is_final_segment_ = true;
    } else {
        segment_end_ = cached_start_ - 1;
    }
    headers = extra_headers_;
    headers.PutHeader("Range", ByteRange::Bounded(position_, segment_end_).RangeHeaderValue());
}

bool RangeRequestTracker::AcceptNetworkHeaders(const HttpResponseHeaders& headers) {
    // A 304 confirms stored bytes, so the range that they are to fill must be known at both ends,
    // unless the whole or a resumed response is wanted.
    if (headers.response_code() == 304)
        return !requested_.IsWellFormed() || is_truncated_ || (requested_.HasFirst() && requested_.HasLast());

    int64_t first = 0, last = 0, size = 0;
    if (!headers.ParseContentRange(first, last, size) || size <= 0) return false;
    const int64_t length = headers.ContentLengthValue();
    if (length > 0 && length != last - first + 1) return false;

    // The first response for an empty entry supplies the size, and whichever end of the range the
    // caller left open.
    if (resource_size_ == 0) {  // nothing was known of it
        resource_size_ = size;
        if (!requested_.HasFirst()) requested_.first = position_ = first;
        if (!requested_.HasLast()) requested_.last = last;
    } else if (resource_size_ != size) {
        // Another size means another version of the resource, whose bytes can't be joined with the
        // stored ones.
        return false;
    }
    if (is_truncated_ && !requested_.HasLast()) requested_.last = last;
    // The part has to cover the segment exactly: for 4-9, a server that sends 4-7 is refused here
    // or in the last line.
    if (first != position_) return false;
    if (segment_end_ == 0) {
        segment_end_ = requested_.last;
        if (segment_end_ >= resource_size_) segment_end_ = requested_.last = last;
    }
    return last == segment_end_;
}

void RangeRequestTracker::RewriteResponseHeaders(HttpResponseHeaders& headers, bool success) const {
    if (is_truncated_) return;
    const bool wants_range = requested_.IsWellFormed();
    if (wants_range && success) return headers.ApplyByteRange(requested_, resource_size_, !is_sparse_);
    headers.DropHeader("Content-Length");
    headers.DropHeader("Content-Range");
    if (wants_range) {
        headers.SetStatusLine("HTTP/1.1 416 Requested Range Not Satisfiable");
        headers.AppendHeaderLine("Content-Range: bytes 0-0/" + std::to_string(resource_size_));
    } else {
        headers.SetStatusLine("HTTP/1.1 200 OK");
    }
    // The 416 has no body, hence length 0; the whole resource is announced with its full size.
    AppendContentLength(headers, wants_range ? 0 : resource_size_);
}

// LoadStoredHeaders takes the size of a partial entry from this header, so the length of a single
// part must not be stored in it.
void RangeRequestTracker::SetFullContentLength(HttpResponseHeaders& headers) const {
    headers.DropHeader("Content-Length");
    AppendContentLength(headers, resource_size_);
}

int RangeRequestTracker::ReadFromCache(CacheEntry& entry, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) const {
    // Stops at the end of the stored piece, behind which a gap may begin.
    length = std::min(length, cached_length_);
    if (length <= 0) return 0;
    if (is_sparse_) return entry.ReadSparseData(position_, std::move(buffer), length, std::move(callback));
    // Offsets in a plain stream are ints; sparse data takes 64 bits.
    if (position_ > INT32_MAX) return ERR_INVALID_ARGUMENT;
    return entry.ReadData(kBodyStream, int(position_), std::move(buffer), length, std::move(callback));
}

int RangeRequestTracker::WriteToCache(CacheEntry& entry, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) const {
    if (is_sparse_) return entry.WriteSparseData(position_, std::move(buffer), length, std::move(callback));
    if (position_ > INT32_MAX) return ERR_INVALID_ARGUMENT;
    return entry.WriteData(kBodyStream, int(position_), std::move(buffer), length, std::move(callback), true);
}

// At the end of the piece cached_length_ is 0 and HasCachedBytes turns false. An error or an empty
// read leaves the place as it was.
void RangeRequestTracker::CacheReadDone(int result) {
    if (result <= 0) return;
    position_ += result;
    cached_length_ -= result;
}

// Call it after WriteToCache, which would otherwise store the bytes behind their place.
void RangeRequestTracker::NetworkReadDone(int result) {
    if (result > 0) position_ += result;
}

}  // namespace net
