#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "net/base/io_buffer.h"
#include "net/base/log/net_log.h"
#include "net/runtime/time.h"
#include "net/url/qurl.h"

namespace net {

class SdchDictionaryGroup;
class URLRequestContext;
enum class SdchProblem : int32_t;

/// One coding of a response's body. Names stand in the event log.
enum class ContentFilterType : int32_t {
    kDeflate,
    kGzip,
    kGzipHelpingSdch,  // unless the body doesn't look like it
    kSdch,
    kSdchPossible,
    kUnsupported,
};

enum class ContentFilterStatus : int32_t {
    kReady,       // there may be more output
    kWantsInput,  // all that came in is used up
    kFinished,    // the coding has come to its end
    kFailed,      // for good
};

/// What became of the packets of a response that could have a dictionary.
enum class SdchPacketStatistic : int32_t { kDecode, kPassThrough, kExperimentDecode, kExperimentHoldback };

/// What filters may ask about the response. It outlives them.
class ContentFilterContext {
public:
    virtual ~ContentFilterContext() = default;
    virtual std::string MimeType() const = 0;
    virtual QURL RequestURL() const = 0;
    virtual Time RequestTime() const = 0;
    virtual bool WasCached() const = 0;
    virtual const SdchDictionaryGroup* AdvertisedDictionaries() const = 0;  // null unless the request named some
    virtual int64_t BytesReadCount() const = 0;                             // of the body, as it came
    virtual int ResponseCode() const = 0;
    virtual URLRequestContext* RequestContext() const = 0;  // or null
    virtual void RecordPacketStatistic(SdchPacketStatistic statistic) const = 0;
    virtual const BoundNetLog& EventLog() const = 0;
};

/// Undoes one coding of a body, and hands on to the filter that undoes the next. What comes out is never more than there is room for, so
/// a small body that grows without end takes no memory.
///
///     filter->input_buffer() ← raw bytes; filter->AcceptInput(count); filter->ReadDecoded(output, length) until it wants more
class ContentFilter {
public:
    static constexpr int kBufferSize = 32768;

    /// Undoes the codings from the last to the first, as they stand in the response. Null for none, and when one of them can't be undone.
    static std::unique_ptr<ContentFilter> BuildChain(const std::vector<ContentFilterType>& types, const ContentFilterContext& context);
    static std::unique_ptr<ContentFilter> MakeGzipOnly();

    static ContentFilterType TypeForEncoding(std::string_view token);
    static const char* TypeName(ContentFilterType type);
    /// Proxies add and remove codings of responses to requests that named dictionaries.
    static void FixUpTypes(const ContentFilterContext& context, std::vector<ContentFilterType>& types);
    static void ReportSdchProblem(const ContentFilterContext& context, SdchProblem problem);

    virtual ~ContentFilter() = default;
    ContentFilter(const ContentFilter&) = delete;

    const std::shared_ptr<IOBuffer>& input_buffer() const { return input_buffer_; }
    int input_buffer_size() const { return input_buffer_size_; }
    bool HasPendingInput() const { return !input_.empty(); }
    /// So many bytes stand in the input buffer. False, and nothing changes, while earlier ones are pending.
    bool AcceptInput(int count);
    /// The length is that of the output, and then of what was written there.
    ContentFilterStatus ReadDecoded(char* output, int& length);
    std::string DescribeChain() const;

protected:
    explicit ContentFilter(ContentFilterType type, int buffer_size = kBufferSize)
        : type_(type), input_buffer_(std::make_shared<IOBuffer>(size_t(buffer_size))), input_buffer_size_(buffer_size) {}

    virtual ContentFilterStatus DecodeInto(char* output, int& length) = 0;
    ContentFilterStatus CopyThrough(char* output, int& length);

    ContentFilterType type() const { return type_; }
    std::string_view input_;  // what is pending in the input buffer

private:
    static std::unique_ptr<ContentFilter> MakeFilter(ContentFilterType type, const ContentFilterContext& context);
    void FeedNext();

    const ContentFilterType type_;
    const std::shared_ptr<IOBuffer> input_buffer_;
    const int input_buffer_size_;
    std::unique_ptr<ContentFilter> next_;
    ContentFilterStatus last_status_ = ContentFilterStatus::kWantsInput;
};

}  // namespace net
