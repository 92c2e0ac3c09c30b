#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

inline constexpr const char* kPerfScenarioPlaceholderAppLaunch = "kPerfScenarioPlaceholderAppLaunch";
inline constexpr const char* kPerfScenarioAppLaunchSplashToHome = "kPerfScenarioAppLaunchSplashToHome";
inline constexpr const char* kPerfScenarioAppLaunchHomeNoAnimation = "kPerfScenarioAppLaunchHomeNoAnimation";
inline constexpr const char* kPerfScenarioAppLaunchHomePush = "kPerfScenarioAppLaunchHomePush";
inline constexpr const char* kPerfScenarioAppLaunchHomePeek = "kPerfScenarioAppLaunchHomePeek";
inline constexpr const char* kPerfScenarioAppLaunchPaneNoAnimation = "kPerfScenarioAppLaunchPaneNoAnimation";
inline constexpr const char* kPerfScenarioPlaceholderAppResume = "kPerfScenarioPlaceholderAppResume";
inline constexpr const char* kPerfScenarioAppResumeSplashToHome = "kPerfScenarioAppResumeSplashToHome";
inline constexpr const char* kPerfScenarioAppResumeHomeNoAnimation = "kPerfScenarioAppResumeHomeNoAnimation";
inline constexpr const char* kPerfScenarioAppResumeHomePush = "kPerfScenarioAppResumeHomePush";
inline constexpr const char* kPerfScenarioAppResumeHomePeek = "kPerfScenarioAppResumeHomePeek";
inline constexpr const char* kPerfScenarioAppResumePaneNoAnimation = "kPerfScenarioAppResumePaneNoAnimation";
inline constexpr const char* kPerfScenarioVoiceEndpointerToW6Success = "kPerfScenarioVoiceEndpointerToW6Success";
inline constexpr const char* kPerfScenarioVoiceEndpointerToStartRender = "kPerfScenarioVoiceEndpointerToStartRender";
inline constexpr const char* kPerfScenarioWebViewInteractionVanilla = "kPerfScenarioWebViewInteractionVanilla";

/// Measures what the user waits for, and tells analytics of each completed scenario: as a timing, and as an event with a bucket. Several
/// instances of one scenario may run side by side. Any thread may call it.
class JEUPerfLog : public NSObject {
public:
    static void startScenario(const std::string& name, uint64_t instanceId = 0);  // again, when it runs already
    /// For a start that doesn't know yet what it will turn into. It can't be completed before it is identified.
    static void startPlaceholderScenario(const std::string& name, uint64_t instanceId = 0);
    static void identifyPlaceholderScenario(const std::string& placeholder, const std::string& asScenario);
    static double completeScenario(const std::string& name, uint64_t instanceId = 0);  // seconds; -1 when it didn't run

    static void abandonScenario(const std::string& name, uint64_t instanceId = 0);
    static void abandonAllLaunchPerfScenarios();
    static void abandonAllResumePerfScenarios();

    static std::string bucketForScenario(const std::string& name, double seconds);  // "400 - 500", in milliseconds

private:
    using Starts = std::map<std::pair<std::string, uint64_t>, Date>;
    static JEUPerfLog& sharedPerfLog() { return shared<JEUPerfLog>(); }

    Lock lock_;
    Starts scenarios_, placeholderScenarios_;
};

}  // namespace dulm
