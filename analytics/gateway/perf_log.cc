/*
 * Stores the start time of each running scenario under its name and instance, and turns it into a
 * duration on completion. A placeholder waits in a map of its own until it is identified, when its
 * start time moves over to the real scenario. Completing removes the entry and reports both the
 * duration and its bucket, while abandoning removes it without a report. One lock guards both
 * maps.
 */
#include "analytics/gateway/perf_log.h"

#include "analytics/gateway/analytics.h"

namespace dulm {

constexpr const char* launchScenarios[] = {kPerfScenarioAppLaunchSplashToHome, kPerfScenarioAppLaunchHomeNoAnimation,
                                           kPerfScenarioAppLaunchHomePush, kPerfScenarioAppLaunchHomePeek,
                                           kPerfScenarioAppLaunchPaneNoAnimation};
constexpr const char* resumeScenarios[] = {kPerfScenarioAppResumeSplashToHome, kPerfScenarioAppResumeHomeNoAnimation,
                                           kPerfScenarioAppResumeHomePush, kPerfScenarioAppResumeHomePeek,
                                           kPerfScenarioAppResumePaneNoAnimation};

// How many milliseconds wide the buckets are in each of the first seconds.
constexpr uint64_t screenBucketWidths[] = {100, 100, 250, 250, 500};
constexpr uint64_t voiceBucketWidths[] = {100, 250, 250, 250, 500};
constexpr uint64_t usualBucketWidth = 1000;

// An empty result means that the usual width applies from the first second on, as it does for the
// resume scenarios.
static std::span<const uint64_t> bucketWidthsOfScenario(const std::string& name) {
    if (name == kPerfScenarioVoiceEndpointerToW6Success || name == kPerfScenarioVoiceEndpointerToStartRender) return voiceBucketWidths;
    const bool isLaunch = std::count(std::begin(launchScenarios), std::end(launchScenarios), name) > 0;
    if (isLaunch || name == kPerfScenarioWebViewInteractionVanilla) return screenBucketWidths;
    return {};
}

void JEUPerfLog::startScenario(const std::string& name, uint64_t instanceId) {
    auto& log = sharedPerfLog();
    std::lock_guard guard(log.lock_);
    log.scenarios_[{name, instanceId}] = Date::now();
}

void JEUPerfLog::startPlaceholderScenario(const std::string& name, uint64_t instanceId) {
    auto& log = sharedPerfLog();
    std::lock_guard guard(log.lock_);
    log.placeholderScenarios_[{name, instanceId}] = Date::now();
}

void JEUPerfLog::identifyPlaceholderScenario(const std::string& placeholder, const std::string& asScenario) {
    auto& log = sharedPerfLog();
    std::lock_guard guard(log.lock_);
    // Moves the original start time, so the time spent before identification counts too. Only
    // instance 0 is looked up, and nothing happens if that placeholder isn't running.
    if (const auto start = log.placeholderScenarios_.extract({placeholder, 0})) log.scenarios_[{asScenario, 0}] = start.mapped();
}

double JEUPerfLog::completeScenario(const std::string& name, uint64_t instanceId) {
    auto& log = sharedPerfLog();
    std::unique_lock guard(log.lock_);
    // Taking the entry out under the lock lets just one of several threads complete the same run;
    // the others get -1. The lock is released before analytics is called.
    const auto start = log.scenarios_.extract({name, instanceId});
    guard.unlock();
    if (!start) return -1;
    const double duration = Date::now() - start.mapped();
    JEUAnalytics::perfScenario(name, duration);
    JEUAnalytics::perfScenario(name, bucketForScenario(name, duration));
    return duration;
}

void JEUPerfLog::abandonScenario(const std::string& name, uint64_t instanceId) {
    auto& log = sharedPerfLog();
    std::lock_guard guard(log.lock_);
    // The name may stand for a running scenario or a placeholder, so it is erased from both maps;
    // an absent one does no harm.
    log.scenarios_.erase({name, instanceId});
    log.placeholderScenarios_.erase({name, instanceId});
}

void JEUPerfLog::abandonAllLaunchPerfScenarios() {
    abandonScenario(kPerfScenarioPlaceholderAppLaunch);
    // Each call takes the lock for itself and drops instance 0 only. Holding the lock around the
    // loop would mean locking it twice.
    for (const char* name : launchScenarios) abandonScenario(name);
}

void JEUPerfLog::abandonAllResumePerfScenarios() {
    abandonScenario(kPerfScenarioPlaceholderAppResume);
    for (const char* name : resumeScenarios) abandonScenario(name);
}

std::string JEUPerfLog::bucketForScenario(const std::string& name, double seconds) {
    const uint64_t milliseconds = Number(std::max(seconds, 0.0) * 1000).uint64();
    const auto widths = bucketWidthsOfScenario(name);
    // The width depends on the second in which the duration falls. For a launch, 450 ms gives 400
    // - 500, 2300 ms gives 2250 - 2500, and 5400 ms, past the table, gives 5000 - 6000. The widths
    // must divide 1000, or a bucket would reach across into the next second.
    const uint64_t width = milliseconds / 1000 < widths.size() ? widths[milliseconds / 1000] : usualBucketWidth;
    const uint64_t lower = milliseconds / width * width;
    return format("%tu - %tu", lower, lower + width);
}

}  // namespace dulm
