/*
 * Collects the bytes of a download in a file of the temporary folder and keeps what is needed to
 * ask for the rest later. `begin` works out where the body of a response belongs, opens the file
 * and cuts it there; `write` then appends and counts. `resumeData` seals file name, request and
 * validator into a note, and `fromResumeData` makes an equal object from it. `size_` is both the
 * count of bytes kept and the offset asked for next, so it has to match the file.
 */
#include "platform/url/loading/download_file.h"

#include "platform/base/encoding.h"
#include "platform/storage/file_handle.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/property_list.h"
#include "platform/url/sealed.h"
#include "platform/url/session.h"

namespace dulm {

// The sweep deletes only names that begin with this, and `fromResumeData` accepts no others. A
// change would strand the files and notes made before it.
constexpr const char* partialPrefix = "download-";
constexpr double longestWaitForResume = 7 * 24 * 3600;  // seconds

static std::string inTemporaryFolder(const std::string& name) {
    return pathAppending(NSFileManager::defaultManager().temporaryFolder(), name);
}

void NSURLSession::removeForgottenDownloads() {
    auto& files = NSFileManager::defaultManager();
    for (auto& name : files.list(files.temporaryFolder()).valueOr({})) {
        const auto attributes = files.attributes(inTemporaryFolder(name));
        // A past date gives a negative interval, hence the minus: a file changed eight days ago
        // yields 691200 seconds, more than the 604800 allowed.
        if (name.starts_with(partialPrefix) && attributes && -attributes->modified.sinceNow() > longestWaitForResume)
            (void)files.remove(inTemporaryFolder(name));
    }
}

void NSURLSession::removeDownload(const Data& resumeData) {
    if (auto download = DownloadFile::fromResumeData(resumeData)) download->first.remove();
}

static NSError cannotWrite(const NSURL& source, const NSError& why) {
    return urlError(NSURLErrorCannotWriteToFile, source, "cannot write to file", {{NSError::underlyingErrorKey, why}});
}

Result<> DownloadFile::open(const NSURL& source) {
    // A name is chosen once per object; opening again goes on with the same file.
    if (path_.empty()) path_ = inTemporaryFolder(partialPrefix + lowercaseHex(randomBytes(8)) + ".tmp");
    const auto file = NSFileHandle::open(path_, NSFileHandle::Open::Appending);
    if (!file) return cannotWrite(source, file.error());
    file_ = *file;
    return {};
}

Result<> DownloadFile::write(std::string_view bytes, const NSURL& source) {
    // After a failed write the file is closed, so bytes that still come are dropped as a success
    // and the failure is reported once.
    if (!file_) return {};
    if (const auto written = file_->write(bytes); !written) {
        close();
        return cannotWrite(source, written.error());
    }
    size_ += int64_t(bytes.size());
    return {};
}

void DownloadFile::remove() {
    if (!path_.empty()) (void)NSFileManager::defaultManager().remove(path_);
}

// Going on

void DownloadFile::askForTheRest(HTTPHeaderFields& fields) const {
    if (size_ == 0) return;
    // With 500 bytes kept this asks for "bytes=500-", as offsets count from zero. If-Range makes
    // the server send the whole thing with a 200 if the validator no longer matches.
    fields.set("Range", "bytes=" + std::to_string(size_) + "-");
    fields.set("If-Range", validator_);
}

/// Where the bytes of a partial response belong: not always where it was asked to begin.
static int64_t offsetOfPart(const NSHTTPURLResponse& response, int64_t asked) {
    if (response.statusCode != 206 || asked == 0) return 0;
    const std::string range = response.allHeaderFields.value("Content-Range").value_or("");
    return range.starts_with("bytes ") ? std::max(integerFromText(range.substr(6)), int64_t(0)) : asked;
}

static std::string validatorOf(NSURLRequest& request, const NSHTTPURLResponse& response) {
    const auto& fields = response.allHeaderFields;
    const bool isContent = response.statusCode == 200 || response.statusCode == 206;
    if (request.HTTPMethod != "GET" || !isContent || fields.contains("Content-Encoding")) return "";
    const std::string tag = fields.value("ETag").value_or("");
    // A weak tag doesn't promise equal bytes, so the date is taken instead. An empty result means
    // that `resumeData` will give no note.
    return tag.empty() || tag.starts_with("W/") ? fields.value("Last-Modified").value_or("") : tag;
}

Result<> DownloadFile::begin(NSURLRequest& request, const NSURLResponse& response) {
    int64_t offset = 0;
    if (const auto* http = dynamic_cast<const NSHTTPURLResponse*>(&response)) {
        offset = offsetOfPart(*http, size_);
        // With 500 bytes kept, a part that begins at 600 would leave a hole of 100.
        if (offset > size_) return urlError(NSURLErrorBadServerResponse, request.URL, "bytes are missing");
        if (http->statusCode >= 300) *this = {};  // an error must not take the place of what has come so far
        validator_ = validatorOf(request, *http);
    }
    if (auto opened = open(request.URL); !opened || offset == size_) return opened;
    // The file is open for appending, so its end decides where the next bytes land. With 500 kept,
    // a 200 cuts to 0 and a part from 300 cuts to 300.
    if (auto cut = file_->truncate(uint64_t(offset)); !cut) return cut;  // the server has something else now, or goes further back
    size_ = offset;
    return {};
}

/// Requests hold logins, so the note is sealed.
std::optional<Data> DownloadFile::resumeData(NSURLRequest& request) {
    if (validator_.empty() || size_ == 0) return {};
    close();
    const Dictionary fields(request.allHTTPHeaderFields.begin(), request.allHTTPHeaderFields.end());
    const auto note = sealedPropertyList().encode(Dictionary{
        {"URL", request.URL.absoluteString()}, {"Fields", fields}, {"File", lastPathComponent(path_)}, {"Validator", validator_}});
    return note ? std::optional(*note) : std::nullopt;
}

std::optional<std::pair<DownloadFile, std::shared_ptr<NSURLRequest>>> DownloadFile::fromResumeData(const Data& resumeData) {
    const Value note = sealedPropertyList().decode(resumeData).valueOr({});
    const std::string name = note["File"].string();
    const NSURL url = NSURL::fromString(note["URL"].string());
    // The name must stay a plain one of ours, because `removeDownload` deletes whatever file this
    // finds.
    if (!url || !name.starts_with(partialPrefix) || name.find('/') != std::string::npos) return {};
    DownloadFile file;
    file.path_ = inTemporaryFolder(name);
    const auto attributes = NSFileManager::defaultManager().attributes(file.path_);
    if (!attributes) return {};
    // The size comes from the disk and not from the note, so the next request begins at the file's
    // real end.
    file.size_ = int64_t(attributes->size);
    file.validator_ = note["Validator"].string();
    const auto request = make<NSMutableURLRequest>(url);
    if (auto* fields = note["Fields"].getIf<Dictionary>())
        for (auto& [field, value] : *fields) request->setValue(value.string(), field);
    return std::pair(file, request);
}

}  // namespace dulm
