#pragma once
#include "net/disk_cache/disk_cache.h"
#include "net/http/http_byte_range.h"
#include "net/http/http_response_headers.h"
#include "net/runtime/weak_ptr.h"

namespace net {

/// Walks through the bytes that a request wants, segment by segment: what the cache's entry holds is read from there, each gap between is
/// one request to the network.
///
///     FindCachedSegment → PrepareSegmentRequest → (the response fits) → read and write until the segment ends → FindCachedSegment …
///
/// The entry holds parts of the resource, or the first bytes of a response that was broken off ("truncated"), which is resumed. Lives on
/// the network thread, with its transaction.
class RangeRequestTracker {
public:
    /// False unless the request asks for exactly one range that makes sense.
    bool StartFromRequestHeaders(const HttpRequestHeaders& headers);
    void KeepExtraHeaders(HttpRequestHeaders headers);  // those that each request to the network has
    HttpRequestHeaders& extra_headers() { return extra_headers_; }
    void BuildRestartHeaders(HttpRequestHeaders& headers) const;  // for all that is still wanted, in one request

    /// False when what is stored can't be completed.
    bool LoadStoredHeaders(const HttpResponseHeaders& headers, const CacheEntry& entry, bool truncated);
    bool CheckRequestedRange();  // false when it lies outside the resource
    /// After the first question, whether a truncated response can be resumed at all: then everything is handed out from the start.
    void RestartFromZero();

    int FindCachedSegment(CacheEntry& entry, CompletionCallback callback);  // 0: there is none left; 1: there is
    void PrepareSegmentRequest(HttpRequestHeaders& headers);
    bool SegmentIsCached() const { return segment_is_cached_; }
    bool HasCachedBytes() const { return cached_length_ > 0; }  // which haven't been read
    /// The network has sent nothing of a segment from which something is owed: asking again would give as little.
    bool IsStuck() const { return position_ == segment_start_ && SegmentLength() > 0; }
    bool IsFinalSegment() const { return is_final_segment_; }
    bool IsInitialValidation() const { return is_initial_validation_; }

    /// Whether a 206 or 304 is the answer to what was asked.
    bool AcceptNetworkHeaders(const HttpResponseHeaders& headers);
    void RewriteResponseHeaders(HttpResponseHeaders& headers, bool success) const;  // as the caller has to see them
    void SetFullContentLength(HttpResponseHeaders& headers) const;                  // as they are stored

    int ReadFromCache(CacheEntry& entry, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) const;
    int WriteToCache(CacheEntry& entry, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) const;
    void CacheReadDone(int result);
    void NetworkReadDone(int result);

private:
    int SegmentLength() const;
    int TakeCachedRange(CacheEntry::AvailableRange range);

    ByteRange asked_;      // by the caller, if he wants no more than a part
    ByteRange requested_;  // what is to be handed out, once the size is known
    HttpRequestHeaders extra_headers_;
    int64_t resource_size_ = 0;                    // 0: not known yet
    int64_t position_ = 0;                         // the next byte to hand out
    int64_t segment_start_ = 0, segment_end_ = 0;  // its first and last byte
    bool segment_is_cached_ = false, is_final_segment_ = false;
    int64_t cached_start_ = 0;  // of the next bytes that the entry holds
    int cached_length_ = 0;
    bool is_sparse_ = true;
    bool is_truncated_ = false, is_initial_validation_ = false;
    WeakPtrMaker<RangeRequestTracker> weak_{this};
};

}  // namespace net
