#pragma once
#include "platform/base/retry.h"
#include "platform/dispatch/process.h"

namespace dulm {

class BXRNode {
public:
    virtual ~BXRNode() = default;
    virtual void start() = 0;
    virtual std::string nodeId() const = 0;
    virtual std::string nodeName() const = 0;
};

/// The phone's own node: eight hexadecimal digits, made once at random and kept. They are the host of every data item's
/// address that this phone writes.
class BXRPersistentNode : public NSObject, public BXRNode {
public:
    void start() override;
    std::string nodeId() const override { return nodeId_; }
    std::string nodeName() const override { return nodeId_; }

private:
    void save();
    std::string nodeId_;
    Retry saving_{Retry::disk};
};

}  // namespace dulm
