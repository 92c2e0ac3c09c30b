#pragma once
#include "platform/base/value.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// The time, for classes that let their users say otherwise.
class VRNClockProtocol {
public:
    virtual ~VRNClockProtocol() = default;
    virtual double elapsedTimeSince(Date date) const { return now() - date; }  // seconds
    virtual Date now() const = 0;
};

class VRNClock : public NSObject, public VRNClockProtocol {
public:
    static VRNClock& systemClock() { return shared<VRNClock>(); }
    Date now() const override { return Date::now(); }
};

/// Calls later, unless the call is taken back by its name: the target, a selector such as "stopUpdatingLocation", and an argument that may
/// be null. The target is held until then.
class VRNDelayedInvokerProtocol {
public:
    virtual ~VRNDelayedInvokerProtocol() = default;
    virtual void performSelectorOnTarget(std::shared_ptr<NSObject> target, std::string selector, Value object, double delay, Job call) = 0;
    virtual void cancelSelectorOnTarget(const NSObject* target, std::string_view selector, const Value& object = {}) = 0;  // all such
};

/// On the loop of the calling thread; only that thread can take a call back.
class VRNDelayedInvoker : public NSObject, public VRNDelayedInvokerProtocol {
public:
    void performSelectorOnTarget(std::shared_ptr<NSObject> target, std::string selector, Value object, double delay, Job call) override;
    void cancelSelectorOnTarget(const NSObject* target, std::string_view selector, const Value& object = {}) override;
};

}  // namespace dulm
