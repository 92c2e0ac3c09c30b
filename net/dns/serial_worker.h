#pragma once
#include <memory>

#include "net/runtime/task_runner.h"

namespace net {

/// Does one piece of blocking work on the worker pool whenever it is asked to. Requests that come during a run make one more run, and
/// only that is reported: the result is never older than the last request. Kept in a shared pointer; lives on the thread that made it,
/// but may be released on a worker.
class SerialWorker : public std::enable_shared_from_this<SerialWorker> {
public:
    virtual ~SerialWorker() = default;

    void WorkNow();
    void Cancel() { state_ = kCancelled; }  // for good; a run that has begun goes on, unreported

protected:
    virtual void DoWork() = 0;          // on a worker; leaves its result in members
    virtual void OnWorkFinished() = 0;  // back home

private:
    enum State { kIdle, kWorking, kPending, kCancelled };  // pending: working, and asked again
    void DoWorkJob();
    void OnWorkJobFinished();

    const std::shared_ptr<ThreadTaskRunner> origin_ = GetCurrentThreadTaskRunner();
    State state_ = kIdle;
};

}  // namespace net
