#include "platform/base/encoding.h"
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

void NSURLSession::keepTasks() {
    if (configuration->identifier.empty()) return;
    tasksFile_.emplace(*this, fileOf(configuration->identifier),
                       KeptFile::Owner{.takeIn = [this](const Value& saved) { return restoreTasks(saved); },
                                       .content = [this] { return savedTasks(); },
                                       .format = sealedPropertyList()});
    tasksFile_->read();
}

Value NSURLSession::savedTasks() const {
    std::lock_guard guard(lock_);
    Array notes;
    for (auto& [identifier, task] : tasks_)
        if (!task->load_->body.isStreamed) notes.push_back(noteOf(*task->load_));
    return notes.empty() ? Value() : notes;
}

bool NSURLSession::restoreTasks(const Value& saved) {
    if (!saved.getIf<Array>()) return false;
    std::vector<std::shared_ptr<NSURLSessionTask>> running;
    std::unique_lock guard(lock_);
    for (auto& note : *saved.getIf<Array>()) {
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
        const auto identifier = uint64_t(note["Identifier"].int64());
        load->identifier = tasks_.contains(identifier) ? tasksMade_ + 1 : identifier;  // others may have begun before it could be read
        task->setTaskDescription(note["Description"].string());
        tasks_[load->identifier] = task;
        tasksMade_ = std::max(tasksMade_, load->identifier);
        if (note["Runs"].boolean()) running.push_back(task);
    }
    restored_ += running.size();
    guard.unlock();
    for (auto& task : running) task->resume();
    return true;
}

}  // namespace dulm
