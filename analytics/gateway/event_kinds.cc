/*
 * Turns the arguments of the named events into category, action and label and hands them to the
 * gateway's static log functions. The kinds of events are function objects that hold their fixed
 * texts, so a call supplies only what varies. The helpers translate numbers, errors and durations
 * into labels. A source or pane type without a name gives no label, while an unknown location
 * authorization gives "Unknown".
 */
#include "analytics/gateway/event_kinds.h"

#include "analytics/gateway/analytics.h"
#include "analytics/gateway/network_monitor.h"
#include "foundation/config/service_locator.h"

namespace dulm {

using Kinds = JEUAnalyticsEventKinds;

// The position is the number that callers pass, so the order must stay: 10 is "Tests (Internal)".
constexpr const char* signInSourceNames[] = {"OOBE Pairing Flow",
                                             "Authentication Dialog",
                                             "Home Page",
                                             "Web View",
                                             "Settings",
                                             "Account Prompt",
                                             "External Authentication",
                                             "Auto Sign-In",
                                             "Identity Removed from SSO",
                                             "OAuth Error: Invalid Grant",
                                             "Tests (Internal)"};
constexpr const char* paneTypeNames[] = {"Unknown", "Home", "Search", "Web", "Vey", "Vey Browse", "Local Search", "Local Place"};
// In the order of the system's authorization values, from 0 to 4.
constexpr const char* locationAuthorizationNames[] = {"Not Determined", "Restricted", "Denied", "Authorized - Always",
                                                      "Authorized - When In Use"};
constexpr std::string_view glyphPrefix = "kJEUAutomationHomeLogoLetter";

static Kinds::Label labelAt(std::span<const char* const> names, int64_t index) {
    // The cast turns a negative index into a huge one, so that one comparison covers both ends: -1
    // gives no label.
    return uint64_t(index) < names.size() ? Kinds::Label(names[index]) : std::nullopt;
}

void Kinds::Plain::operator()() const { JEUAnalytics::logToAnalytics(category, action, label ? Label(label) : std::nullopt); }
void Kinds::Labelled::operator()(const Label& label) const { JEUAnalytics::logToAnalytics(category, action, label); }
void Kinds::Timed::operator()(double seconds) const { JEUAnalytics::logTimeToAnalytics(category, action, {}, seconds); }
void Kinds::Failure::operator()(const NSError& error) const {
    JEUAnalytics::logToAnalytics(category, action, formatErrorAsLabelString(error));
}
void Kinds::Spoken::operator()(bool startedByHotword) const {
    // Qualified, because the member action hides the function of that name.
    JEUAnalytics::logToAnalytics(category, Kinds::action(action, startedByHotword));
}
void Kinds::Switched::operator()(bool on) const { JEUAnalytics::logToAnalytics(category, on ? actionWhenOn : actionWhenOff); }
void Kinds::Flagged::operator()(bool flag) const { JEUAnalytics::logToAnalytics(category, action, flag ? labelWhenSet : labelOtherwise); }
void Kinds::Numbered::operator()(int64_t number) const { JEUAnalytics::logToAnalytics(category, action, labelFor(number)); }

std::string Kinds::formatErrorAsLabelString(const NSError& error) {
    // An error without content, such as NSError(), tests false.
    return error ? format("%@:%zd", error.domain(), error.code()) : "Unknown Error";
}

std::string Kinds::action(const std::string& action, bool withHotwordSuffixAppended) {
    return withHotwordSuffixAppended ? action + " (Started by hotword)" : action;
}

Kinds::Label Kinds::nameForSource(int64_t signInSource) { return labelAt(signInSourceNames, signInSource); }
Kinds::Label Kinds::nameForPaneType(int64_t paneType) { return labelAt(paneTypeNames, paneType); }
Kinds::Label Kinds::nameForLocationAuthorization(int64_t status) { return labelAt(locationAuthorizationNames, status).value_or("Unknown"); }

Kinds::Label Kinds::labelForAccountCount(int64_t count) {
    // From 5 on all counts share one label, while 0 reads "0 Total Accounts".
    if (count >= 5) return "5 or More Accounts";
    return count == 1 ? "1 Total Account" : format("%tu Total Accounts", count);
}

std::string Kinds::recentTimingBucket(double seconds) {
    // Written as a negation so that NaN ends here too and the logarithm below starts at 0.
    if (!(seconds >= 60)) return "< 1 minute";
    // The lower bound is the power of two at or below the minutes: 1000 seconds are 16.7 minutes,
    // the logarithm 4.06 becomes 4, and the label is "16 - 32 minutes".
    const double lower = std::exp2(std::floor(std::log2(seconds / 60)));
    return format("%.0f - %.0f minutes", lower, 2 * lower);
}

std::string Kinds::stripGlyphPrefix(const std::string& glyph) {
    // A name without the prefix is returned whole.
    return glyph.substr(glyph.starts_with(glyphPrefix) ? glyphPrefix.size() : 0);
}

std::string Kinds::networkConnectionStatusLabel() {
    const auto monitor = serviceInstance<JEUNetworkConnectionMonitor>();
    // Without a monitor the answer is "Not connected".
    return monitor && monitor->isConnected() ? "Connected" : "Not connected";
}

}  // namespace dulm
