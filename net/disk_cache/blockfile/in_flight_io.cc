#include "net/disk_cache/blockfile/in_flight_io.h"

namespace net {

void InFlightIOController::BackgroundIO::Report(int result) {
    result_ = result;
    // In this order: who waits for the end may find the message already under way, and it then does nothing.
    callback_runner_->PostTask(controller_.Bind([controller = controller_, number = number_] { controller->FinishOperation(number); }));
    done_.Signal();
}

std::shared_ptr<InFlightIOController::BackgroundIO> InFlightIOController::TrackOperation(CompletionCallback deliver) {
    auto operation = std::make_shared<BackgroundIO>();
    operation->number_ = ++last_number_;
    operation->callback_runner_ = GetCurrentThreadTaskRunner();
    operation->controller_ = weak_.GetWeakPtr();
    operation->deliver_ = std::move(deliver);
    in_flight_[operation->number_] = operation;
    return operation;
}

void InFlightIOController::FinishOperation(uint64_t number) {
    const auto node = in_flight_.extract(number);
    if (node.empty()) return;
    BackgroundIO& operation = *node.mapped();
    if (const auto deliver = std::exchange(operation.deliver_, nullptr)) deliver(operation.result_);
}

void InFlightIOController::AwaitPendingIO() {
    while (!in_flight_.empty()) {
        const auto [number, operation] = *in_flight_.begin();
        operation->done_.Wait();
        FinishOperation(number);
    }
    weak_.InvalidateWeakPtrs();  // messages that still come would find nothing, or nobody
}

void InFlightIOController::AbandonPendingIO() {
    for (auto& [number, operation] : std::exchange(in_flight_, {})) operation->deliver_ = nullptr;
}

}  // namespace net
