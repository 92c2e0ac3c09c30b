#pragma once
#include "feedback/archived_report.h"
#include "feedback/report.h"

namespace dulm {

class BVKSessionFetcherService;
class FKFeedbackReportUploader;

class FKFeedbackReportUploaderDelegate {
public:
    virtual ~FKFeedbackReportUploaderDelegate() = default;
    virtual void didUploadFeedbackReport(FKFeedbackReportUploader& uploader, const FKArchivedFeedbackReport& report) = 0;
    virtual void didFailToUploadWithError(FKFeedbackReportUploader& uploader, const FKArchivedFeedbackReport& report,
                                          const NSError& error) = 0;
};

/// Runs the work on the one queue for files, and asks the system for the time to finish it.
void FKDefaultFileIOSchedulingFunction(Job work);

/// Gets reports to the feedback service, also from a phone that is offline or is closed soon after: a report becomes a file first, and the
/// files are sent one after the other, again and again. A file goes when the service has taken it, when it is damaged, or when it has
/// been older than 60 days for a whole day: a clock may be wrong for a moment. Without room for a file the report is sent from memory,
/// where it stays until either works out. Lives on the main thread, where all handlers run, and keeps itself alive while it works.
class FKFeedbackReportUploader : public NSObject {
public:
    static constexpr const char* errorDomain = "com.quemba.FeedbackKit.FKFeedbackReportUploader";
    enum ErrorCode { FileNotWritten = 1, FileIsEmpty = 2, FileIsDamaged = 3, FileIsOld = 4 };

    using Archived = std::shared_ptr<FKArchivedFeedbackReport>;
    using Handler = std::function<void(const Archived& report, const NSError& error)>;
    using PathsHandler = std::function<void(const std::vector<std::string>& paths, const NSError& error)>;

    explicit FKFeedbackReportUploader(std::shared_ptr<BVKSessionFetcherService> fetcherService = nullptr);  // none: one of its own

    std::weak_ptr<FKFeedbackReportUploaderDelegate> delegate;
    std::function<void(Job)> fileIOSchedulingFunction = FKDefaultFileIOSchedulingFunction;
    const std::string& archiveDirectory();
    void setArchiveDirectory(std::string folder) { archiveDirectory_ = std::move(folder); }

    void uploadFeedbackReport(const FKFeedbackReport& report);  // and all that still wait
    void uploadAllArchivedFeedbackReports();
    static bool hasUnsavedReports();                      // neither on the disk nor sent: gone if the program ended now
    void forgetReportsOfUser(const std::string& userID);  // that still wait
    /// Whose account has left the phone, also just before the last program ended, has their reports deleted and not sent.
    static void setIsUserOnPhone(std::function<bool(const std::string& userID)> isOnPhone);

    // The steps of those two.
    static Archived createArchivedReport(const FKFeedbackReport& report);
    /// Where the report's path is taken, it gets a free one beside it.
    void persistArchivedReport(const Archived& report, Handler completionHandler);
    void loadArchivedReportPaths(PathsHandler completionHandler);
    void enqueuePaths(const std::vector<std::string>& paths);
    void dequeueArchivedReportForUpload();
    void loadArchivedReportAtPath(const std::string& path, Handler completionHandler);
    void uploadArchivedFeedbackReport(const Archived& report, Handler completionHandler);
    void deleteArchivedReport(const Archived& report);

private:
    void persistOrUpload(const Archived& report);
    void removeFile(const std::string& path);
    void correctDate(const Archived& report);
    void uploadFromMemory(const Archived& report);
    void finishWithReport(const Archived& report, const NSError& failure);  // without one, the file goes
    void tryAgainLater();

    const std::shared_ptr<BVKSessionFetcherService> fetcherService_;
    std::string archiveDirectory_;
};

}  // namespace dulm
