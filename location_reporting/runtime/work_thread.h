#pragma once
#include "location_reporting/runtime/background_observer.h"
#include "location_reporting/runtime/thread.h"

namespace dulm {

/// A thread of the location library's own, which serves blocks and timers one at a time until it is stopped, and whose busy time the
/// background observer counts as the library's work. It keeps itself alive while it runs. May be used on any thread.
class ULRWorkThread : public ULRThread {
public:
    static std::shared_ptr<ULRWorkThread> create(std::string name, std::shared_ptr<ULRBackgroundObserver> observer);

    const std::string& uniqueIdentifier() const { return uniqueIdentifier_; }  // "(ULRWorkThread-1) com.quemba.ULR.Work"

    /// An exception that leaves the block is logged, and the thread goes on.
    void performBlock(Job block) override;
    /// The block's error; or `ULRErrorBlockRaised`, `ULRErrorThreadStopped`, `ULRErrorWouldDeadlock`. On the thread itself just a call.
    Result<> performSynchronousErrorBlock(const std::function<Result<>()>& block);
    [[nodiscard]] bool performSynchronousBlock(const Job& block) override;

    /// Blocks that haven't begun never run. Waits for the thread's end, unless that wait would never end, as on the thread itself.
    void stop();
    bool isStopped();  // or stopping
    void waitForRunning() { waitFor(State::Running); }
    void waitForStopped();

protected:
    ULRWorkThread(std::string name, std::shared_ptr<ULRBackgroundObserver> observer);
    static bool canBeMade(Class kind, const std::string& name, const std::shared_ptr<ULRBackgroundObserver>& observer);
    void didMake() override;

    const std::shared_ptr<ULRBackgroundObserver> backgroundObserver_;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    enum class State { Started, Running, Stopping, Stopped };  // only ever onwards

    void runWorkThread();
    Result<> runSynchronousBlock(const std::function<Result<>()>& block);
    void advanceTo(State state);
    void waitFor(State state);

    const std::string name_;
    std::string uniqueIdentifier_;
    Lock stateLock_;
    Condition stateChanged_;
    State state_ = State::Started;
};

}  // namespace dulm
