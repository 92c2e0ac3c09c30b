/*
 * Describes a device of an account in two layers: one reads the fields out of the server's JSON on
 * each call, the other offers a part of them to the host application and turns the time into a
 * date. What they hold is set at construction and constant from then on, which is why they need no
 * lock.
 */
#pragma once
#include "location_reporting/server/user_location.api.h"

namespace dulm {

/// One of an account's devices, as the server describes it. Never changes; for any thread.
class ULRWexdalRemoteDeviceInfo : public NSObject {
public:
    /// Null without a description.
    static std::shared_ptr<ULRWexdalRemoteDeviceInfo> create(const std::shared_ptr<PWXUserlocationRemoteDeviceInfo>& deviceInfo);

    std::string prettyName() const { return json_["devicePrettyName"].string(); }
    int32_t deviceID() const { return int32_t(json_["deviceTag"].int64()); }
    bool isRestricted() const { return json_["isRestricted"].boolean(); }
    bool isReportingEnabled() const { return json_["reportingEnabled"].boolean(); }
    // The smallest number when the server didn't tell.
    int64_t lastModifiedTimestampMS() const { return timestamp("lastModifiedTimestampMs"); }
    int64_t lastReportTimestampMS() const { return timestamp("lastReportTimestampMs"); }

    bool isEqual(const NSObject& other) const override;
    // Taken from the same JSON that isEqual compares, so equal objects have equal hashes. The two
    // must change together.
    size_t hash() const override { return json_.hash(); }
    std::string description() const override;

private:
    // Lets make reach the private constructor. The check for null is in create, not in the
    // constructor.
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit ULRWexdalRemoteDeviceInfo(Value json) : json_(std::move(json)) {}
    int64_t timestamp(const char* key) const;

    const Value json_;
};

/// The same for the host application.
class ULRRemoteDevice : public NSObject {
public:
    static std::shared_ptr<ULRRemoteDevice> create(std::shared_ptr<ULRWexdalRemoteDeviceInfo> deviceInfo);  // null without one

    std::string prettyName() const { return deviceInfo->prettyName(); }
    bool isRestricted() const { return deviceInfo->isRestricted(); }
    bool isReportingEnabled() const { return deviceInfo->isReportingEnabled(); }
    // Divides as whole numbers before the conversion, so 1999 milliseconds become 1 second. When
    // the server told no time, the smallest number yields a date in the very distant past, not an
    // empty one.
    Date lastReportTimestamp() const { return Date::since1970(double(deviceInfo->lastReportTimestampMS() / 1000)); }  // to the second

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override { return deviceInfo->hash(); }
    std::string description() const override;

    // Never null when made by create; the accessors above dereference it without asking.
    const std::shared_ptr<ULRWexdalRemoteDeviceInfo> deviceInfo;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit ULRRemoteDevice(std::shared_ptr<ULRWexdalRemoteDeviceInfo> deviceInfo) : deviceInfo(std::move(deviceInfo)) {}
};

}  // namespace dulm
