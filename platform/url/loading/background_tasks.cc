#include "platform/base/encoding.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/property_list.h"
#include "platform/system/security.h"
#include "platform/url/loading/load.h"
#include "platform/url/sealed.h"

// The tasks of background sessions, written down so that the next program can go on with them. Requests hold logins, so
// the file is sealed.

namespace dulm {

static std::string fileOf(const std::string& identifier) {
    const std::string folder = pathAppending(NSFileManager::defaultManager().libraryFolder(), "URL Sessions");
    return pathAppending(folder, lowercaseHex(sha1(identifier)));
}

static Value noteOf(const URLLoad& load) {
    const URLLoad::Status status = load.status();
    const NSMutableURLRequest& request = *load.originalRequest;
    Dictionary fields;
    for (auto& [name, value] : request.allHTTPHeaderFields) fields.emplace(name, value);
    Dictionary note{{"Identifier", load.identifier},
                    {"Kind", int(load.kind)},
                    {"Description", status.description},
                    {"Runs", status.state == NSURLSessionTask::NSURLSessionTaskStateRunning},
                    {"URL", request.URL.absoluteString()},
                    {"Method", request.HTTPMethod},
                    {"Timeout", seconds(request.timeoutInterval)},
                    {"Fields", fields},
                    {"Cookies", request.HTTPShouldHandleCookies},
                    {"BodyFile", load.body.file}};
    if (auto body = load.body.data ? load.body.data : request.HTTPBody) note.emplace("Body", *body);
    return note;
}

void NSURLSession::saveTasks() {
    if (configuration->identifier.empty()) return;
    auto& files = NSFileManager::defaultManager();
    const std::string file = fileOf(configuration->identifier);
    std::lock_guard guard(lock_);  // one after the other, the newest last
    Array notes;
    for (auto& [identifier, task] : tasks_)
        if (!task->load_->body.isStreamed) notes.push_back(noteOf(*task->load_));
    if (notes.empty()) return void(files.remove(file).error());
    const auto list = propertyListFromValue(notes);
    const auto sealed = list ? sealedForThisPhone(*list) : std::nullopt;
    const bool isSaved = sealed && files.makeFolder(parentOfPath(file)) && files.write(*sealed, file);
    if (!isSaved) complain("The tasks of a background session can't be saved: a restart will lose them.");
}

void NSURLSession::restoreTasks() {
    if (configuration->identifier.empty()) return;
    const auto sealed = NSFileManager::defaultManager().read(fileOf(configuration->identifier));
    const auto list = sealed ? unsealedForThisPhone(*sealed) : std::nullopt;
    const auto notes = list ? valueFromPropertyList(*list) : Result<Value>(urlError(NSURLErrorUnknown));
    if (!notes || !notes->getIf<Array>()) return;
    std::vector<std::shared_ptr<NSURLSessionTask>> running;
    for (auto& note : *notes->getIf<Array>()) {
        auto request = make<NSMutableURLRequest>(NSURL::fromString(note["URL"].string()), durationFromSeconds(note["Timeout"].real()));
        request->HTTPMethod = note["Method"].string();
        request->HTTPShouldHandleCookies = note["Cookies"].boolean();
        if (auto* fields = note["Fields"].getIf<Dictionary>())
            for (auto& [name, value] : *fields) request->setValue(value.string(), name);
        UploadBody body{.file = note["BodyFile"].string()};
        const auto kind = URLLoad::Kind(note["Kind"].int64());
        if (auto* data = note["Body"].getIf<Data>()) (kind == URLLoad::UploadLoad ? body.data : request->HTTPBody) = *data;
        auto load = make<URLLoad>(strong(this), kind, request, body);
        std::shared_ptr<NSURLSessionTask> task;
        if (kind == URLLoad::DownloadLoad)
            task = make<NSURLSessionDownloadTask>(load);
        else
            task = make<NSURLSessionUploadTask>(load);
        load->task = task;
        load->identifier = uint64_t(note["Identifier"].int64());
        task->setTaskDescription(note["Description"].string());
        tasks_[load->identifier] = task;
        tasksMade_ = std::max(tasksMade_, load->identifier);
        if (note["Runs"].boolean()) running.push_back(task);
    }
    restored_ = running.size();
    for (auto& task : running) task->resume();
}

}  // namespace dulm
