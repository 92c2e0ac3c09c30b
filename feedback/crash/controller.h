#pragma once
#include "feedback/crash/reporter.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// The crash reporter as applications use it: configure, start, and later allow uploads, which then go one at a time with a pause between
/// them. The work is done on a serial queue of its own, where all callbacks run.
class ShunwickController : public NSObject {
public:
    static ShunwickController& sharedInstance() { return shared<ShunwickController>(); }
    ShunwickController();  // for sharedInstance only

    // Only while it isn't started.
    void updateConfiguration(const Dictionary& entries);  // keys.h
    void resetConfiguration();                            // to the main bundle's information
    void setUploadingURL(const std::string& url);
    void setUploadInterval(int seconds);  // 0: no uploads
    void setParametersToAddAtUploadTime(Dictionary parameters);

    void start(bool onCurrentThread);
    void stop();  // waits for the queue: never from a callback

    // Only while it is started.
    void addUploadParameter(const std::string& value, const std::string& key);  // for the reports of later crashes
    void removeUploadParameterForKey(const std::string& key);
    void setUploadingEnabled(bool enabled);
    void withShunwickRef(std::function<void(ShunwickRef ref)> callback);  // null when the reporter couldn't be made
    void hasReportToUpload(std::function<void(bool hasReport)> callback);
    void getCrashReportCount(std::function<void(int count)> callback);
    /// For whoever sends reports by hand: the next one if it may go now, else the delay as `sendDelay` tells it.
    void getNextReportConfigurationOrSendDelay(std::function<void(const std::optional<Dictionary>& configuration, int delay)> callback);
    void threadUnsafeSendReportWithConfiguration(const Dictionary& configuration);  // from a callback

    /// Seconds until the next upload may begin; -1: never. On the queue.
    int sendDelay() const;
    void reportWillBeSent();
    void sendStoredCrashReports();

private:
    void didMake() override;
    void requireStopped(const char* operation = __builtin_FUNCTION()) const;
    void requireStarted(const char* operation = __builtin_FUNCTION()) const;
    void createReporter(const Dictionary& configuration);
    void sendNextStoredReport();

    const QueueRef queue_ = Queue::serial("com.quemba.ShunwickQueue");
    std::atomic<bool> started_ = false;
    Dictionary configuration_, uploadTimeParameters_;
    int uploadIntervalInSeconds_ = 0;
    // On the queue.
    ShunwickRef shunwickRef_ = nullptr;
    bool enableUploads_ = false;
    std::shared_ptr<Timer> nextUpload_;
};

/// Sends to the maker's server, at most once an hour unless it is told otherwise.
class QuembaShunwickController : public ShunwickController {
public:
    static QuembaShunwickController& sharedInstance() { return shared<QuembaShunwickController>(); }
    QuembaShunwickController();  // for sharedInstance only

    void useStagingServer(bool staging);
};

}  // namespace dulm
