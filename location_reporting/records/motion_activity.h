#pragma once
#include "location_reporting/records/record.h"

namespace dulm {

/// The kinds of motion as the server numbers them.
enum class ULRActivityType : int64_t {
    InVehicle = 0,
    OnBicycle = 1,
    OnFoot = 2,
    Still = 3,
    Unknown = 4,
    Tilting = 5,
    ExitingVehicle = 6,
    Walking = 7,
    Running = 8,
};

/// One sample of the system's motion service, as it travels with a location. Several flags may hold at once.
class ULRMotionActivity : public ULRRecord {
public:
    static std::optional<std::string> tolmesEnumStringForActivityType(ULRActivityType type);
    explicit ULRMotionActivity(const CMMotionActivity& sample);
    static std::shared_ptr<ULRMotionActivity> decode(NSKeyedUnarchiver& coder);

    bool trueStationary() const;                                                                  // stationary, and nothing else
    bool isRelevantForLocation(Date timeOfFix) const;                                             // began not long before it, or just after
    bool isSameMotion(const ULRMotionActivity& other) const { return flags() == other.flags(); }  // whenever, and however sure

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override;
    std::string description() const override;
    void encodeWithCoder(NSKeyedArchiver& coder) const override;

    const bool stationary, walking, running, automotive, cycling, unknown;
    const Date startDate;
    const CMMotionActivityConfidence confidence;

private:
    unsigned flags() const { return stationary | walking << 1 | running << 2 | automotive << 3 | cycling << 4 | unknown << 5; }
};
using ULRMotionActivities = std::vector<std::shared_ptr<ULRMotionActivity>>;  // the oldest first

/// Those that matter for a fix of that time, and the last that began before them, for it may have gone on.
ULRSet<ULRMotionActivity> ULRRelevantMotionActivities(ULRMotionActivities activities, Date timeOfFix);

}  // namespace dulm
