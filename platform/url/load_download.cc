#include <unistd.h>

#include "platform/base/encoding.h"
#include "platform/storage/file_handle.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/property_list.h"
#include "platform/url/load.h"
#include "platform/url/sealed.h"

// What a load does with a body that goes to a file.

namespace dulm {

constexpr const char* partialPrefix = "download-";
constexpr double longestWaitForResume = 7 * 24 * 3600;  // seconds

void NSURLSession::removeForgottenDownloads() {
    auto& files = NSFileManager::defaultManager();
    for (auto& name : files.list(files.temporaryFolder()).valueOr({})) {
        const std::string path = pathAppending(files.temporaryFolder(), name);
        const auto attributes = files.attributes(path);
        if (name.starts_with(partialPrefix) && attributes && -attributes->modified.sinceNow() > longestWaitForResume)
            (void)files.remove(path);
    }
}

bool URLLoad::openFile(Partial& partial) {
    if (partial.path.empty()) {
        const std::string name = partialPrefix + lowercaseHex(randomBytes(8));
        partial.path = pathAppending(NSFileManager::defaultManager().temporaryFolder(), name + ".tmp");
    }
    auto file = NSFileHandle::open(partial.path, NSFileHandle::Open::Appending);
    if (file) partial.file = *file;
    if (!file)
        finish(urlError(NSURLErrorCannotWriteToFile, request_->URL, "cannot write to file", {{NSError::underlyingErrorKey, file.error()}}));
    return bool(file);
}

void URLLoad::write(std::string_view bytes) {
    if (!partial_.file) return;
    if (auto written = partial_.file->write(bytes); !written) {
        partial_.file = nullptr;
        const NSError error = urlError(NSURLErrorCannotWriteToFile, status().currentRequest->URL, "cannot write to file",
                                       {{NSError::underlyingErrorKey, written.error()}});
        return onQueue([self = strong(this), error] {
            self->stopSource();
            self->over_ = true;
            self->line_->endNow([self, error] { self->complete(error); });
        });
    }
    partial_.written += int64_t(bytes.size());
    written_ = partial_.written;
    if (becameDownload_)
        reportWritten();
    else if (!reportIsComing_.exchange(true))
        line_->tell([self = strong(this)] { self->reportWritten(); });
}

void URLLoad::reportWritten() {
    reportIsComing_ = false;
    const int64_t total = written_;
    const int64_t now = total - std::exchange(reported_, total);
    if (now > 0) call([&](auto& delegate, auto& session, auto& task) { delegate.didWriteData(session, task, now, total, expected_); });
}

/// On the delegate's queue, before it hears any data: what comes goes to a file from here on.
void URLLoad::becomeDownload() {
    if (!openFile(partial_)) return;
    auto download = make<NSURLSessionDownloadTask>(strong(this));
    call([&](auto& delegate, auto& session, auto& old) {
        session->replaceTask(old.get(), download);
        becameDownload_ = true;
        delegate.didBecomeDownloadTask(session, old, download);
    });
    std::lock_guard guard(mutex_);
    task = download;
}

void URLLoad::hearFinishedFile() {
    partial_.file = nullptr;
    call([&](auto& delegate, auto& session, auto& task) {
        delegate.didFinishDownloadingToURL(session, task, NSURL::fileURL(partial_.path));
    });
    ::unlink(partial_.path.c_str());  // it may have been moved away
}

/// The file stays where it is, with a note of what it is a part of. Requests hold logins, so the note is sealed.
std::optional<Data> URLLoad::resumeData() {
    if (kind != DownloadLoad || partial_.validator.empty() || partial_.written == 0 || !request_) return {};
    partial_.file = nullptr;
    Dictionary fields;
    for (auto& [name, value] : request_->allHTTPHeaderFields) fields.emplace(name, value);
    auto list = propertyListFromValue(Dictionary{{"URL", request_->URL.absoluteString()},
                                                 {"Fields", fields},
                                                 {"File", lastPathComponent(partial_.path)},
                                                 {"Validator", partial_.validator}});
    if (!list) return {};
    return sealedForThisPhone(*list);
}

std::shared_ptr<URLLoad> URLLoad::fromResumeData(const Session& session, const Data& resumeData) {
    const auto list = unsealedForThisPhone(resumeData);
    const auto note = list ? dictionaryFromPropertyList(*list) : Result<Dictionary>(urlError(NSURLErrorUnknown));
    if (!note) return nullptr;
    const Value all(*note);
    const std::string name = all["File"].string();
    const std::string path = pathAppending(NSFileManager::defaultManager().temporaryFolder(), name);
    const auto attributes = NSFileManager::defaultManager().attributes(path);
    const NSURL url = NSURL::fromString(all["URL"].string());
    if (!url || !name.starts_with(partialPrefix) || name.find('/') != std::string::npos || !attributes) return nullptr;
    auto request = make<NSMutableURLRequest>(url);
    if (auto* fields = all["Fields"].getIf<Dictionary>())
        for (auto& [field, value] : *fields) request->setValue(value.string(), field);
    auto load = make<URLLoad>(session, DownloadLoad, request);
    load->partial_.path = path;
    load->partial_.written = int64_t(attributes->size);
    load->partial_.validator = all["Validator"].string();
    return load;
}

}  // namespace dulm
