/*
 * Builds the chain of filters that undoes a body's codings, and moves the bytes along it.
 * FixUpTypes can mend the list of codings before BuildChain makes a filter for each, with the last
 * coding at the head. Raw bytes enter at the head; ReadDecoded lets a filter decode into the input
 * buffer of the next, down to the last one, which writes to the caller's output. The last_status_
 * of each filter steers this: the next one is fed when it says kWantsInput.
 */
#include "net/url_request/filters/content_filter.h"

#include "net/runtime/strings.h"
#include "net/url_request/filters/gzip_filter.h"
#include "net/url_request/filters/sdch_dictionary_store.h"
#include "net/url_request/filters/sdch_filter.h"
#include "net/url_request/url_request_context.h"

namespace net {

constexpr size_t kMostCodings = 5;  // each one takes memory, and a call inside the others' calls

namespace {
/// For bodies that are better left alone.
struct RefusingFilter : ContentFilter {
    RefusingFilter() : ContentFilter(ContentFilterType::kUnsupported) {}
    ContentFilterStatus DecodeInto(char*, int&) override { return ContentFilterStatus::kFailed; }
};
}  // namespace

std::unique_ptr<ContentFilter> ContentFilter::BuildChain(const std::vector<ContentFilterType>& types, const ContentFilterContext& context) {
    // Checked before the filters are made, as each brings a buffer of its own. Five codings still
    // pass; for six the caller gets a filter that fails at the first read, not null.
    if (types.size() > kMostCodings) return std::make_unique<RefusingFilter>();
    std::unique_ptr<ContentFilter> first;
    for (const ContentFilterType type : types) {
        std::unique_ptr<ContentFilter> filter = MakeFilter(type, context);
        if (!filter) return nullptr;
        // For "sdch, gzip" the sdch filter is made first and then hangs behind the gzip one,
        // because the coding applied last must be undone first.
        filter->next_ = std::move(first);
        first = std::move(filter);
    }
    return first;
}

std::unique_ptr<ContentFilter> ContentFilter::MakeFilter(ContentFilterType type, const ContentFilterContext& context) {
    // Rests on the order of the enum, where kDeflate, kGzip and kGzipHelpingSdch come first. Past
    // the next line kSdch and kSdchPossible remain, which need a store of dictionaries.
    if (type <= ContentFilterType::kGzipHelpingSdch) return std::make_unique<GzipContentFilter>(type);
    if (type == ContentFilterType::kUnsupported) return nullptr;
    const URLRequestContext* const requests = context.RequestContext();
    if (!requests || !requests->sdch_dictionary_store || !SdchDictionaryStore::IsSdchEnabled()) return nullptr;
    return std::make_unique<SdchContentFilter>(type, context, *requests->sdch_dictionary_store);
}

std::unique_ptr<ContentFilter> ContentFilter::MakeGzipOnly() { return std::make_unique<GzipContentFilter>(ContentFilterType::kGzip); }

ContentFilterType ContentFilter::TypeForEncoding(std::string_view token) {
    if (EqualsLowercaseLiteral(token, "deflate")) return ContentFilterType::kDeflate;
    if (EqualsLowercaseLiteral(token, "gzip") || EqualsLowercaseLiteral(token, "x-gzip")) return ContentFilterType::kGzip;
    if (EqualsLowercaseLiteral(token, "sdch")) return ContentFilterType::kSdch;
    return ContentFilterType::kUnsupported;
}

const char* ContentFilter::TypeName(ContentFilterType type) {
    // Must keep the order of the enum, since the type is the index.
    constexpr const char* names[] = {
        "FILTER_TYPE_DEFLATE",         "FILTER_TYPE_GZIP",        "FILTER_TYPE_GZIP_HELPING_SDCH", "FILTER_TYPE_SDCH",
        "FILTER_TYPE_SDCH_POSSIBLE  ", "FILTER_TYPE_UNSUPPORTED",
    };
    return size_t(type) < std::size(names) ? names[size_t(type)] : "";
}

void ContentFilter::ReportSdchProblem(const ContentFilterContext& context, SdchProblem problem) {
    SdchDictionaryStore::RecordProblem(problem);
    context.EventLog().LogEventWithParameters(NetLogEventType::SDCH_DECODING_ERROR, [=](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("sdch_problem_code", int32_t(problem));
        parameters.Set("net_error", int32_t(ERR_FAILED));
        return parameters;
    });
}

void ContentFilter::FixUpTypes(const ContentFilterContext& context, std::vector<ContentFilterType>& types) {
    const size_t count = types.size();
    const bool begins_with_sdch = count > 0 && types.front() == ContentFilterType::kSdch;
    if (!context.AdvertisedDictionaries()) {
        if (count > 1) ReportSdchProblem(context, SdchProblem::MULTIENCODING_FOR_NON_SDCH_REQUEST);
        if (count == 1 && begins_with_sdch) ReportSdchProblem(context, SdchProblem::SDCH_CONTENT_ENCODE_FOR_NON_SDCH_REQUEST);
        return;
    }
    if (begins_with_sdch) {
        if (count > 1) return;
        types.push_back(ContentFilterType::kGzipHelpingSdch);  // a proxy may have undone the outer coding, or only its name
        return ReportSdchProblem(context, SdchProblem::OPTIONAL_GUNZIP_ENCODING_ADDED);
    }
    // A proxy may have removed the names of both. If the body doesn't look like them, it passes unchanged.
    using enum SdchProblem;
    constexpr SdchProblem html[] = {ADDED_CONTENT_ENCODING, FIXED_CONTENT_ENCODING, FIXED_CONTENT_ENCODINGS};
    constexpr SdchProblem other[] = {BINARY_ADDED_CONTENT_ENCODING, BINARY_FIXED_CONTENT_ENCODING, BINARY_FIXED_CONTENT_ENCODINGS};
    const bool is_html = StartsWithText(context.MimeType(), "text/html", MatchCase::kIgnoreAscii);
    const size_t which = std::min<size_t>(count, 2);
    ReportSdchProblem(context, is_html ? html[which] : other[which]);
    // Each goes to the front, so {kGzip} becomes {kSdchPossible, kGzipHelpingSdch, kGzip} and the
    // named gzip is undone first. Both count toward kMostCodings: four named codings become six,
    // which BuildChain refuses.
    for (const auto type : {ContentFilterType::kGzipHelpingSdch, ContentFilterType::kSdchPossible}) types.insert(types.begin(), type);
}

bool ContentFilter::AcceptInput(int count) {
    if (count <= 0 || count > input_buffer_size_ || HasPendingInput()) return false;
    input_ = {input_buffer_->data(), size_t(count)};
    last_status_ = ContentFilterStatus::kReady;
    return true;
}

ContentFilterStatus ContentFilter::ReadDecoded(char* output, int& length) {
    using enum ContentFilterStatus;
    if (last_status_ == kFailed) return kFailed;
    if (!next_) return last_status_ = DecodeInto(output, length);
    // This filter has nothing left to decode, but the next may still hold output.
    if (last_status_ == kWantsInput && !HasPendingInput()) return next_->ReadDecoded(output, length);
    for (const int capacity = length;;) {
        if (next_->last_status_ == kWantsInput) FeedNext();
        if (last_status_ == kFailed) return kFailed;
        length = capacity;
        next_->ReadDecoded(output, length);
        if (last_status_ == kWantsInput) return next_->last_status_;
        // The next one may swallow input without giving output, as with part of a header. While
        // this filter has more to decode, it goes round again rather than return nothing.
        const bool came_to_nothing = last_status_ == kReady && next_->last_status_ == kWantsInput && length == 0;
        if (!came_to_nothing) return next_->last_status_ == kFailed ? kFailed : kReady;
    }
}

/// Straight into the next one's buffer.
void ContentFilter::FeedNext() {
    // The next buffer is written from its start, so the next filter must have used up its input.
    // If no bytes come out, AcceptInput refuses the 0 and the next keeps wanting input.
    int length = next_->input_buffer_size_;
    last_status_ = DecodeInto(next_->input_buffer_->data(), length);
    if (last_status_ != ContentFilterStatus::kFailed) next_->AcceptInput(length);
}

ContentFilterStatus ContentFilter::CopyThrough(char* output, int& length) {
    // Takes the lesser of room and pending bytes: with 10 pending and room for 4, length becomes
    // 4, 6 stay, and the status is kReady.
    length = int(input_.copy(output, size_t(length)));
    input_.remove_prefix(size_t(length));
    return HasPendingInput() ? ContentFilterStatus::kReady : ContentFilterStatus::kWantsInput;
}

std::string ContentFilter::DescribeChain() const {
    const std::string name = TypeName(type_);
    return next_ ? name + "," + next_->DescribeChain() : name;
}

}  // namespace net
