/*
 * Holds the crash reporter's configuration while stopped, makes the reporter from it on start, and
 * then sends stored reports one at a time. The setters change plain members without a lock and
 * therefore demand the stopped state; after the start, work on the reporter goes to the serial
 * queue, except where a method says otherwise. Enabling uploads, a change of reachability and the
 * timer of an earlier attempt all lead to sendNextStoredReport. The time of the last submission is
 * kept in the user defaults, so the pause holds from one run to the next.
 */
#include "feedback/crash/controller.h"

#include "feedback/crash/keys.h"
#include "foundation/config/hosts.h"
#include "foundation/config/reachability.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/assertion_handler.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"

namespace dulm {

constexpr const char* lastSubmissionKey = "com.quemba.Shunwick.LastSubmission";
constexpr int usualUploadIntervalSeconds = 3600;

ShunwickController::ShunwickController() { resetConfiguration(); }

void ShunwickController::didMake() {
    NSNotificationCenter::defaultCenter().addObserver(this, kVRNReachabilityChangedNotification, nullptr,
                                                      [this](auto&) { sendStoredCrashReports(); });
}

// The default argument is evaluated at the call, so the message names the method that came at the
// wrong time.
void ShunwickController::requireStopped(const char* operation) const {
    assertThat(!started_, "The controller must not be started when %@ is called", operation);
}

void ShunwickController::requireStarted(const char* operation) const {
    assertThat(started_, "The controller must be started before %@ is called", operation);
}

// Configuration

void ShunwickController::updateConfiguration(const Dictionary& entries) {
    requireStopped();
    for (const auto& [key, value] : entries) configuration_[key] = value;
    // The interval moves from the dictionary into its own member. Its value is read and clamped
    // before setUploadInterval erases the entry that the iterator points to.
    if (const auto interval = configuration_.find(shunwick_keys::reportInterval); interval != configuration_.end())
        setUploadInterval(int(std::clamp<int64_t>(interval->second.int64(), 0, INT_MAX)));
}

void ShunwickController::resetConfiguration() {
    requireStopped();
    configuration_.clear();
    uploadTimeParameters_.clear();
    // With 0, uploads stay off unless the bundle's information names an interval or
    // setUploadInterval is called later.
    uploadIntervalInSeconds_ = 0;
    updateConfiguration(NSBundle::mainBundle().infoDictionary());
}

void ShunwickController::setUploadingURL(const std::string& url) {
    requireStopped();
    configuration_[shunwick_keys::url] = url;
}

void ShunwickController::setUploadInterval(int seconds) {
    requireStopped();
    configuration_.erase(shunwick_keys::reportInterval);
    uploadIntervalInSeconds_ = std::max(0, seconds);
}

void ShunwickController::setParametersToAddAtUploadTime(Dictionary parameters) {
    requireStopped();
    uploadTimeParameters_ = std::move(parameters);
}

// The reporter

void ShunwickController::start(bool onCurrentThread) {
    if (started_.exchange(true)) return;
    if (onCurrentThread) return createReporter(configuration_);
    // The job takes a copy, because after a quick stop the setters may change the member before
    // the queue gets here.
    queue_->async(weakly(this, [this, configuration = configuration_] { createReporter(configuration); }));
}

void ShunwickController::createReporter(const Dictionary& configuration) {
    shunwickRef_ = ShunwickCreate(configuration);
    if (const std::string& machine = UIDevice::current().machine; !machine.empty()) ShunwickSetKeyValue(shunwickRef_, "platform", machine);
}

void ShunwickController::stop() {
    if (!started_.exchange(false)) return;
    // Jobs queued earlier run first and still find the reporter. Those that come later find null,
    // for which sendDelay says -1.
    queue_->sync([this] {
        if (nextUpload_) nextUpload_->invalidate();
        ShunwickRelease(std::exchange(shunwickRef_, nullptr));
    });
}

void ShunwickController::withShunwickRef(std::function<void(ShunwickRef)> callback) {
    requireStarted();
    queue_->async(weakly(this, [this, callback = std::move(callback)] { callback(shunwickRef_); }));
}

void ShunwickController::addUploadParameter(const std::string& value, const std::string& key) {
    requireStarted();
    queue_->async(weakly(this, [=, this] { ShunwickSetKeyValue(shunwickRef_, key, value); }));
}

void ShunwickController::removeUploadParameterForKey(const std::string& key) {
    requireStarted();
    queue_->async(weakly(this, [=, this] { ShunwickRemoveKeyValue(shunwickRef_, key); }));
}

void ShunwickController::hasReportToUpload(std::function<void(bool)> callback) {
    requireStarted();
    queue_->async(weakly(this, [this, callback = std::move(callback)] { callback(ShunwickGetCrashReportCount(shunwickRef_) > 0); }));
}

void ShunwickController::getCrashReportCount(std::function<void(int)> callback) {
    requireStarted();
    queue_->async(weakly(this, [this, callback = std::move(callback)] { callback(ShunwickGetCrashReportCount(shunwickRef_)); }));
}

// Uploads

void ShunwickController::setUploadingEnabled(bool enabled) {
    requireStarted();
    queue_->async(weakly(this, [this, enabled] {
        // Enabling twice starts no second round.
        if (std::exchange(enableUploads_, enabled) == enabled) return;
        if (nextUpload_) nextUpload_->invalidate();
        if (enabled) sendStoredCrashReports();
    }));
}

int ShunwickController::sendDelay() const {
    if (!shunwickRef_ || uploadIntervalInSeconds_ <= 0 || !enableUploads_) return -1;
    const Date last(NSUserDefaults::standardUserDefaults().doubleForKey(lastSubmissionKey));
    if (isTimeAgain(last, uploadIntervalInSeconds_)) return 0;
    // sinceNow is negative for the past: with an interval of 3600 and a submission 600 seconds
    // ago, 3000 remain. The cast cuts a rest below one second to 0, which means now.
    return int(std::min<double>(uploadIntervalInSeconds_ + last.sinceNow(), INT_MAX));
}

// Called before the upload, so that a failed try counts for the pause as well.
void ShunwickController::reportWillBeSent() {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    defaults.setObject(Date::now().sinceReferenceDate(), lastSubmissionKey);
    defaults.synchronize();
}

void ShunwickController::sendStoredCrashReports() {
    queue_->async(weakly(this, [this] { sendNextStoredReport(); }));
}

static bool isNetworkThere() {
    const auto flags = PhoneNetwork::current().flags(hosts::crashReports);
    // Only a known lack of reachability holds reports back; unknown flags count as a network.
    return !flags || *flags & kSCNetworkReachabilityFlagsReachable;
}

/// Each report has one try. Without a network it would be wasted, so they wait for the next change there.
void ShunwickController::sendNextStoredReport() {
    if (ShunwickGetCrashReportCount(shunwickRef_) == 0) return;
    // -1 ends here without a timer, and so does 0 without a network, where the reachability
    // notification starts the next attempt. A positive delay sets the timer, as does an upload
    // that leaves further reports: with the usual interval, the next goes 3600 seconds later.
    int delay = sendDelay();
    if (delay == 0 && isNetworkThere()) {
        reportWillBeSent();
        ShunwickUploadNextReportWithParameters(shunwickRef_, uploadTimeParameters_);
        if (ShunwickGetCrashReportCount(shunwickRef_) > 0) delay = uploadIntervalInSeconds_;
    }
    if (delay <= 0) return;
    // Several triggers may lead here while a timer is waiting; without this, each would add
    // another chain of uploads.
    if (nextUpload_) nextUpload_->invalidate();
    nextUpload_ = mainQueue()->after(1s * delay, weakly(this, [this] { sendStoredCrashReports(); }));
}

void ShunwickController::getNextReportConfigurationOrSendDelay(std::function<void(const std::optional<Dictionary>&, int)> callback) {
    requireStarted();
    queue_->async(weakly(this, [this, callback = std::move(callback)] {
        if (const int delay = sendDelay(); delay != 0) return callback(std::nullopt, delay);
        // The pause begins when the configuration is handed out, whether or not the caller then
        // sends the report.
        reportWillBeSent();
        callback(ShunwickGetNextReportConfiguration(shunwickRef_), 0);
    }));
}

void ShunwickController::threadUnsafeSendReportWithConfiguration(const Dictionary& configuration) {
    requireStarted();
    // Runs on the caller's thread and neither checks nor records the pause, since
    // getNextReportConfigurationOrSendDelay has done both.
    ShunwickUploadReportWithParametersAndConfiguration(shunwickRef_, uploadTimeParameters_, configuration);
}

// The maker's server

QuembaShunwickController::QuembaShunwickController() {
    // The base class has already merged these entries and dropped the interval from its
    // dictionary, so the bundle is asked again. The defaults fill gaps only.
    const Dictionary info = NSBundle::mainBundle().infoDictionary();
    if (!info.contains(shunwick_keys::reportInterval)) setUploadInterval(usualUploadIntervalSeconds);
    if (!info.contains(shunwick_keys::url)) useStagingServer(false);
}

void QuembaShunwickController::useStagingServer(bool staging) {
    setUploadingURL(hosts::https(hosts::crashReports, staging ? "/crash/staging" : "/crash/report"));
}

}  // namespace dulm
