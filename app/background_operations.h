#pragma once
#include "foundation/categories/operation.h"

namespace dulm {

inline constexpr const char* JEUBackgroundOperationsManagerDidStart = "JEUBackgroundOperationsManagerDidStart";

/// Work that needn't be done inside the launch. Collects it until `start`, then runs one piece at a time, off the main thread; a piece that
/// needs the main thread is only posted there, and holds nobody up. A delay counts from the adding. May be used on any thread.
class JEUBackgroundOperationsManager : public NSObject {
public:
    using Operation = std::shared_ptr<NSOperation>;
    static JEUBackgroundOperationsManager& sharedManager() { return shared<JEUBackgroundOperationsManager>(); }

    void addOperationWithName(const std::string& name, bool requiresMainThread, Duration delayStart, Job block);
    void addOperation(const Operation& operation);  // with the name, thread and delay that it carries
    void addOperations(const std::vector<Operation>& operations);
    void addOperation(const Operation& operation, const std::string& name, bool requiresMainThread, Duration delayStart);

    void start();
    bool hasStarted() const;
    std::string description() const override;

private:
    void enqueue(const Operation& operation);
    void run(const Operation& operation);

    const QueueRef backgroundOperationsQueue_ = Queue::serial("background operations");
    const QueueRef delayQueue_ = Queue::serial("com.quemba.startup.background-ops");
    std::atomic<int> operationCount_ = 0;  // waiting or running
    mutable Lock lock_;                    // guards what follows
    bool hasStarted_ = false;
    std::vector<Operation> collected_;
};

}  // namespace dulm
