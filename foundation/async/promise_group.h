#pragma once
#include "foundation/async/promise.h"

namespace dulm {

/// Follows several promises at once. With no parents it is settled at once, with an empty array. A parent that is
/// cancelled cancels the group; a parent resolved with nothing counts as `true`.
class MZRPromiseMulti : public MZRPromise {
public:
    enum Mode {
        MZRPromiseMultiModeAny,              // the outcome of the first to settle
        MZRPromiseMultiModeAll,              // all results; or, once all have settled, the first failure, in the parents' order
        MZRPromiseMultiModeAllIgnoreErrors,  // all outcomes, errors as elements
    };
    MZRPromiseMulti(std::vector<Ref> parents, Mode mode) : mode_(mode), parents_(std::move(parents)) {}
    void cancel() override;

protected:
    void didMake() override;
    void settle(Value value, const Ref& parent) override;
    bool follows(const Ref& parent) const override { return parent != nullptr; }

private:
    void finishAll();
    const Mode mode_;
    std::vector<Ref> parents_;
    std::map<Ref, Value> outcomes_;  // never iterated: its order is that of addresses
};

MZRPromise::Ref all(std::vector<MZRPromise::Ref> promises);
MZRPromise::Ref allIgnoreErrors(std::vector<MZRPromise::Ref> promises);
MZRPromise::Ref any(std::vector<MZRPromise::Ref> promises);

/// Runs the steps one after another, each with what the one before it returned: at once, until one returns a promise; the
/// rest follow as its success steps. An error ends the sequence.
MZRPromise::Ref sequence(const std::vector<std::function<Value(const Value&)>>& steps, Value initial = {});

struct MZRPromiseResult {
    Value result;
    NSError error;
    MZRPromise::Ref asCompletedPromise() const;
};

/// Blocks the caller until the promise that the block returns has settled; no time limit when it is `never`. The block runs
/// on a queue of its own, so this works on the main thread too, unless settling needs that very thread.
MZRPromiseResult waitSync(const std::function<MZRPromise::Ref()>& block, Duration timeout = never);
/// For tests: the result or the error; raises "Unresolved promise" when time runs out.
Value syncResult(const std::function<MZRPromise::Ref()>& block, Duration timeout = 1s);

}  // namespace dulm
