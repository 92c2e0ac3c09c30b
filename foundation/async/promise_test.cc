/*
 * Runs each scenario twice, in a simulated and in a real world, to pin down what promises, groups,
 * typed chains and the waiting calls guarantee. A test makes its world first and its promises
 * after, so they take the test thread's queue. Settling on that queue reaches children inside the
 * call, which is why many expectations stand right after resolve or cancel; late children and
 * other queues are waited for with runUntil.
 */
#include <gtest/gtest.h>

#include "foundation/async/promise_group.h"
#include "foundation/async/typed_promise.h"
#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

template <class W>
struct PromiseTest : testing::Test {};
using Worlds = testing::Types<SimulatedWorld, RealWorld>;
TYPED_TEST_SUITE(PromiseTest, Worlds);

Value same(const Value& value) { return value; }

struct Image {
    std::string pixels;  // no NSObject
};

// c is noted inside resolve(1), before the call returns and 2 is added. The second child finds its
// parent settled, so its step is queued and r comes after 3.
TYPED_TEST(PromiseTest, PendingParentSettlesItsChildrenInsideTheCallAndASettledOneLater) {
    TypeParam world;
    std::string seen;
    auto pending = make<MZRPromise>();
    pending->onSuccess([&](const Value&) {
        seen += "c";
        return Value();
    });
    seen += "1";
    pending->resolve(1);
    seen += "2";
    auto late = pending->onSuccess([&](const Value&) {
        seen += "r";
        return Value();
    });
    seen += "3";
    EXPECT_TRUE(world.runUntil([&] { return late->isResolved(); }));
    EXPECT_EQ(seen, "1c23r");
}

TYPED_TEST(PromiseTest, OutcomesPassThroughMissingStepsAndStepsDecideTheNext) {
    TypeParam world;
    const NSError error("D", 7), other("E", 8);
    auto next = make<MZRPromise>();
    struct Case {
        Value outcome;
        MZRPromise::Steps steps;
        Value expected;
    };
    // Each row gives the parent's outcome, the child's steps and what the child must end with. A
    // step of the wrong kind is skipped; a failure step that returns "ignored" leaves error 7, one
    // that returns `other` turns it into 8; and a step that returns `next` leaves the child open
    // until that settles.
    for (const Case& one : std::vector<Case>{
             {1, {}, 1},
             {error, {}, error},
             {error, {.success = [](auto&) { return Value("never"); }}, error},
             {1, {.failure = [](auto&) { return Value("never"); }}, 1},
             {1, {.success = [&](auto&) { return Value(error); }}, error},
             {error, {.failure = [](auto&) { return Value("ignored"); }}, error},
             {error, {.failure = [&](auto&) { return Value(other); }}, other},
             {1, {.success = [&](auto&) { return Value(next); }}, "late"},
         }) {
        auto parent = make<MZRPromise>();
        auto child = parent->then(one.steps);
        auto last = child->onFailure([](auto&) { return Value(); });
        child->resolve("a child that follows somebody can't be settled directly");
        parent->resolve(one.outcome);
        if (one.expected == Value("late")) {
            EXPECT_FALSE(child->isResolved());
            next->resolve("late");
        }
        EXPECT_TRUE(world.runUntil([&] { return last->isResolved(); }));
        EXPECT_EQ(child->error() ? Value(child->error()) : child->result(), one.expected);
    }
}

TYPED_TEST(PromiseTest, CancellingTheLastInterestedChildCancelsTheParentAndItsWatchers) {
    TypeParam world;
    auto parent = make<MZRPromise>();
    int cancelled = 0;
    auto one = parent->onSuccess(same), two = parent->onSuccess(same);
    parent->onCancel([&] { ++cancelled; });
    // two still subscribes to the outcome, so the parent stays. The watcher from onCancel isn't
    // counted, so cancelling two is enough to end the parent and run the watcher once.
    one->cancel();
    EXPECT_FALSE(parent->isResolved());
    two->cancel();
    EXPECT_TRUE(parent->isCancelled());
    EXPECT_EQ(cancelled, 1);

    auto settled = make<MZRPromise>();
    // The step's own copy of parent makes its release visible in the use count, which falls when
    // the settled promise tells its watchers to clean up; the step itself isn't run.
    settled->onCancel([&, held = parent] { ++cancelled; });
    const long before = parent.use_count();
    settled->resolve(1);
    EXPECT_EQ(cancelled, 1);
    EXPECT_EQ(parent.use_count(), before - 1);  // the watcher let go
}

