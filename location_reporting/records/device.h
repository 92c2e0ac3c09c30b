#pragma once
#include "platform/base/object.h"

namespace dulm {

/// The number under which this phone reports one account's locations. All applications that share the keychain use the same.
class ULRDevice : public NSObject {
public:
    static std::shared_ptr<ULRDevice> newDevice();               // with a random number
    static std::shared_ptr<ULRDevice> create(int32_t deviceID);  // null for 0

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override { return size_t(deviceID); }
    std::string description() const override;

    const int32_t deviceID;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit ULRDevice(int32_t deviceID) : deviceID(deviceID) {}
};

}  // namespace dulm
