/*
 * Keeps each report in a file until the service has taken it, so that it outlives a lost
 * connection or the end of the process. A new report is written first; then the folder is listed,
 * its files are queued, and each is loaded, sent and deleted. A failure leaves the file for a
 * later pass, and a report that can't be written is sent from memory. The state of each path is
 * shared by all uploaders, which keeps two of them from sending the same file at once.
 */
#include "feedback/uploader.h"

#include "fetcher/session/fetcher_service.h"
#include "foundation/config/hosts.h"
#include "foundation/web/network_errors.h"
#include "messages/feedback/mobile_common.proto.h"
#include "platform/base/retry.h"
#include "platform/base/unset_clock.h"
#include "platform/dispatch/with_answer.h"
#include "platform/storage/file_manager.h"
#include "platform/system/application.h"
#include "platform/system/phone_user.h"

namespace dulm {

constexpr uint32_t archiveVersion = 1;
constexpr double oldestArchiveSeconds = 5'184'000;  // 60 days
// How long a file that looks too old is kept in case the phone's clock is wrong; measured by a
// clock that can't be set.
constexpr Duration longestWrongDate = 24h;
constexpr std::string_view archiveExtension = ".fbr";
constexpr Duration nextAttemptAfter = 30s;  // for what is neither on the disk nor sent

namespace {
/// One at rest goes when somebody looks at the folder, one that was refused only after a pause, however often the network returns, and one
/// that is done never again, though the disk may not let go of it.
struct FeedbackFile {
    // A path seen for the first time is AtRest. enqueuePaths makes it Enqueued and
    // dequeueArchivedReportForUpload UnderWay; from there a connection error leads back to AtRest,
    // another failure to Refused, and success to Leaving. Done means that the removal failed and
    // has to be repeated.
    enum { AtRest, Enqueued, UnderWay, Refused, Done, Leaving } state = AtRest;
    std::optional<Duration> oldSince;  // by a clock that nobody sets
};

/// What all uploaders have in common: the network often comes and goes in bursts, and each time there is a new one.
struct FeedbackFiles : NSObject {
    // Serial, so file jobs run in the order they were scheduled: a folder listed after a write
    // shows the new file, and no other job comes between the check for a free name and the write.
    const QueueRef queue = Queue::serial("com.quemba.FeedbackKit.FileIO", Process::current().background);
    std::map<std::string, FeedbackFile> files;  // by path
    // Reports whose last write failed and that haven't been sent; they exist only as long as the
    // process does.
    std::set<FKFeedbackReportUploader::Archived> unsaved;
    Retry retry{{1min, 6h}};  // a report may be long, and the service may never want it
    // Until the application supplies its own answer, nobody counts as having left.
    std::function<bool(const std::string& userID)> isUserOnPhone = [](auto&) { return true; };
};
}  // namespace

void FKDefaultFileIOSchedulingFunction(Job work) {
    const auto task = std::make_shared<std::atomic<UIApplication::BackgroundTask>>();
    // Runs when the work is done and also when the system's patience ends, perhaps both. The
    // exchange hands the task's ID to the first and the invalid one to the second, so the task
    // isn't ended twice.
    const auto end = [task] {
        UIApplication::sharedApplication().endBackgroundTask(task->exchange(UIApplication::UIBackgroundTaskInvalid));
    };
    *task = UIApplication::sharedApplication().beginBackgroundTask("FeedbackKit", end);
    shared<FeedbackFiles>().queue->async([work = std::move(work), end] {
        work();
        end();
    });
}

FKFeedbackReportUploader::FKFeedbackReportUploader(std::shared_ptr<BVKSessionFetcherService> fetcherService)
    : fetcherService_(fetcherService ? std::move(fetcherService) : make<BVKSessionFetcherService>()) {}

const std::string& FKFeedbackReportUploader::archiveDirectory() {
    if (archiveDirectory_.empty()) archiveDirectory_ = pathAppending(NSFileManager::defaultManager().cachesFolder(), "UserFeedback");
    return archiveDirectory_;
}

// From a report to a file

void FKFeedbackReportUploader::uploadFeedbackReport(const FKFeedbackReport& report) { persistOrUpload(createArchivedReport(report)); }

bool FKFeedbackReportUploader::hasUnsavedReports() { return !shared<FeedbackFiles>().unsaved.empty(); }

void FKFeedbackReportUploader::setIsUserOnPhone(std::function<bool(const std::string&)> isOnPhone) {
    shared<FeedbackFiles>().isUserOnPhone = std::move(isOnPhone);
}

constexpr std::string_view beforeUserID = "-of-";  // in the names of files; a guest's have none

// Reads the ID between the mark and the next "-" or ".": "1700000000-of-42-2.fbr" gives "42".
// Without the mark begin has no meaning, but it isn't used then.
static std::string userOfFile(const std::string& path) {
    const std::string name = lastPathComponent(path);
    const size_t mark = name.find(beforeUserID), begin = mark + beforeUserID.size();
    return mark == std::string::npos ? "" : name.substr(begin, name.find_first_of("-.", begin) - begin);
}

/// Never a guest, who has no ID.
static bool hasLeft(const std::string& userID) { return !userID.empty() && !shared<FeedbackFiles>().isUserOnPhone(userID); }

// Forgets the reports in memory at once and the files after the folder has been listed. Files are
// matched by name, without opening them; an empty ID matches those of guests.
void FKFeedbackReportUploader::forgetReportsOfUser(const std::string& userID) {
    std::erase_if(shared<FeedbackFiles>().unsaved, [&](const Archived& report) { return report->userID == userID; });
    loadArchivedReportPaths([self = strong(this), userID](const std::vector<std::string>& paths, const NSError&) {
        for (const std::string& path : paths)
            if (userOfFile(path) == userID) self->removeFile(path);
    });
}

void FKFeedbackReportUploader::persistOrUpload(const Archived& report) {
    const std::string user = report->userID.empty() ? "" : format("%@%@", beforeUserID, report->userID);
    report->path = pathAppending(archiveDirectory(), format("%d%@%@", report->timestamp(), user, archiveExtension));
    persistArchivedReport(report, [self = strong(this)](const Archived& persisted, const NSError& error) {
        // The report may come from uploadFromMemory on a further attempt. It is taken out first
        // and put back only if the write has failed again and its user is still here.
        shared<FeedbackFiles>().unsaved.erase(persisted);
        if (error && !hasLeft(persisted->userID)) self->uploadFromMemory(persisted);
        // Runs after a failed write too, as older files may be waiting.
        self->uploadAllArchivedFeedbackReports();
    });
}

void FKFeedbackReportUploader::uploadFromMemory(const Archived& report) {
    // No path means that the report lives in memory only: the fetcher then retries by itself, and
    // there is no file to delete.
    report->path.reset();
    shared<FeedbackFiles>().unsaved.insert(report);
    const Job again = [self = strong(this), report] {
        mainQueue()->after(nextAttemptAfter, [self, report] {
            // Half a minute later the report may have been sent or forgotten; only one that is
            // still unsaved goes on, and it tries the disk first.
            if (shared<FeedbackFiles>().unsaved.contains(report)) self->persistOrUpload(report);
        });
    };
    // A refused report isn't sent again before tryAgainLater clears the mark, but the disk still
    // gets its chance every 30 seconds.
    if (report->isRefused) return again();
    uploadArchivedFeedbackReport(report, [self = strong(this), again](const Archived& sent, const NSError& failure) {
        if (!failure) return void(shared<FeedbackFiles>().unsaved.erase(sent));
        sent->isRefused = !isConnectionError(failure);
        self->tryAgainLater();
        again();
    });
}

FKFeedbackReportUploader::Archived FKFeedbackReportUploader::createArchivedReport(const FKFeedbackReport& report) {
    auto archived = make<FKArchivedFeedbackReport>();
    // The report is serialized here, so later changes to it don't reach what is stored or sent.
    archived->reportData = report.exportProto()->data();
    archived->userID = PhoneUser::current().id().value_or("");
    archived->metadata = {sizeof archived->metadata, archiveVersion, int64_t(Date::now().since1970())};
    return archived;
}

/// The path that the bytes have got.
static Result<std::string> writeArchiveFile(const Data& bytes, const std::string& folder, const std::string& wantedPath) {
    auto& files = NSFileManager::defaultManager();
    if (const auto made = files.makeFolder(folder); !made) return made.error();
    const std::string stem = wantedPath.substr(0, wantedPath.rfind(archiveExtension));
    std::string path = wantedPath;
    // Two reports of one second want the same name. If "1700000000-of-42.fbr" is taken, the next
    // becomes "1700000000-of-42-2.fbr", from which userOfFile still reads "42".
    for (int number = 2; files.exists(path); ++number) path = format("%@-%d%@", stem, number, archiveExtension);
    if (!files.write(bytes, path)) return NSError(FKFeedbackReportUploader::errorDomain, FKFeedbackReportUploader::FileNotWritten);
    return path;
}

void FKFeedbackReportUploader::persistArchivedReport(const Archived& report, Handler completionHandler) {
    // Everything the job needs is copied beforehand, so the file queue touches neither the report
    // nor the uploader.
    const auto write = [bytes = report->fileContents(), folder = archiveDirectory(), path = report->path.value_or("")] {
        return writeArchiveFile(bytes, folder, path);
    };
    fileIOSchedulingFunction(withAnswer(write, [report, handler = std::move(completionHandler)](const Result<std::string>& written) {
        // The file may have got a number, so the path is corrected before the handler sees the
        // report.
        if (written) report->path = *written;
        handler(report, written.error());
    }));
}

// From the files to the service

void FKFeedbackReportUploader::uploadAllArchivedFeedbackReports() {
    loadArchivedReportPaths([self = strong(this)](const std::vector<std::string>& paths, const NSError& error) {
        if (error) return;
        self->enqueuePaths(paths);
        self->dequeueArchivedReportForUpload();
    });
}

void FKFeedbackReportUploader::loadArchivedReportPaths(PathsHandler completionHandler) {
    const auto list = [folder = archiveDirectory()] { return NSFileManager::defaultManager().list(folder); };
    const auto take = [folder = archiveDirectory(), handler = std::move(completionHandler)](const Result<std::vector<std::string>>& names) {
        std::vector<std::string> paths;
        // If the folder can't be listed, the handler gets no paths, along with the error.
        for (const std::string& name : names.valueOr({}))
            if (name.ends_with(archiveExtension)) paths.push_back(pathAppending(folder, name));
        handler(paths, names.error());
    };
    fileIOSchedulingFunction(withAnswer(list, take));
}

void FKFeedbackReportUploader::enqueuePaths(const std::vector<std::string>& paths) {
    for (const std::string& path : paths) {
        auto& state = shared<FeedbackFiles>().files[path].state;
        // Only a file at rest is queued. One that is under way, refused or leaving keeps its
        // state, however often the folder is listed.
        if (state == FeedbackFile::AtRest) state = FeedbackFile::Enqueued;
        if (state == FeedbackFile::Done) removeFile(path);
    }
}

/// Answers for how long.
static std::optional<Duration> isOld(const FKArchivedFeedbackReport& report) {
    auto& since = shared<FeedbackFiles>().files[*report.path].oldSince;
    // A date within the limit also ends an earlier suspicion, for instance after the clock has
    // been set right.
    if (Date::now().since1970() - double(report.timestamp()) <= oldestArchiveSeconds) return since = std::nullopt;
    // The first time a file looks too old the answer is zero, so the caller keeps it; only when it
    // still looks old 24 hours later on this clock is it given up.
    if (!since) since = Process::current().engine.now();
    return Process::current().engine.now() - *since;
}

void FKFeedbackReportUploader::dequeueArchivedReportForUpload() {
    auto& files = shared<FeedbackFiles>().files;
    const auto next = std::ranges::find_if(files, [](const auto& one) { return one.second.state == FeedbackFile::Enqueued; });
    if (next == files.end()) return;
    // Marked before the loading begins, so that another call can't pick the same file meanwhile.
    next->second.state = FeedbackFile::UnderWay;
    loadArchivedReportAtPath(next->first, [self = strong(this)](const Archived& report, const NSError& error) {
        // Errors of the uploader's own domain mean an empty or damaged file, which no later
        // attempt would improve. They are passed on as no failure, and that deletes the file.
        if (error) return self->finishWithReport(report, error.domain() == errorDomain ? NSError() : error);  // else it can't be read now
        // Must come before isOld: a report with an impossible date gets the present one and so
        // isn't taken for an old one.
        self->correctDate(report);
        if (hasLeft(userOfFile(*report->path))) return self->finishWithReport(report, {});
        // Under 24 hours the error FileIsOld keeps the file as refused; after that the empty error
        // has it deleted without being sent.
        if (const auto time = isOld(*report))
            return self->finishWithReport(report, *time < longestWrongDate ? NSError(errorDomain, FileIsOld) : NSError());
        self->uploadArchivedFeedbackReport(report, [self](auto&&... outcome) { self->finishWithReport(outcome...); });
    });
}

/// One that a wrong clock has dated counts as new.
void FKFeedbackReportUploader::correctDate(const Archived& report) {
    const Date now = Date::now(), then = Date::since1970(double(report->timestamp()));
    if (then >= firstLikelyDate && then <= now) return;
    report->metadata.timestamp = int64_t(now.since1970());
    // Stores the new date so that the report ages from now on; the name of the file keeps the old
    // one. Should the write fail, the next loading corrects the date again.
    fileIOSchedulingFunction(
        [bytes = report->fileContents(), path = *report->path] { std::ignore = NSFileManager::defaultManager().write(bytes, path); });
}

static Result<> readArchiveFile(const Result<Data>& file, FKArchivedFeedbackReport& report) {
    using Uploader = FKFeedbackReportUploader;
    if (!file) return file.error();
    if (file->empty()) return NSError(Uploader::errorDomain, Uploader::FileIsEmpty);
    return report.readFileContents(*file) ? Result<>() : NSError(Uploader::errorDomain, Uploader::FileIsDamaged);
}

void FKFeedbackReportUploader::loadArchivedReportAtPath(const std::string& path, Handler completionHandler) {
    const auto take = [path, handler = std::move(completionHandler)](const Result<Data>& file) {
        const auto report = make<FKArchivedFeedbackReport>();
        // Set even if reading fails, because finishWithReport finds the file's state by this path.
        report->path = path;
        handler(report, readArchiveFile(file, *report).error());
    };
    fileIOSchedulingFunction(withAnswer([path] { return NSFileManager::defaultManager().read(path); }, take));
}

void FKFeedbackReportUploader::uploadArchivedFeedbackReport(const Archived& report, Handler completionHandler) {
    const auto request = make<NSMutableURLRequest>(NSURL::fromString(hosts::https(hosts::search, "/feedback/submit")));
    request->setValue("application/x-protobuf", "Content-Type");
    const auto fetcher = fetcherService_->fetcherWithRequest(request);
    fetcher->setRetryEnabled(!report->path);  // a file gets its next chance anyway
    fetcher->setComment("FeedbackKit: Uploading user feedback report.");
    fetcher->setBodyData(report->reportData);
    fetcher->beginFetchWithCompletionHandler([self = strong(this), report, handler = std::move(completionHandler)](auto&, auto& error) {
        // The handler comes first, so the file's state is settled before the delegate hears of the
        // outcome.
        handler(report, error);
        const auto listener = self->delegate.lock();
        if (!listener) return;
        if (error)
            listener->didFailToUploadWithError(*self, *report, error);
        else
            listener->didUploadFeedbackReport(*self, *report);
    });
}

void FKFeedbackReportUploader::finishWithReport(const Archived& report, const NSError& failure) {
    auto& common = shared<FeedbackFiles>();
    if (failure) {
        auto& state = common.files[*report->path].state;  // done, when its user has left meanwhile
        // Anything but UnderWay means that the file is being removed, and that must not be undone
        // here. Without a connection the file may go again at the next pass; any other failure
        // makes it wait for tryAgainLater.
        if (state == FeedbackFile::UnderWay) state = isConnectionError(failure) ? FeedbackFile::AtRest : FeedbackFile::Refused;
        tryAgainLater();
    } else {
        deleteArchivedReport(report);
        // A retry that is already waiting is left alone, since refused files depend on it to come
        // back to rest.
        if (!common.retry.isWaiting()) common.retry.stop();  // the next failure begins with a short pause
    }
    // Goes on after a failure as well, so one bad file doesn't hold up those behind it.
    dequeueArchivedReportForUpload();
}

void FKFeedbackReportUploader::tryAgainLater() {
    shared<FeedbackFiles>().retry.later(mainQueue(), [self = strong(this)] {
        // Refused files must be back at rest before the folder is listed, or enqueuePaths would
        // pass them over.
        for (auto& [path, file] : shared<FeedbackFiles>().files)
            if (file.state == FeedbackFile::Refused) file.state = FeedbackFile::AtRest;
        for (auto& report : shared<FeedbackFiles>().unsaved) report->isRefused = false;
        self->uploadAllArchivedFeedbackReports();
    });
}

void FKFeedbackReportUploader::deleteArchivedReport(const Archived& report) {
    if (report->path) removeFile(*report->path);
}

void FKFeedbackReportUploader::removeFile(const std::string& path) {
    auto& state = shared<FeedbackFiles>().files[path].state;
    if (state == FeedbackFile::Leaving) return;  // once: another report may get that path
    state = FeedbackFile::Leaving;
    const auto remove = [path] {
        auto& files = NSFileManager::defaultManager();
        // A file that is already gone counts as removed.
        return files.exists(path) ? files.remove(path) : Result<>();
    };
    fileIOSchedulingFunction(withAnswer(remove, [self = strong(this), path](const Result<>& removed) {
        // With its entry erased, the path starts afresh as AtRest if a new report gets the same
        // name.
        if (removed) return void(shared<FeedbackFiles>().files.erase(path));
        // Still on the disk but not to be sent again: the next listing finds it Done and tries
        // only the removal.
        shared<FeedbackFiles>().files[path].state = FeedbackFile::Done;
        self->tryAgainLater();
    }));
}

}  // namespace dulm
