/*
 * Builds on the single promise to follow several at once, to run steps in a row and to wait for an
 * outcome on the calling thread. A group attaches to each parent through the ordinary child
 * mechanism; its settle override collects outcomes until every parent has one, and finishAll then
 * claims the state and hands the sum to finish. The waits start their block on a queue of its own
 * and sleep on a condition that the promise's steps fulfil.
 */
#include "foundation/async/promise_group.h"

#include "platform/base/format.h"

namespace dulm {

// Attaching needs a strong reference to the finished object, so it can't happen in the
// constructor.
void MZRPromiseMulti::didMake() {
    if (parents_.empty()) return finishAll();
    // A copy, because cancel swaps parents_ away and would break the loop.
    const auto parents = parents_;
    for (auto& parent : parents) {
        if (isResolved()) break;
        attachToParent(parent);
    }
}

void MZRPromiseMulti::settle(Value value, const Ref& parent) {
    if (!parent || state_ != Pending) return;  // nobody settles a group directly
    if (value.isNull()) value = true;
    // The base claims the state for the first outcome and refuses the rest; the other parents are
    // left, not cancelled.
    if (mode_ == MZRPromiseMultiModeAny) return MZRPromise::settle(std::move(value), parent);
    {
        std::lock_guard guard(lock_);
        outcomes_[parent] = std::move(value);
        // Counted by parent, not by event, so duplicates are fine: with {one, two, one} the group
        // waits for two outcomes and reports three elements.
        if (std::any_of(parents_.begin(), parents_.end(), [&](auto& one) { return !outcomes_.count(one); })) return;
    }
    finishAll();
}

void MZRPromiseMulti::finishAll() {
    Array all;
    NSError failure;
    {
        std::lock_guard guard(lock_);
        if (state_ != Pending) return;
        state_ = Settling;
        for (auto& parent : parents_) {
            all.push_back(outcomes_[parent]);
            // The first failure in the order of parents_, whichever came first in time.
            if (auto* error = all.back().getIf<NSError>(); error && !failure) failure = *error;
        }
    }
    if (!failure || mode_ == MZRPromiseMultiModeAllIgnoreErrors) return void(finish(all));
    Dictionary userInfo = failure.userInfo();
    userInfo[MZRPromiseResultsKey] = std::move(all);
    finish(NSError(failure.domain(), failure.code(), std::move(userInfo)));
}

void MZRPromiseMulti::cancel() {
    MZRPromise::cancel();
    std::vector<Ref> parents;  // die outside the lock
    std::map<Ref, Value> outcomes;
    std::lock_guard guard(lock_);
    // From another queue the base only schedules the cancellation, and then the lists stay as they
    // are.
    if (!isCancelled()) return;
    parents.swap(parents_);
    outcomes.swap(outcomes_);
}

MZRPromise::Ref all(std::vector<MZRPromise::Ref> promises) {
    return make<MZRPromiseMulti>(std::move(promises), MZRPromiseMulti::MZRPromiseMultiModeAll);
}
MZRPromise::Ref allIgnoreErrors(std::vector<MZRPromise::Ref> promises) {
    return make<MZRPromiseMulti>(std::move(promises), MZRPromiseMulti::MZRPromiseMultiModeAllIgnoreErrors);
}
MZRPromise::Ref any(std::vector<MZRPromise::Ref> promises) {
    return make<MZRPromiseMulti>(std::move(promises), MZRPromiseMulti::MZRPromiseMultiModeAny);
}

MZRPromise::Ref sequence(const std::vector<std::function<Value(const Value&)>>& steps, Value initial) {
    MZRPromise::Ref chain;
    Value current = std::move(initial);
    for (auto& step : steps) {
        // With initial 1 and the steps "add one", "return slow", "add one", the first two run at
        // once and the third hangs on slow, turning its 10 into 11.
        if (chain) {
            chain = chain->onSuccess(step);
            continue;
        }
        try {
            current = step(current);
        } catch (const std::exception& raised) { current = errorFromException(raised); }
        if (auto* error = current.getIf<NSError>()) return MZRPromise::failedPromiseWithError(*error);
        chain = current.object<MZRPromise>();
    }
    return chain ? chain : MZRPromise::completedPromiseWithResult(std::move(current));
}

MZRPromise::Ref MZRPromiseResult::asCompletedPromise() const {
    return error ? MZRPromise::failedPromiseWithError(error) : MZRPromise::completedPromiseWithResult(result);
}

MZRPromiseResult waitSync(const std::function<MZRPromise::Ref()>& block, Duration timeout) {
    struct Wait {  // outlives the call when time runs out; what was returned then stays as it is
        Lock lock;
        Condition settled;
        bool done = false;
        MZRPromiseResult outcome;
        void end(MZRPromiseResult result) {
            std::lock_guard guard(lock);
            outcome = std::move(result);
            done = true;
            settled.wakeAll();
        }
    };
    auto wait = std::make_shared<Wait>();
    const auto queue = MZRQueue::queue();
    queue->queueAsync([wait, block, queue] {
        MZRPromise::Ref promise;
        try {
            promise = block();
        } catch (const std::exception& raised) { return wait->end({{}, errorFromException(raised)}); }
        // No promise counts as an outcome with neither result nor error, so the caller isn't left
        // waiting.
        if (!promise) return wait->end({});
        // Attached inside the job, so the steps run on this queue and not on the blocked caller's.
        promise->then({.success =
                           [wait](const Value& result) {
                               wait->end({result, {}});
                               return result;
                           },
                       .failure =
                           [wait](const NSError& error) {
                               wait->end({{}, error});
                               return Value(error);
                           },
                       .cancel = [wait] { wait->end({}); }});
    });
    std::lock_guard guard(wait->lock);
    // The predicate covers an end that came before the wait began.
    if (!wait->settled.wait(wait->lock, timeout, [&] { return wait->done; }))
        return {{}, NSError(MZRPromiseErrorDomain, MZRPromiseErrorCodeTimeout)};
    return wait->outcome;
}

Value syncResult(const std::function<MZRPromise::Ref()>& block, Duration timeout) {
    const MZRPromiseResult outcome = waitSync(block, timeout);
    if (outcome.error.domain() == MZRPromiseErrorDomain && outcome.error.code() == MZRPromiseErrorCodeTimeout)
        throw NSException("Unresolved promise", format("The promise took longer than %.2f seconds to resolve.", seconds(timeout)),
                          {{MZRPromiseExceptionKey, outcome.error}});
    return outcome.result.isNull() && outcome.error ? Value(outcome.error) : outcome.result;
}

}  // namespace dulm