TYPED_TEST(PromiseTest, AStepMaySettleItsOwnParentAgain) {
    TypeParam world;
    auto parent = make<MZRPromise>();
    int runs = 0;
    parent->onSuccess([&](const Value&) {
        ++runs;
        // The parent has been Succeeded since before its children were told, so both calls find it
        // resolved and change nothing.
        parent->resolve(2);
        parent->cancel();
        return Value();
    });
    parent->resolve(1);
    EXPECT_EQ(runs, 1);
    EXPECT_EQ(parent->result(), Value(1));
}

TYPED_TEST(PromiseTest, AStepMayCancelItsOwnPromise) {
    TypeParam world;
    auto first = make<MZRPromise>(), second = make<MZRPromise>();
    int ran = 0, cancelled = 0;
    MZRPromise::Ref download;
    download = first->onSuccess([&](const Value&) {
        // download is Settling here, which cancel accepts. settle then finds the state changed and
        // doesn't follow `second`, so resolving that reaches nobody, and the watcher runs once.
        download->cancel();  // the user closes the screen just now
        return Value(second);
    });
    download->onSuccess([&](const Value&) {
        ++ran;
        return Value();
    });
    download->onCancel([&] { ++cancelled; });
    first->resolve(1);
    second->resolve(2);
    EXPECT_TRUE(download->isCancelled());
    EXPECT_EQ(ran, 0);
    EXPECT_EQ(cancelled, 1);
}

TYPED_TEST(PromiseTest, AnExceptionLeavesNobodyBehind) {
    TypeParam world;
    std::weak_ptr<MZRPromise> middle, watched;
    {
        auto first = make<MZRPromise>();
        auto second = first->onSuccess(same);
        middle = second;
        second->onSuccess([](const Value&) -> Value { throw NSException("Torn", "by hand"); });
        // The exception passes from the innermost child through two promises, each of which cleans
        // up before raising it again.
        EXPECT_THROW(first->resolve(1), NSException);
        auto other = make<MZRPromise>()->then({.cancel = [] { throw NSException("Torn", "by hand"); }});
        watched = other;
        // The cancel step runs after the promise has left its parent and been let go, so raising
        // there leaves nothing held.
        EXPECT_THROW(other->cancel(), NSException);
    }
    EXPECT_TRUE(middle.expired());
    EXPECT_TRUE(watched.expired());
}

TYPED_TEST(PromiseTest, ProgressAndOutcomeOnAConcurrentQueue) {
    TypeParam world;
    for (int round = 0; round < 50; ++round) {
        auto parent = make<MZRPromise>(MZRQueue::queueWithDispatchQueue(world.phone.global));
        auto text = std::make_shared<std::string>("text");
        // The step becomes the string's sole owner. When the outcome empties the child's steps on
        // another thread while progress runs, only the copy that handleProgress took keeps the
        // string alive.
        auto child = parent->then({.progress = [text = std::move(text)](const Value&) { return Value(*text); }}, world.phone.global);
        for (int i = 0; i < 3; ++i) world.phone.global->async([parent, i] { i == 2 ? parent->resolve(1) : parent->notifyProgress(i); });
        EXPECT_TRUE(world.runUntil([&] { return child->isResolved(); }));
    }
}

TYPED_TEST(PromiseTest, OneHandleForAQueue) {
    TypeParam world;
    auto handle = MZRQueue::queue();
    EXPECT_EQ(MZRQueue::queueWithDispatchQueue(handle->dispatchQueue()), handle);
}

TYPED_TEST(PromiseTest, ARaisedExceptionFailsTheChildAndComesBackOnlyWhenNobodyListens) {
    TypeParam world;
    auto raise = [](const Value&) -> Value { throw NSException("Torn", "by hand"); };
    auto heard = make<MZRPromise>();
    int64_t code = 0;
    // The failure child hears the error, so resolve returns quietly; with nobody listening, the
    // second half gets the same kind of exception out of resolve.
    heard->onSuccess(raise)->onFailure([&](const NSError& error) {
        code = error.code();
        return Value();
    });
    EXPECT_NO_THROW(heard->resolve(1));
    EXPECT_EQ(code, MZRPromiseErrorCodeException);

    auto unheard = make<MZRPromise>();
    unheard->onSuccess(raise);
    EXPECT_THROW(unheard->resolve(1), NSException);
}

