/*
 * Carries a request from home to the pool and back; state_ is touched at home alone, and the
 * posted tasks keep the object alive.
 */
#include "net/dns/serial_worker.h"

#include "net/runtime/threading/worker_pool.h"

namespace net {

void SerialWorker::WorkNow() {
    if (state_ == kWorking) state_ = kPending;
    if (state_ != kIdle) return;
    state_ = kWorking;
    PostTaskToWorkerPool([self = shared_from_this()] { self->DoWorkJob(); }, false);
}

void SerialWorker::DoWorkJob() {
    DoWork();
    origin_->PostTask([self = shared_from_this()] { self->OnWorkJobFinished(); });
}

void SerialWorker::OnWorkJobFinished() {
    if (state_ == kCancelled) return;
    // Idle first, or WorkNow would start nothing.
    if (std::exchange(state_, kIdle) == kPending)
        WorkNow();
    else
        OnWorkFinished();
}

}  // namespace net
