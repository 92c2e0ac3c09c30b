#pragma once
#include <atomic>

#include "fetcher/session/guarded.h"
#include "platform/dispatch/process.h"
#include "platform/url/request.h"

namespace dulm {

/// What the records of all fetchers have in common: a folder for each run of the program, an overview there in HTML, and a
/// text for each fetch. Off until somebody switches it on. May be used on any thread.
class BVKFetchLog : public NSObject, private Guarded {
public:
    static constexpr const char* symlinkNameSuffix = "_log_newest.html";
    static constexpr const char* htmlFileName = "aperçu_http_log.html";

    bool isLoggingEnabled() const { return enabled_; }
    virtual void setLoggingEnabled(bool enabled) { enabled_ = enabled; }
    bool isLoggingToFileEnabled() const { return toFile_; }  // else the text is kept on the fetcher only
    void setLoggingToFileEnabled(bool enabled) { toFile_ = enabled; }

    // Chosen on first use when nobody sets them before. Empty: there is none.
    std::string loggingDirectory();
    void setLoggingDirectory(std::string path) { write(directory_, std::move(path)); }
    std::string logDirectoryForCurrentRun();
    void setLogDirectoryForCurrentRun(std::string path) { write(runDirectory_, std::move(path)); }
    std::string loggingProcessName();
    void setLoggingProcessName(std::string name) { write(processName_, std::move(name)); }
    std::string loggingDateStamp();
    void setLoggingDateStamp(std::string stamp) { write(dateStamp_, std::move(stamp)); }
    std::string processNameLogPrefix();

    void deleteLogDirectoriesOlderThanDate(Date date);
    void deleteRecords();  // also this run's

protected:
    /// The names that files begin with, and the class that speaks to the system's log.
    BVKFetchLog(const char* filePrefix, const char* fetcherClass) : filePrefix_(filePrefix), fetcherClass_(fetcherClass) {}

    /// A body as it can be read: JSON in many lines, other text as it is; none when it isn't text.
    struct Body {
        std::optional<std::string> text;
        Value json;
    };
    static Body formattedStringFromData(const std::optional<Data>& data, const std::string& contentType);
    /// The same for what is sent. Of multipart bodies the parts that are text, of others at least the size.
    static std::string stringFromStreamData(const Data& data, const std::string& contentType);

    /// One fetch, or one step of it, in the words of its fetcher.
    struct Record {
        std::string comment, redirectedFrom;
        std::string elapsedInHTML, elapsedInText;
        std::shared_ptr<NSMutableURLRequest> request;
        uint64_t requestLength = 0;
        std::string requestBody, unknownRequestType;
        std::shared_ptr<NSURLResponse> response;
        std::string status;  // in words
        uint64_t responseLength = 0;
        std::optional<Data> responseData;
        std::string responseBody;       // in place of the real one
        std::string responseBodyWords;  // when it can't be read
        std::string unknownResponseType;
        NSError error;
    };
    bool isReady() { return enabled_ && !logDirectoryForCurrentRun().empty(); }
    /// Writes it, and answers the text.
    std::string writeRecord(const Record& record);

private:
    struct File {
        std::string name, extension;
        bool isImage = false;
    };
    std::string html(const Record& record, const std::string& textFile, const File& body, const Value& json);
    std::string text(const Record& record, const Body& body);
    File writeBody(int number, const Record& record, const Body& body);
    void writeFile(const std::string& name, std::string_view content);
    void addToOverview(const std::string& html);

    const char *const filePrefix_, *const fetcherClass_;
    std::atomic<bool> enabled_{false}, toFile_{true};
    // All guarded by the lock, as is the overview.
    std::string directory_, runDirectory_, processName_, dateStamp_, prefix_;
    int count_ = 0;
    bool hasSearchedName_ = false, hasAnnounced_ = false;
};

}  // namespace dulm