TYPED_TEST(PromiseTest, ProgressTravelsThroughStepsAndReachesLateChildrenOnce) {
    TypeParam world;
    std::vector<Value> seen;
    auto parent = make<MZRPromise>();
    auto note = [&](const Value& value) {
        seen.push_back(value);
        return Value();
    };
    // 21 arrives here, leaves as 42 and is noted once. The plain child further down has no
    // progress step and passes nothing on.
    auto doubled = parent->then({.progress = [](const Value& value) { return Value(2 * value.int64()); }});
    doubled->then({.progress = note});
    parent->then({})->then({.progress = note});  // no step in between: nothing comes through
    parent->notifyProgress(21);
    EXPECT_EQ(seen, std::vector<Value>{Value(42)});
    auto late = parent->then({.progress = note});
    EXPECT_TRUE(world.runUntil([&] { return seen.size() == 2; }));
    EXPECT_EQ(seen[1], Value(21));
}

TYPED_TEST(PromiseTest, NothingLeaksOrDiesEarly) {
    TypeParam world;
    std::weak_ptr<MZRPromise> first, last;
    bool ran = false;
    Job resolve;
    {
        auto source = make<MZRPromise>();
        first = source;
        last = source->onSuccess(same)->onSuccess([&](const Value& value) {
            ran = true;
            return value;
        });
        resolve = [source] { source->resolve(1); };
    }
    world.run(1ms);
    EXPECT_FALSE(last.expired());  // nobody but the chain itself holds it
    // Moves the only Ref to source from outside the chain into the queue; once the job has run and
    // the chain has settled, both weak pointers must be empty.
    mainQueue()->async(std::exchange(resolve, nullptr));
    EXPECT_TRUE(world.runUntil([&] { return ran && first.expired() && last.expired(); }));
}

TYPED_TEST(PromiseTest, TypedChainsReadWell) {
    TypeParam world;
    struct Screen : NSObject {
        std::string shown;
        static Promise<std::string> fetch(const std::string& name) {
            Promise<std::string> reply;
            // The reply is settled from the net queue, yet its steps run on the queue where show
            // attached them.
            Queue::serial("net")->async([=] { name == "gone" ? reply.reject(NSError("HTTP", 404)) : reply.resolve("<" + name + ">"); });
            return reply;
        }
        void show(const std::string& name) {
            fetch(name)
                .onSuccess([](const std::string& bytes) -> Result<Image> {
                    // The name "bad" gives "<bad>", whose error skips the next step and shows the
                    // domain "Image"; "gone" fails before this step and shows "HTTP".
                    if (bytes == "<bad>") return NSError("Image", 1);
                    return Image{bytes};
                })
                .onSuccess(weakly(this, [this](const Image& image) { shown = image.pixels; }))
                .onFailure(weakly(this, [this](const NSError& error) { shown = error.domain(); }));
        }
    };
    auto screen = make<Screen>();
    for (auto& [name, expected] : std::map<std::string, std::string>{{"a", "<a>"}, {"bad", "Image"}, {"gone", "HTTP"}}) {
        screen->shown = "";
        screen->show(name);
        EXPECT_TRUE(world.runUntil([&] { return !screen->shown.empty(); }));
        EXPECT_EQ(screen->shown, expected);
    }
    auto bluetooth = Queue::serial("bluetooth");
    Promise<int> size;
    bool there = false, back = false;
    // One step runs on bluetooth and turns 3 into 4; the next names no queue and so comes back to
    // the one it was attached on.
    size.onSuccess(
            [&](int n) {
                there = bluetooth->isCurrent();
                return n + 1;
            },
            bluetooth)
        .onSuccess([&](int n) { back = isMainThread() && n == 4; });
    size.resolve(3);
    EXPECT_TRUE(world.runUntil([&] { return back; }));
    EXPECT_TRUE(there);
}

