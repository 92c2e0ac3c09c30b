/*
 * Fails the running test at complaints that it didn't announce, and prints the world's seed on a
 * failure or an abort. Each witness has a state that points to the one outside it, so nested
 * witnesses form a stack with the newest in `innermost`. The complaint listener and the signal
 * handler are static functions that get no witness, so both find theirs through that pointer.
 * Expectations are noted first, complaints are matched against them as they come, and the
 * destructor reports what is still missing.
 */
#include "platform/dispatch/testing/world.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstring>

namespace dulm {

static int failuresOfRunningTest() {
    const testing::TestInfo* test = testing::UnitTest::GetInstance()->current_test_info();
    return test ? test->result()->total_part_count() : 0;
}

struct Witness::State {
    struct Expected {
        std::string part;
        bool isMissing;
    };
    static inline std::atomic<State*> innermost = nullptr;

    // Read before the constructor moves `innermost` here, so it is the enclosing witness, or null
    // for the outermost.
    State* const outer = innermost;
    const int failuresBefore = failuresOfRunningTest();
    std::string seedLine;
    std::mutex mutex;  // guards what follows
    std::vector<Expected> expected;
    std::vector<std::string> complaints;

    bool isExpected(const std::string& complaint) {
        std::lock_guard guard(mutex);
        complaints.push_back(complaint);
        bool found = false;
        for (Expected& one : expected) {
            // The search goes on after a hit: one complaint can meet several expectations.
            if (complaint.find(one.part) == std::string::npos) continue;
            one.isMissing = false;
            found = true;
        }
        return found;
    }
    static void hear(const std::string& complaint) {
        if (Process::currentIsKilled() || innermost.load()->isExpected(complaint)) return;
        ADD_FAILURE() << "A complaint that wasn't expected: " << complaint;
    }
    static void tellSeed(int /* signal */ = 0) {
        const State* state = innermost;
        // Runs as a signal handler too, so it only writes a line that was built beforehand.
        if (state) std::ignore = ::write(STDERR_FILENO, state->seedLine.data(), state->seedLine.size());
    }
};

Witness::Witness(std::optional<uint64_t> seed) : state_(new State) {
    if (seed) state_->seedLine = "The world's seed was " + std::to_string(*seed) + ".\n";
    // Who takes room or descriptors away can't know who else writes just then.
    for (const int refusal : {ENOSPC, EFBIG, EMFILE}) allowComplaint(std::strerror(refusal));
    State::innermost = state_.get();
    setComplaintListener(State::hear);
    std::signal(SIGABRT, State::tellSeed);
}

Witness::~Witness() {
    for (const auto& one : state_->expected)
        if (one.isMissing) ADD_FAILURE() << "No complaint came that contains: " << one.part;
    // Comes after the loop above, whose failures have to bring out the seed as well.
    if (failuresOfRunningTest() > state_->failuresBefore) State::tellSeed();
    // `hear` follows `innermost` without a check, so the listener goes before that can become
    // null.
    if (!state_->outer) setComplaintListener(nullptr);
    State::innermost = state_->outer;
}

void Witness::expectComplaint(const std::string& part) {
    std::lock_guard guard(state_->mutex);
    state_->expected.push_back({part, true});
}

void Witness::allowComplaint(const std::string& part) {
    std::lock_guard guard(state_->mutex);
    state_->expected.push_back({part, false});
}

std::vector<std::string> Witness::complaints() const {
    std::lock_guard guard(state_->mutex);
    return state_->complaints;
}

}  // namespace dulm
