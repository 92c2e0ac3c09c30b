/*
 * Works out the events whose action, label or time depends on the arguments or on the state of the
 * device. The functions turn their input into text, partly with helpers inherited from the kinds,
 * and hand it to JEUAnalytics under a category from the header. Those that ask for account or
 * location facts move to the main queue first. A few set a dimension before their event, and a tap
 * on a recent item or a simulated voice response with an error yields several events.
 */
#include "analytics/gateway/events.h"

#include "analytics/gateway/analytics.h"
#include "foundation/categories/errors.h"
#include "foundation/config/reachability.h"
#include "platform/storage/file_manager.h"
#include "platform/system/device.h"

namespace dulm {

using Events = JEUAnalyticsEvents;

// The scheme table below also yields 6 and 11, which have no row here; such an exit is still
// logged as "App Ended", but without a label.
constexpr std::pair<int64_t, const char*> exitTypeLabels[] = {
    {3, "Contact Call"},
    {4, "Contact Email"},
    {5, "Contact SMS"},
    {7, "Launch Browser from WebView"},
    {8, "Launch Broswer for Help"},
    {9, "Launch Browser for EULA"},
    {10, "Launch Quemba Webapp"},
    {12, "Launch App"},
};
// Has to stay equal to a type in exitTypeLabels, now the row "Launch App", or exits to these
// applications lose their label.
constexpr int64_t exitToMakersApplication = 12;
// Schemes are compared whole and with their case. The two quembavastel rows are needed although a
// prefix test follows in exitTypeOfScheme: without them the prefix "quemba" would make them 12
// instead of 11.
constexpr std::pair<std::string_view, int64_t> exitTypesOfSchemes[] = {
    {"http", 6},
    {"tel", 3},
    {"sms", 5},
    {"quembavastel", 11},
    {"quembavastels", 11},
    {"maps", exitToMakersApplication},
    {"mgc", exitToMakersApplication},
    {"vnd.strovia", exitToMakersApplication},
    {"strovia", exitToMakersApplication},
    {"newsreader", exitToMakersApplication},
};

static Events::Label labelOfExitType(int64_t exitType) {
    for (const auto& [type, label] : exitTypeLabels)
        if (type == exitType) return label;
    return std::nullopt;
}

static int64_t exitTypeOfScheme(std::string_view scheme) {
    for (const auto& [known, type] : exitTypesOfSchemes)
        if (known == scheme) return type;
    // Reached only when no row matched, so the table overrides the prefixes. "quembaxyz" gives 12
    // and the label "Launch App"; "ftp" gives 0, which has no label.
    return scheme.starts_with("comquemba") || scheme.starts_with("quemba") ? exitToMakersApplication : 0;
}

void Events::logAssert(const std::string& assertion, const std::string& file, int64_t lineNumber) {
    // The place goes into the action and the assertion into the label. Only the last path
    // component is used, so "/build/a/pane.mm" at 42 gives "Assert Failed at pane.mm:42" wherever
    // the sources were built.
    JEUAnalytics::logToAnalytics(Category::asserts, format("Assert Failed at %@:%zd", lastPathComponent(file), lineNumber), assertion);
}

// The application's life

void Events::appReturnedToForegroundOnColdLaunch(bool coldLaunch, double seconds) {
    const char* label = coldLaunch ? "Cold Launch in Background" : "Backgrounded after Foreground";
    JEUAnalytics::logTimeToAnalytics(Category::appSwitching, "App Returned to Foreground", label, seconds);
}

void Events::applicationDidStart(BXEAppLaunchReason reason) {
    JEUAnalytics::logToAnalytics(Category::appSwitching, "App Started", AppLaunchReasonName(reason));
}

void Events::applicationDidExit(int64_t exitType) {
    // The time is a constant 0, since no duration is known here; what tells exits apart is the
    // label.
    JEUAnalytics::logTimeToAnalytics(Category::appSwitching, "App Ended", labelOfExitType(exitType), 0);
}

void Events::applicationDidExitFromURL(const NSURL& url) { applicationDidExit(exitTypeOfScheme(url.scheme())); }

void Events::applicationLastExited(BXEAppExitReason reason, bool memoryWarning) {
    Label label = AppExitReasonName(reason);
    // The label is tested first because appending through an empty optional is undefined. Without
    // a name for the reason, the memory warning goes unreported too.
    if (label && memoryWarning) *label += " (with memory warning)";
    JEUAnalytics::logToAnalytics(Category::appSwitching, "App Last Exited", label);
}

void Events::startedBackgroundFetchDelegateAfterInterval(double seconds, bool isFirst) {
    JEUAnalytics::logTimeToAnalytics(Category::appSwitching, "Started Background Fetch Delegate", isFirst ? "First" : "Subsequent",
                                     seconds);
}

// Searching

void Events::voiceSearchStopButton(double seconds, bool startedByHotword) {
    JEUAnalytics::logTimeToAnalytics(Category::voiceSearch, action("Voice Search Stop Button", startedByHotword), {}, seconds);
}

void Events::voiceSearchSimulatedRecognizeResponseAfterTimeout(double seconds, const SpeechError& error, bool startedByHotword) {
    JEUAnalytics::logTimeToAnalytics(Category::voiceSearch, action("Voice Search Simulated Recognize Response", startedByHotword), {},
                                     seconds);
    // A second event besides the timed one. No check is needed here, as voiceSearchError drops an
    // absent error.
    voiceSearchError(error, startedByHotword);
}

void Events::voiceSearchError(const SpeechError& error, bool startedByHotword) {
    // Has to come before the code and description are read through the optional.
    if (!error) return;
    const std::string label = format("%zd: %@", error->code, error->errorDescription);
    JEUAnalytics::logToAnalytics(Category::voiceSearch, action("Voice Search Error", startedByHotword), label);
}

void Events::voiceSearchConnectionOpenedWithTransport(const std::string& transport) {
    JEUAnalytics::logToAnalytics(Category::voiceSearch, format("Voice Search W6 %@ Connection Opened", transport));
}

void Events::voiceSearchConnectionClosedWithTransport(const std::string& transport) {
    JEUAnalytics::logToAnalytics(Category::voiceSearch, format("Voice Search W6 %@ Connection Closed", transport));
}

void Events::voiceSearchConnectionError(const NSError& error, const std::string& transport) {
    JEUAnalytics::logToAnalytics(Category::voiceSearch, format("Voice Search W6 %@ Error", transport), formatErrorAsLabelString(error));
}

void Events::textQueryUsingSiriTranscriptionInsertPosition(int64_t position, int64_t textLength) {
    // Position 0 is decided before the end is considered. With length 8, position 0 gives
    // "Beginning", 3 "Middle" and 7 "End"; with length 1, position 0 gives "Empty query" although
    // it is also the last position.
    const char* atStart = textLength == 1 ? "Empty query" : "Beginning";
    const char* later = position == textLength - 1 ? "End" : "Middle";
    JEUAnalytics::logToAnalytics(Category::search, "Text Query Entered using Siri Transcription", position == 0 ? atStart : later);
}

void Events::pageLoadedFrom(const std::string& source, const Label& scheme) {
    JEUAnalytics::logToAnalytics(Category::search, format("External page loaded from %@", source), scheme);
}

void Events::voiceQuerySubmitted() {
    // Scales a volume between 0 and 1 to whole percent: 0.5 becomes "Output Volume 50%".
    const double percent = UIDevice::current().outputVolume * 100;
    JEUAnalytics::logToAnalytics(Category::search, "Voice Query Submitted", format("Output Volume %0.0f%%", percent));
}

void Events::searchPaneReturnedHomeAfterLongesHistory(int64_t depth) {
    JEUAnalytics::logToAnalytics(Category::search, "Search Pane Returned Home After History Depth", {}, depth);
}

void Events::couldNotParseSdchPayloadFromBaseURL(const NSURL& url) {
    JEUAnalytics::logToAnalytics(Category::sdch, "Could Not Parse SDCH Payload", url ? Label(url.absoluteString()) : std::nullopt);
}

void Events::searchDomainChangedFrom(const Label& oldDomain, const std::string& newDomain) {
    // The fallback lets a change be logged even when no old domain is known, without reading an
    // empty optional.
    JEUAnalytics::logToAnalytics(Category::searchDomain, format("%@ -> %@", oldDomain.value_or(""), newDomain));
}

void Events::instantSearchClicksPreviewScrollPercent(double percent) {
    JEUAnalytics::logToAnalytics(Category::instantSearchClicks, "InstantSearchClicks scrolled to percentage of preview screen",
                                 format("%f", percent));
}

// Location. What is asked of accounts and of the location manager is asked on their thread.

void Events::logRegionMonitoringAvailability() {
    // The block captures nothing and asks for the facts when it runs, so the event tells the state
    // at that moment, not at the time of the call.
    mainQueue()->perform([] {
        const bool available = JEUAnalyticsFacts::current()->isRegionMonitoringAvailable();
        JEUAnalytics::logToAnalytics(Category::location, "Region Monitoring Available", available ? "Yes" : "No");
    });
}

void Events::logCoreLocationAuthorizationStatusChangedTo(int64_t status) { logCoreLocationAuthorizationStatusChanged(true, status); }

void Events::logCoreLocationAuthorizationStatus() {
    // The status has to be read inside the block, because
    // logCoreLocationAuthorizationStatusChanged does not change threads itself.
    mainQueue()->perform(
        [] { logCoreLocationAuthorizationStatusChanged(false, JEUAnalyticsFacts::current()->lastKnownAuthorizationStatus()); });
}

void Events::logCoreLocationAuthorizationStatusChanged(bool changed, int64_t status) {
    const Label name = nameForLocationAuthorization(status);
    // Only a change updates the dimension; the plain status report leaves it alone.
    if (changed) JEUAnalytics::sharedAnalytics().setDimension(JEUAnalytics::LocationAuthorization, *name);
    JEUAnalytics::logToAnalytics(Category::location,
                                 changed ? "Core Location Authorization Status Changed" : "Core Location Authorization Status", name);
}

void Events::logBackgroundLocationTrackingStatus() {
    mainQueue()->perform([] {
        const auto facts = JEUAnalyticsFacts::current();
        // Without an account nothing is logged, so "Disabled" means an account whose reporting is
        // off, not a missing account.
        if (!facts->hasCurrentAccount()) return;
        JEUAnalytics::logToAnalytics(Category::location, "Entered Foreground with Location Reporting Status",
                                     facts->isLocationReportingEnabled() ? "Enabled" : "Disabled");
    });
}

void Events::locationTrackingBackgroundTaskStartedWithBatteryState(const Label& batteryState, bool isSignificantLocationChange) {
    const std::string reason = isSignificantLocationChange ? " For Significant Location Change" : "";
    JEUAnalytics::logToAnalytics(Category::locationTracking, "Background Task Started" + reason, batteryState);
}

// The network and the assistant

void Events::logReachability(const VRNReachability& reachability) {
    // Without this return, a lost connection would be counted as "WiFi", the answer for whatever
    // is not cellular.
    if (!reachability.isReachable()) return;
    JEUAnalytics::logToAnalytics(Category::reachability, "Connection Type", reachability.isCellularNetwork() ? "Cellular" : "WiFi");
}

void Events::prefetchRequestFailed() {
    JEUAnalytics::logToAnalytics(Category::network, "Prefetch request failed", networkConnectionStatusLabel());
}

void Events::quembaVeyDataFetchErrorTarnwellRequestFailedWithDomain(const std::string& domain, int64_t code) {
    JEUAnalytics::logToAnalytics(Category::quembaVeyDataError, "Tarnwell request failed", format("%@:%ld", domain, code));
}

void Events::recordReminderError(const NSError& error) {
    std::string label = formatErrorAsLabelString(error);
    // Follows the chain one step only: an error "a:7" caused by "b:3" becomes "a:7 <= b:3", and a
    // deeper cause is left out.
    if (const NSError cause = jeu_underlyingError(error)) label = format("%@ <= %@", label, formatErrorAsLabelString(cause));
    JEUAnalytics::logToAnalytics(Category::reminders, "Reminder Error", label);
}

// Measurements

void Events::perfScenario(const std::string& scenario, double completedInSeconds) {
    JEUAnalytics::logTimingToAnalytics(Category::performance, completedInSeconds, scenario);
}

void Events::perfScenario(const std::string& scenario, const std::string& completionBucket) {
    JEUAnalytics::logToAnalytics(Category::performance, scenario, completionBucket);
}

void Events::receivedMemoryWarningUrgent(bool urgent, uint64_t totalSinceLaunch) {
    JEUAnalytics::logToAnalytics(Category::performance, format("Memory Warning Received (%@)", urgent ? "Urgent" : "Regular"),
                                 format("%tu", totalSinceLaunch));
}

void Events::experiment(const std::string& name, const Value& accessedValue) {
    JEUAnalytics::logToAnalytics(Category::experiments, name, format("Value %@", accessedValue));
}

// The home page

void Events::interactiveLogoTappedGlyph(const std::string& glyph, const std::string& behavior) {
    JEUAnalytics::logToAnalytics(Category::interactiveLogo, format("Glyph Tapped - %@", behavior), stripGlyphPrefix(glyph));
}

void Events::interactiveLogoDraggedGlyph(const std::string& glyph, const std::string& behavior) {
    JEUAnalytics::logToAnalytics(Category::interactiveLogo, format("Glyph Dragged - %@", behavior), stripGlyphPrefix(glyph));
}

void Events::interactiveLogoHomePageTimeSpent(double seconds, const std::string& behavior) {
    // Set before the event is logged, with the same behavior that the action names.
    JEUAnalytics::sharedAnalytics().setDimension(JEUAnalytics::LogoBehavior, behavior);
    JEUAnalytics::logTimeToAnalytics(Category::interactiveLogo, format("Home Page Time Spent - %@", behavior), {}, seconds);
}

void Events::recentsExitedViaRecentTapIndex(int64_t index, double relativeSeconds, int64_t paneType) {
    // One tap gives four events, as each event has a single label. The first shares its action
    // with the other ways of leaving, so those can be compared; the rest describe the item.
    JEUAnalytics::logToAnalytics(Category::recents, "Recents Exited", "Item Tapped");
    JEUAnalytics::logToAnalytics(Category::recents, "Tapped Index", decimalLabel(index));
    JEUAnalytics::logToAnalytics(Category::recents, "Tapped Type", nameForPaneType(paneType));
    JEUAnalytics::logToAnalytics(Category::recents, "Tapped Age", recentTimingBucket(relativeSeconds));
}

}  // namespace dulm
