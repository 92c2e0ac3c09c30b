#pragma once
#include "platform/base/format.h"
#include "platform/base/retry.h"
#include "platform/dispatch/process.h"

namespace dulm {

inline constexpr const char* capabilityOfPhones = "phone_provider";

class BXRNode {
public:
    virtual ~BXRNode() = default;
    virtual bool start() = 0;  // false while its id can't be read
    virtual std::string nodeId() const = 0;
    virtual std::string nodeName() const = 0;
};

/// The phone's own node: eight hexadecimal digits, made once at random and kept. They are the host of every data item's
/// address that this phone writes.
class BXRPersistentNode : public NSObject, public BXRNode {
public:
    bool start() override;
    std::string nodeId() const override { return nodeId_; }
    std::string nodeName() const override { return nodeId_; }
    static std::string newId() { return format("%08x", uint32_t(randomBits())); }

private:
    void save();
    std::string nodeId_;
    Retry saving_{Retry::disk};
};

}  // namespace dulm
