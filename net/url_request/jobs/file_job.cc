#include "net/url_request/jobs/file_job.h"

#include "net/base/mime_types.h"
#include "net/base/network_delegate.h"
#include "net/runtime/files/file_util.h"
#include "net/runtime/strings.h"
#include "net/url/file_url.h"
#include "net/url_request/jobs/synthetic_jobs.h"

namespace net {

std::shared_ptr<URLRequestJob> FileSchemeHandler::CreateJobFor(URLRequest* request, NetworkDelegate* delegate) {
    FilePath path;
    const bool names_a_path = FileURLToFilePath(request->Url(), path);
    if (!delegate || !delegate->MayAccessFile(*request, path))
        return std::make_shared<FailingRequestJob>(request, delegate, ERR_ACCESS_DENIED);
    if (names_a_path && path.IsAbsolutePath() && path.EndsWithSeparator())
        return std::make_shared<FileDirectoryRequestJob>(request, delegate, path);
    return std::make_shared<FileRequestJob>(request, delegate, path, file_runner_);
}

// ---- A file

void FileRequestJob::Start() {
    const auto facts = std::make_shared<FileFacts>();
    file_runner_->PostTaskAndReply([facts, path = path_] { *facts = GatherFacts(path); },
                                   WhileWorking([this, facts] { FactsGathered(*facts); }));
}

FileRequestJob::FileFacts FileRequestJob::GatherFacts(const FilePath& path) {
    FileFacts facts;
    FileInfo info;
    facts.exists = GetFileInfo(path, info);
    facts.is_directory = info.is_directory;
    facts.size = info.size;
    MimeTypeFromFile(path, facts.mime_type);
    return facts;
}

void FileRequestJob::FactsGathered(const FileFacts& facts) {
    facts_ = facts;
    if (ranges_.size() > 1) return NotifyDone({RequestStatus::FAILED, ERR_REQUEST_RANGE_NOT_SATISFIABLE});
    if (!ranges_.empty()) range_ = ranges_.front();
    if (!facts_.exists) return NotifyDone({RequestStatus::FAILED, ERR_FILE_NOT_FOUND});
    if (facts_.is_directory) return NotifyHeadersReady();  // of a redirect
    const int result = stream_->Open(path_, FileFlagOpen | FileFlagRead | FileFlagAsync, [this](int later) { Opened(later); });
    if (result != ERR_IO_PENDING) Opened(result);
}

void FileRequestJob::Opened(int result) {
    if (result != OK) return NotifyDone({RequestStatus::FAILED, result});
    if (!range_.ResolveAgainstSize(facts_.size)) return NotifyDone({RequestStatus::FAILED, ERR_REQUEST_RANGE_NOT_SATISFIABLE});
    remaining_bytes_ = range_.last - range_.first + 1;
    if (remaining_bytes_ == 0 || range_.first == 0) return Seeked(range_.first);
    const int seeking = stream_->Seek(range_.first, [this](int64_t position) { Seeked(position); });
    if (seeking != ERR_IO_PENDING) Seeked(-1);
}

void FileRequestJob::Seeked(int64_t position) {
    if (position != range_.first) return NotifyDone({RequestStatus::FAILED, ERR_REQUEST_RANGE_NOT_SATISFIABLE});
    set_expected_content_size(remaining_bytes_);
    NotifyHeadersReady();
}

bool FileRequestJob::CheckRedirectResponse(QURL& location, int& status_code) const {
    if (!facts_.is_directory) return false;
    const QURL& url = request()->Url();
    location = url.WithReplacedParts(URLReplacements().Set(kPath, std::string(url.Part(kPath)) + "/"));
    status_code = 301;
    return true;
}

std::unique_ptr<ContentFilter> FileRequestJob::BuildContentFilter() {
    return EndsWithText(path_.value(), ".svgz", MatchCase::kIgnoreAscii) ? ContentFilter::MakeGzipOnly() : nullptr;
}

bool FileRequestJob::ReadRawBytes(std::shared_ptr<IOBuffer> buffer, int size, int& bytes_read) {
    bytes_read = 0;
    const int count = int(std::min<int64_t>(size, remaining_bytes_));
    if (count == 0) return true;
    const int result = stream_->Read(std::move(buffer), count, [this](int later) { ReadFinished(later); });
    if (result == ERR_IO_PENDING)
        StoreStatus({RequestStatus::IO_PENDING});
    else
        NotifyDone({RequestStatus::FAILED, result});
    return false;
}

void FileRequestJob::ReadFinished(int result) {
    if (result > 0) {
        StoreStatus({});
        remaining_bytes_ -= result;
    } else {
        NotifyDone(result == 0 ? RequestStatus() : RequestStatus{RequestStatus::FAILED, result});
    }
    NotifyReadComplete(result);
}

void FileRequestJob::Terminate() {
    stream_.reset();
    URLRequestJob::Terminate();
}

// ---- A folder

void FileDirectoryRequestJob::Start() {
    PostToSelf([this] {
        if (!IsWorking()) return;
        lister_.Start();
        NotifyHeadersReady();
    });
}

void FileDirectoryRequestJob::OnEntry(const DirectoryListerData& entry) {
    if (!std::exchange(has_header_, true)) page_ += MakeDirectoryListingHeader(path_.value());
    const DirectoryEntryInfo& info = entry.info;
    page_ += DirectoryListingEntryLine(info.name.LossyDisplayText(), info.name.value(), info.is_directory, info.size, info.last_modified);
    CompleteRead();
}

void FileDirectoryRequestJob::OnListingDone(int result) {
    if (result != OK) {
        waiting_buffer_.reset();
        return NotifyDone({RequestStatus::FAILED, result});
    }
    is_complete_ = true;
    CompleteRead();
}

bool FileDirectoryRequestJob::ReadRawBytes(std::shared_ptr<IOBuffer> buffer, int size, int& bytes_read) {
    if (TakePage(*buffer, size, bytes_read)) return true;
    waiting_buffer_ = std::move(buffer);
    waiting_size_ = size;
    StoreStatus({RequestStatus::IO_PENDING});
    return false;
}

/// False when more is yet to come.
bool FileDirectoryRequestJob::TakePage(IOBuffer& buffer, int size, int& bytes_read) {
    bytes_read = int(page_.copy(buffer.data(), size_t(size)));
    page_.erase(0, size_t(bytes_read));
    return bytes_read > 0 || is_complete_;
}

void FileDirectoryRequestJob::CompleteRead() {
    int bytes_read = 0;
    if (!waiting_buffer_ || !TakePage(*waiting_buffer_, waiting_size_, bytes_read)) return;
    waiting_buffer_.reset();
    StoreStatus({});
    NotifyReadComplete(bytes_read);
}

void FileDirectoryRequestJob::Terminate() {
    lister_.Cancel();
    URLRequestJob::Terminate();
}

}  // namespace net
