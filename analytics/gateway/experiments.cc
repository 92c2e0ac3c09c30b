/*
 * Assigns this phone a value for each experiment and keeps that value in the user defaults for as
 * long as the experiment runs. The list turns every loaded definition into a JEUExperiment, whose
 * constructor already draws the value from device id and identifier. The manager looks the
 * experiment up on each ask and weighs expiry, country, stored value and cohort window, in that
 * order. A first participation is reported to analytics and then stored, so later reloads of the
 * list don't change it.
 */
#include "analytics/gateway/experiments.h"

#include <random>

#include "analytics/gateway/analytics.h"
#include "foundation/categories/locale_facts.h"
#include "foundation/config/service_locator.h"
#include "foundation/config/user_preferences.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/security.h"
#include "platform_utils/time/clock.h"

namespace dulm {

// A "ShowWebPaneClose" value that counts as yes both for showing the close button and for the
// overflow button on the left.
constexpr const char* withOverflowOnLeft = "YesWithOverflowOnLeft";

// A value of another type counts as missing: an expiry date given as text becomes nullopt, and the
// experiment then never runs.
template <class T>
static std::optional<T> definedAs(const Value& value) {
    return value.getIf<T>() ? std::optional<T>(*value.getIf<T>()) : std::nullopt;
}

/// The same in every run and with every compiler, or phones would change their cohorts.
static uint32_t cohortHash(const std::string& text) {
    if (text.empty()) return 0;
    uint32_t hash = 0;
    // Takes the first four digest bytes, highest first. Without the cast to uint8_t, a negative
    // char would be sign-extended and its ones would overwrite the bytes already gathered.
    for (const char byte : sha1(text).substr(0, 4)) hash = hash << 8 | uint8_t(byte);
    return hash;
}

static Value drawnValue(const std::string& identifier, const Value& definition) {
    const std::string deviceId = JEUAnalyticsFacts::current()->authenticationDeviceId();
    // Only reported: the draw goes on with hash 0, so all phones without an id get the same cohort
    // of an experiment.
    if (deviceId.empty()) JEUAnalytics::experimentInvalidDeviceId(identifier);
    // Mixing in the identifier lets one phone land in different cohorts of different experiments.
    // The standard fixes the sequence of minstd_rand0, and its numbers stay below INT32_MAX, as
    // cohortForDraw needs.
    std::minstd_rand0 generator(cohortHash(deviceId) ^ cohortHash(identifier));
    const Array values = definedAs<Array>(definition["kJEUExperimentValues"]).value_or(Array());
    const Array weights = definedAs<Array>(definition["kJEUExperimentWeights"]).value_or(Array());
    const size_t cohort = JEUExperiment::cohortForDraw(uint32_t(generator()), weights);
    // Null means that nothing could be drawn. Empty weights also yield cohort 0, so they need
    // their own check, and there may be fewer values than weights.
    return !weights.empty() && cohort < values.size() ? values[cohort] : Value();
}

// Members are initialised in the order of their declaration, so identifier must stay ahead of
// experimentalValue, whose draw reads it.
JEUExperiment::JEUExperiment(const Value& definition)
    : identifier(definition["kJEUExperimentIdentifier"].string()),
      customDimension(definition["kJEUExperimentCustomDimension"].int64()),
      cohortStartDate(definedAs<Date>(definition["kJEUExperimentCohortStartDate"])),
      cohortEndDate(definedAs<Date>(definition["kJEUExperimentCohortEndDate"])),
      expiryDate(definedAs<Date>(definition["kJEUExperimentExpiryDate"])),
      experimentalValue(drawnValue(identifier, definition)),
      defaultValue(definition["kJEUExperimentDefaultValue"]),
      optOutCountries(definedAs<Array>(definition["kJEUExperimentOptOutCountries"]).value_or(Array())) {}

size_t JEUExperiment::cohortForDraw(uint32_t draw, const Array& weights) {
    double total = 0;
    for (const auto& weight : weights) total += weight.real();
    // Multiplies in 64 bits, then rounds down. With weights 50 and 50, a draw of 1073741823 gives
    // 49 and falls into cohort 0, while 1073741824 gives 50 and falls into cohort 1.
    const uint64_t threshold = draw * uint64_t(Number(total).int64()) / INT32_MAX;
    uint64_t sum = 0;
    size_t cohort = 0;
    // Stops before the last cohort, which takes whatever is left. Writing cohort + 1 keeps the
    // unsigned comparison right for empty weights, where size() - 1 would wrap around.
    for (; cohort + 1 < weights.size(); ++cohort) {
        // The sum loses its fraction at every step, so weights below 1 never add up: 0.5 stays 0.
        sum = Number(float(sum) + float(weights[cohort].real())).uint64();
        if (sum > threshold) break;
    }
    return cohort;
}

// The start counts as inside and the end as outside. Both windows begin at cohortStartDate, so an
// experiment without it neither runs nor takes participants.
bool JEUExperiment::isNowBefore(const std::optional<Date>& end) const {
    const auto clock = serviceInstance<VRNClock>();
    const Date now = clock ? clock->now() : Date::now();
    return cohortStartDate && end && *cohortStartDate <= now && now < *end;
}

bool JEUExperiment::optedOut() const {
    return std::count(optOutCountries.begin(), optOutCountries.end(), Value(bxr_countryCode(NSLocale::currentLocale()))) > 0;
}

Value JEUExperiment::value() const {
    JEUAnalytics::experiment(identifier, experimentalValue);
    return experimentalValue;
}

std::string JEUExperiment::description() const {
    return format("<%@ (%@): Value = %@; Custom Dim = %d; isRunning = %@; Start = %@; End = %@; Expiration = %@>;", isa(), identifier,
                  experimentalValue, customDimension, int(isRunning()), cohortStartDate, cohortEndDate, expiryDate);
}

// The list

void JEUExperimentsList::didMake() {
    // Data without an "Experiments" array empties the list.
    experimentsList_ = BXRUpdatableResource::updatableResourceFromFile(
        "Experiments.plist",
        weakly(this, [this](const Value& data) { reloadWithExperiments(definedAs<Array>(data["Experiments"]).value_or(Array())); }));
}

void JEUExperimentsList::reloadWithExperiments(const Array& definitions) {
    Experiments loaded;
    for (const auto& definition : definitions)
        if (definition.getIf<Dictionary>()) loaded.push_back(make<JEUExperiment>(definition));
    // Filled aside and moved in whole, so a reader never meets a half-loaded list.
    experiments_ = std::move(loaded);
}

std::shared_ptr<const JEUExperiment> JEUExperimentsList::experimentWithIdentifier(const std::string& identifier) const {
    // Walks a copy of the list, so a reload meanwhile does no harm. Of two definitions with the
    // same identifier, the first wins.
    for (const auto& experiment : experiments())
        if (experiment->identifier == identifier) return experiment;
    return nullptr;
}

// The manager

static Dictionary storedParticipations() {
    return NSUserDefaults::standardUserDefaults().dictionaryForKey(kExperimentsDictionary).value_or(Dictionary());
}

std::shared_ptr<const JEUExperiment> JEUExperimentManager::experimentWithIdentifier(const std::string& identifier) {
    return JEUExperimentsList::sharedInstance().experimentWithIdentifier(identifier);
}

// An unknown identifier yields the caller's fallback and leaves a stored value alone, so it counts
// again once the definition is back.
Value JEUExperimentManager::valueForExperiment(const std::string& identifier, const Value& whenThereIsNone) {
    const auto experiment = experimentWithIdentifier(identifier);
    if (!experiment) return whenThereIsNone;
    // Opting out erases the value too: a user who returns from an opt-out country has to join
    // anew, which works only while the cohort window is open.
    if (!experiment->isRunning() || experiment->optedOut()) {
        removeValueForExperiment(identifier);
        return experiment->defaultValue;
    }
    // Must come before the window check, or participants would lose their value when the cohort
    // window closes.
    if (const Value stored = storedValueForExperiment(identifier); !stored.isNull()) {
        JEUAnalytics::recordParticipationInExperiment(*experiment, stored);
        return stored;
    }
    if (!experiment->wantsNewParticipants() || experiment->experimentalValue.isNull()) return experiment->defaultValue;
    const Value value = experiment->value();
    JEUAnalytics::recordParticipationInExperiment(*experiment, value);
    recordExperimentValue(value, identifier);
    return value;
}

Value JEUExperimentManager::storedValueForExperiment(const std::string& identifier) { return storedParticipations()[identifier]; }

void JEUExperimentManager::recordExperimentValue(const Value& value, const std::string& identifier) {
    // Reads, changes and writes the whole dictionary so that other experiments keep their entries.
    // This relies on the manager staying on one thread.
    Dictionary stored = storedParticipations();
    stored[identifier] = value;
    NSUserDefaults::standardUserDefaults().setObject(stored, kExperimentsDictionary);
    JEUAnalytics::experimentStoredValueWrite(identifier);
}

void JEUExperimentManager::removeValueForExperiment(const std::string& identifier) {
    Dictionary stored = storedParticipations();
    // Ends here when nothing was stored, so that repeated asks after expiry neither write nor send
    // an event.
    if (!stored.erase(identifier)) return;
    JEUAnalytics::experimentStoredValueDelete(identifier);
    // Null in place of an empty dictionary clears the key with the last participation.
    NSUserDefaults::standardUserDefaults().setObject(stored.empty() ? Value() : Value(stored), kExperimentsDictionary);
}

// The experiment may carry text or a boolean. Text passes through unchanged, so callers can also
// see values other than "Yes" and "No".
std::string JEUExperimentManager::getValueForShowWebPaneClose() {
    const Value value = valueForExperiment("ShowWebPaneClose", "No");
    if (auto* text = value.getIf<std::string>()) return *text;
    return value.boolean() ? "Yes" : "No";
}

bool JEUExperimentManager::shouldShowWebPaneClose() {
    const std::string value = getValueForShowWebPaneClose();
    return value == "Yes" || value == withOverflowOnLeft;
}

bool JEUExperimentManager::shouldShowWebPaneOverflowButtonOnLeft() {
    // With the preference on, the experiment isn't asked at all, so this call neither joins it nor
    // reports anything.
    return BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefDebugShowOverflowMenuOnLeft).boolean() ||
           getValueForShowWebPaneClose() == withOverflowOnLeft;
}

// Each entry asks valueForExperiment, so building this dictionary can itself join open
// experiments, send events and erase expired values.
Dictionary JEUExperimentManager::configAsDictionary() {
    auto text = [](bool on) { return on ? "YES" : "NO"; };
    return {{"[Experiment] Always Location", text(shouldRequestAlwaysLocationAuthorization())},
            {"[Experiment] WKWebView", text(shouldUseWKWebView())},
            {"[Experiment] Show Web Pane Close", getValueForShowWebPaneClose()},
            {"[Experiment] Show Peek Home on Launch", text(shouldLaunchPeekHome())},
            {"[Experiment] Global Button Shows Full Homepage", text(shouldGlobalButtonShowFullHome())}};
}

Value JEUExperimentManager::experimentValueFromPreference(const std::string& preference, const Value& valueFromExperiment) {
    const int64_t setting = experimentDebugSettingFromPreference(preference);
    return isSpecifiedByDebugSetting(setting) ? valueForPreference(preference, setting) : valueFromExperiment;
}

}  // namespace dulm
