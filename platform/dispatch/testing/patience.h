#pragma once

namespace dulm {

/// How many times longer a piece of work may take under the run-time checkers, which look at every step and keep what was freed.
#ifdef _GLIBCXX_ASSERTIONS
constexpr int patienceWithCheckers = 30;
#else
constexpr int patienceWithCheckers = 1;
#endif

}  // namespace dulm
