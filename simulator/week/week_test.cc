#include "simulator/week/testing/life.h"

namespace dulm {
namespace {

TEST(Week, ACalmDay) {
    for (int seed = 1; seed <= seeds(3) && !HasFailure(); ++seed) {
        Life life{uint64_t(seed)};
        life.goOn(24h, Life::Calm);
        if (HasFailure()) return;
        life.comeToRest();
        life.expectAllInOrder();
    }
}

}  // namespace
}  // namespace dulm
