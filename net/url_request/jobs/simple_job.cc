/*
 * Serves a body held in memory, whole or one range of it, and takes such bodies out of data URLs.
 * Start posts AskForData, which gets the data from ProduceData at once or through a callback;
 * DataProduced then fits the range to the size, and ReadRawBytes hands out the bytes piece by
 * piece. The Range header has to be applied before AskForData runs, because ranges_ is read there.
 */
#include "net/url_request/jobs/simple_job.h"

#include "net/base/mime_types.h"
#include "net/http/http_text.h"
#include "net/runtime/strings.h"
#include "net/runtime/threading/worker_pool.h"
#include "net/url/percent_escape.h"
#include "platform/base/encoding.h"

namespace net {

void RangeRequestJob::ApplyExtraHeaders(const HttpRequestHeaders& headers) {
    std::string range;
    if (headers.FindHeaderValue("Range", range)) ParseBytesRangeHeader(range, ranges_);
}

// ---- From memory

void SimpleRequestJob::Start() {
    // Posted, so that nothing is reported while the caller is still inside Start; the job may have
    // been stopped before the task runs.
    PostToSelf([this] {
        if (IsWorking()) AskForData();
    });
}

void SimpleRequestJob::AskForData() {
    if (ranges_.size() > 1) return NotifyDone({RequestStatus::FAILED, ERR_REQUEST_RANGE_NOT_SATISFIABLE});
    if (!ranges_.empty()) range_ = ranges_.front();
    const int result = ProduceData(mime_type_, charset_, data_, WhileWorking([this](int later) { DataProduced(later); }));
    // ProduceData must either return its result or return ERR_IO_PENDING and call back, but not
    // both, or DataProduced would run twice.
    if (result != ERR_IO_PENDING) DataProduced(result);
}

void SimpleRequestJob::DataProduced(int result) {
    if (result != OK) return NotifyStartFailure({RequestStatus::FAILED, result});
    // Only now is the size known. With ten bytes, "bytes=-3" becomes 7 to 9, and the expected size
    // is 9 - 7 + 1 = 3.
    if (!range_.ResolveAgainstSize(int64_t(data_->size()))) return NotifyDone({RequestStatus::FAILED, ERR_REQUEST_RANGE_NOT_SATISFIABLE});
    next_offset_ = range_.first;
    set_expected_content_size(range_.last - range_.first + 1);
    NotifyHeadersReady();
}

bool SimpleRequestJob::ReadRawBytes(std::shared_ptr<IOBuffer> buffer, int size, int& bytes_read) {
    // The last position is included, hence the + 1. For the range 1 to 2, a large buffer gets 2
    // bytes; next_offset_ is then 3, the count 0, and true with no bytes ends the body.
    const int count = int(std::min<int64_t>(size, range_.last - next_offset_ + 1));
    bytes_read = 0;
    if (count == 0) return true;
    // A body may be large, and the network thread serves others, too.
    const auto copy = [data = data_, buffer, offset = next_offset_, count] { data->copy(buffer->data(), size_t(count), size_t(offset)); };
    // The copy holds its own references to data and buffer and does not touch the job, so it can
    // finish after the job has ended; the reply runs only while the job works.
    const auto reply = WhileWorking([this, count] {
        StoreStatus({});
        NotifyReadComplete(count);
    });
    PostTaskToWorkerPoolAndReply(copy, reply, false);
    // Can move on at once, because the copy has captured the old offset.
    next_offset_ += count;
    StoreStatus({RequestStatus::IO_PENDING});
    return false;
}

// ---- From the URL itself

constexpr uint32_t kUnescapeEverything = kUnescapeSpaces | kUnescapeUrlSpecialChars | kUnescapeControlChars;

static std::string WithoutWhitespace(std::string_view text) {
    std::string result;
    std::copy_if(text.begin(), text.end(), std::back_inserter(result),
                 [](char c) { return c != '\t' && c != '\n' && c != '\r' && c != ' '; });
    return result;
}

/// The parameters behind the type: false when the character set is none.
static bool ReadDataURLParameters(const std::vector<std::string_view>& pieces, std::string& charset, bool& is_base64) {
    constexpr std::string_view charset_mark = "charset=";
    for (size_t i = 1; i < pieces.size(); ++i) {
        // Matches only the exact, lower-case word. Parameters that fit neither branch are ignored,
        // as is a second character set.
        if (!is_base64 && pieces[i] == "base64") {
            is_base64 = true;
        } else if (charset.empty() && pieces[i].starts_with(charset_mark)) {
            charset = pieces[i].substr(charset_mark.size());
            if (!IsHttpToken(charset)) return false;
        }
    }
    return true;
}

std::optional<DataURLContent> ParseDataURL(const QURL& url) {
    const std::string_view text = url.SpecOrEmpty();
    const size_t colon = text.find(':');
    const size_t comma = text.find(',', colon);
    if (colon == text.npos || comma == text.npos) return std::nullopt;
    const std::string head =
        dulm::replaceAll(std::string(text.substr(colon + 1, comma - colon - 1)), "%20", " ");  // the phone escapes them
    // The pieces point into head, which must therefore outlive them.
    const auto pieces = SplitTextAtAnyDelimiter(head, ";");
    std::string_view body = text.substr(comma + 1);

    DataURLContent content;
    bool is_base64 = false;
    if (!ReadDataURLParameters(pieces, content.charset, is_base64)) return std::nullopt;
    if (!pieces.empty()) content.mime_type = lowercaseAscii(pieces.front());
    if (content.mime_type.empty()) {
        content.mime_type = "text/plain";
    } else if (!ParseMimeTypeWithoutParameter(content.mime_type, nullptr, nullptr)) {
        content.mime_type = "text/plain";
        // An invalid type discards its character set too, whereas a missing type keeps it:
        // ";charset=utf-8" stays utf-8.
        content.charset.clear();
    }
    if (content.charset.empty()) content.charset = "US-ASCII";

    if (is_base64) {
        // Unescaped first, since the base64 text may itself contain escapes such as %0A or %3D.
        const auto bytes = dulm::bytesFromBase64(UnescapeURLComponentWithRules(body, kUnescapeEverything));
        if (!bytes) return std::nullopt;
        content.data = *bytes;
        return content;
    }
    const bool keeps_whitespace = content.mime_type.starts_with("text/") || content.mime_type.find("xml") != std::string::npos;
    // Whitespace is removed before unescaping, so that only literal blanks go and escaped ones
    // stay: as an octet-stream, "a b%20c" becomes "ab c".
    content.data = UnescapeURLComponentWithRules(keeps_whitespace ? std::string(body) : WithoutWhitespace(body), kUnescapeEverything);
    return content;
}

// Answers at once and leaves the callback unused.
int DataRequestJob::ProduceData(std::string& mime_type, std::string& charset, std::shared_ptr<const std::string>& data,
                                CompletionCallback) {
    std::optional<DataURLContent> content = ParseDataURL(request()->Url());
    if (!content) return ERR_INVALID_URL;
    mime_type = content->mime_type;
    charset = content->charset;
    data = std::make_shared<const std::string>(std::move(content->data));
    return OK;
}

}  // namespace net
