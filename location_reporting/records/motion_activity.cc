/*
 * Turns samples of the motion service into constant records, carries them through keyed archives
 * and picks those that bear on a location fix. A sample enters through the constructor; decode
 * rebuilds a sample from an archive and hands it to that same constructor.
 * ULRRelevantMotionActivities asks each record whether it began close enough to the fix, then adds
 * one earlier record. Equality and hash rest on the same three things: the packed flags, the start
 * date and the confidence.
 */
#include "location_reporting/records/motion_activity.h"

#include "location_reporting/runtime/logger.h"

namespace dulm {

// ULRTextFor walks this table from the top, so a type without a row here has no text.
constexpr std::pair<ULRActivityType, const char*> activityTypeTexts[] = {
    {ULRActivityType::InVehicle, "inVehicle"},
    {ULRActivityType::OnBicycle, "onBicycle"},
    {ULRActivityType::OnFoot, "onFoot"},
    {ULRActivityType::Still, "still"},
    {ULRActivityType::Unknown, "unknown"},
    {ULRActivityType::Tilting, "tilting"},
    {ULRActivityType::ExitingVehicle, "exitingVehicle"},
    {ULRActivityType::Walking, "walking"},
    {ULRActivityType::Running, "running"},
};

constexpr std::pair<CMMotionActivityConfidence, const char*> motionConfidenceTexts[] = {
    {CMMotionActivityConfidenceLow, "low"}, {CMMotionActivityConfidenceMedium, "medium"}, {CMMotionActivityConfidenceHigh, "high"}};

std::optional<std::string> ULRMotionActivity::tolmesEnumStringForActivityType(ULRActivityType type) {
    return ULRTextFor(activityTypeTexts, type);
}

ULRMotionActivity::ULRMotionActivity(const CMMotionActivity& sample)
    : stationary(sample.stationary),
      walking(sample.walking),
      running(sample.running),
      automotive(sample.automotive),
      cycling(sample.cycling),
      unknown(sample.unknown),
      startDate(sample.startDate),
      confidence(sample.confidence) {}

// The start date is the one field that is required. It counts as missing when the archive holds
// another type under its key.
std::shared_ptr<ULRMotionActivity> ULRMotionActivity::decode(NSKeyedUnarchiver& coder) {
    const auto start = ULRDecodeOptional<Date>(coder, "startDate");
    ULRRequirements require(typeid(ULRMotionActivity));
    require(start, "%@ requires a valid start date.");
    // Has to come before the sample is built, since *start is undefined when there is no date.
    if (!require.met()) return nullptr;
    // The designators must keep the order in which CMMotionActivity declares its members, or this
    // doesn't compile.
    return make<ULRMotionActivity>(CMMotionActivity{.startDate = *start,
                                                    .confidence = CMMotionActivityConfidence(coder.decodeObject("confidence").int64()),
                                                    .unknown = coder.decodeObject("unknown").boolean(),
                                                    .stationary = coder.decodeObject("stationary").boolean(),
                                                    .walking = coder.decodeObject("walking").boolean(),
                                                    .running = coder.decodeObject("running").boolean(),
                                                    .automotive = coder.decodeObject("automotive").boolean(),
                                                    .cycling = coder.decodeObject("cycling").boolean()});
}

void ULRMotionActivity::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(stationary, "stationary");
    coder.encodeObject(walking, "walking");
    coder.encodeObject(running, "running");
    coder.encodeObject(automotive, "automotive");
    coder.encodeObject(cycling, "cycling");
    coder.encodeObject(unknown, "unknown");
    coder.encodeObject(startDate, "startDate");
    // Goes in as an integer, because decode reads an integer and casts it back. The keys must
    // match those in decode as well.
    coder.encodeObject(int64_t(confidence), "confidence");
}

// A sample with both stationary and automotive set, as in a car at a red light, gives false.
bool ULRMotionActivity::trueStationary() const { return stationary && !(walking || running || automotive || cycling || unknown); }

bool ULRMotionActivity::isRelevantForLocation(Date timeOfFix) const {
    // Negative when the motion began before the fix.
    const double sinceFix = startDate - timeOfFix;
    // Both ends are excluded: a start 269 before the fix counts and one 270 before doesn't; 29
    // after counts and 30 after doesn't.
    return sinceFix > -270 && sinceFix < 30;
}

// With a fix at 1000 and starts at 600, 700, 900, 1020 and 1100, the result is 900, 1020 and then
// 700. The pointers must not be null, as the sort reads through them.
ULRSet<ULRMotionActivity> ULRRelevantMotionActivities(ULRMotionActivities activities, Date timeOfFix) {
    // Sorts the function's own copy. The loop needs ascending order, so that the last value left
    // in latestEarlier is the latest one.
    std::stable_sort(activities.begin(), activities.end(), [](auto& a, auto& b) { return a->startDate < b->startDate; });
    ULRSet<ULRMotionActivity> relevant;
    std::shared_ptr<ULRMotionActivity> latestEarlier;
    for (auto& activity : activities) {
        if (activity->isRelevantForLocation(timeOfFix))
            relevant.insert(activity);
        else if (activity->startDate < timeOfFix)
            latestEarlier = activity;
    }
    // Still null when nothing began earlier, which insert ignores. It goes in last, though it is
    // older than the others.
    relevant.insert(latestEarlier);
    return relevant;
}

bool ULRMotionActivity::isEqual(const NSObject& other) const {
    auto* that = dynamic_cast<const ULRMotionActivity*>(&other);
    return that && isSameMotion(*that) && startDate == that->startDate && confidence == that->confidence;
}

// Different records may share a sum: stationary with low confidence gives 1 + 0, no flag with
// medium confidence 0 + 1. isEqual tells them apart.
size_t ULRMotionActivity::hash() const { return ULRHashOf(startDate) + flags() + size_t(confidence); }

std::string ULRMotionActivity::description() const {
    return format(
        "<%@:%p\n\ttrueStationary=%@\n\tstationary=%@\n\twalking=%@\n\trunning=%@\n\tautomotive=%@\n\tcycling=%@\n\tunknown=%@"
        "\n\tstartDate=%@\n\tconfidence=%@\n>",
        isa(), this, ulrYesOrNo(trueStationary()), ulrYesOrNo(stationary), ulrYesOrNo(walking), ulrYesOrNo(running), ulrYesOrNo(automotive),
        ulrYesOrNo(cycling), ulrYesOrNo(unknown), ulrDescription(startDate), ULRTextFor(motionConfidenceTexts, confidence));
}

}  // namespace dulm
