#pragma once
#include <map>
#include <memory>

#include "net/base/net_errors.h"
#include "net/runtime/task_runner.h"
#include "net/runtime/threading/lock.h"
#include "net/runtime/weak_ptr.h"

namespace net {

/// Keeps track of work that other threads do for this one: whoever does it is handed a `BackgroundIO` and reports, once; the result then
/// arrives here, once.
class InFlightIOController {
public:
    class BackgroundIO {
    public:
        void Report(int result);  // on any thread
        TimeTicks began() const { return began_; }

    private:
        friend InFlightIOController;
        const TimeTicks began_ = TimeTicks::Now();
        uint64_t number_ = 0;
        int result_ = ERR_UNEXPECTED;
        SignalEvent done_{SignalEvent::kManual};
        std::shared_ptr<ThreadTaskRunner> callback_runner_;
        WeakPtr<InFlightIOController> controller_;
        CompletionCallback deliver_;  // of the controller's thread, like everything that it holds
    };

    ~InFlightIOController() { AbandonPendingIO(); }
    std::shared_ptr<BackgroundIO> TrackOperation(CompletionCallback deliver);

    /// Waits for everything that is under way, and delivers it.
    void AwaitPendingIO();
    /// Nothing of it will be delivered.
    void AbandonPendingIO();

private:
    void FinishOperation(uint64_t number);

    uint64_t last_number_ = 0;
    std::map<uint64_t, std::shared_ptr<BackgroundIO>> in_flight_;  // in the order of their start
    WeakPtrMaker<InFlightIOController> weak_{this};
};

}  // namespace net
