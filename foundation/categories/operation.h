#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// Work that somebody starts when its time has come, with what he has to know for that. Runs once, on the thread that starts it;
/// any thread may cancel it before that.
class NSOperation : public NSObject {
public:
    std::string jeu_name;
    bool jeu_requiresMainThread = false;
    double jeu_delayTime = 0;  // seconds to wait before it is started

    void start();
    void cancel() { cancelled_ = true; }
    bool isCancelled() const { return cancelled_; }
    bool isExecuting() const { return progress_ == Running; }
    bool isFinished() const { return progress_ == Done; }
    std::string status() const;  // "Pending", "Executing", "Complete", "Cancelled"
    std::string description() const override;

    virtual void main() = 0;

private:
    enum Progress { Waiting, Running, Done };
    std::atomic<Progress> progress_ = Waiting;
    std::atomic<bool> cancelled_ = false;
};

}  // namespace dulm