TYPED_TEST(PromiseTest, GroupsCollectTheirParents) {
    TypeParam world;
    EXPECT_EQ(all({})->result(), Value(Array{}));
    auto one = make<MZRPromise>(), two = make<MZRPromise>();
    // one stands twice among the parents: it is awaited once and reported twice, hence error,
    // true, error below.
    auto every = all({one, two, one}), lenient = allIgnoreErrors({one, two}), first = any({two, one});
    int cleaned = 0;
    // Stays at 0: a group that fails isn't cancelled, and its watcher leaves without running.
    every->onCancel([&] { ++cleaned; });
    const NSError error("D", 7);
    two->resolve({});
    EXPECT_EQ(first->result(), Value(true));
    EXPECT_FALSE(every->isResolved());
    one->reject(error);
    EXPECT_EQ(every->error().code(), 7);
    EXPECT_EQ(every->error().userInfo().at(MZRPromiseResultsKey), Value(Array{error, true, error}));
    EXPECT_EQ(lenient->result(), Value(Array{error, true}));
    EXPECT_EQ(cleaned, 0);

    auto left = make<MZRPromise>(), right = make<MZRPromise>();
    auto both = all({left, right});
    left->cancel();
    EXPECT_TRUE(both->isCancelled());
    EXPECT_TRUE(right->isCancelled());
}

TYPED_TEST(PromiseTest, SequenceRunsAtOnceUntilAStepPromises) {
    TypeParam world;
    auto add = [](const Value& value) { return Value(value.int64() + 1); };
    EXPECT_EQ(sequence({add, add}, 1)->result(), Value(3));
    EXPECT_TRUE(sequence({[](auto&) { return Value(NSError("D", 1)); }, add})->error());
    auto slow = make<MZRPromise>();
    // 1 becomes 2, which the second step ignores; the last add waits for slow and makes 11 of its
    // 10.
    auto chain = sequence({add, [&](const Value&) { return Value(slow); }, add}, 1);
    EXPECT_FALSE(chain->isResolved());
    slow->resolve(10);
    EXPECT_EQ(chain->result(), Value(11));
}

TYPED_TEST(PromiseTest, WaitingBlocksTheCallerUntilTheOutcomeOrTheTimeLimit) {
    TypeParam world;
    auto later = [] {
        auto promise = make<MZRPromise>();
        // Resolving from the global queue hops to the queue that waitSync made, which isn't
        // blocked.
        Process::current().global->after(5ms, [promise] { promise->resolve(5); });
        return promise;
    };
    EXPECT_EQ(waitSync(later).result, Value(5));
    EXPECT_EQ(waitSync([] { return make<MZRPromise>(); }, 10ms).error.code(), MZRPromiseErrorCodeTimeout);
    EXPECT_THROW(syncResult([] { return make<MZRPromise>(); }, 10ms), NSException);
    EXPECT_FALSE(waitSync([] { return nullptr; }).error);
    // The long limit shows that the error comes from the exception and not from time running out.
    EXPECT_EQ(waitSync([]() -> MZRPromise::Ref { throw NSException("Torn", "by hand"); }, 60s).error.code(), MZRPromiseErrorCodeException);
}

/// Many threads settle, attach to and cancel the same promises: every step runs at most once, and the checker sees no race.
TYPED_TEST(PromiseTest, ManyThreadsOnOnePromise) {
    TypeParam world;
    for (int round = 0; round < 20; ++round) {
        auto promise = make<MZRPromise>();
        std::atomic<int> ran = 0, ended = 0;
        for (int t = 0; t < 4; ++t)
            world.phone.global->async([&, t] {
                promise
                    ->onSuccess([&](const Value& value) {
                        ++ran;
                        return value;
                    })
                    ->onFailure([](auto&) { return Value(); });
                // The promise's queue takes these one at a time, so the first decides: resolved,
                // all four children's steps run; cancelled, none does.
                if (t == 2) promise->resolve(1);
                if (t == 3) promise->cancel();
                ++ended;
                mainQueue()->async([] {});
            });
        // The jobs refer to this round's variables, so all four must have ended before the round
        // does.
        EXPECT_TRUE(world.runUntil([&] { return ended == 4 && promise->isResolved() && (promise->isCancelled() || ran == 4); }));
        EXPECT_EQ(ran, promise->isCancelled() ? 0 : 4);
    }
}

}  // namespace
}  // namespace dulm
