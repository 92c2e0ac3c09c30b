#pragma once
// How the script engine is compiled: read at the end of its own configuration.

#include <cstddef>
#include <exception>
#include <stdexcept>

namespace dulm::script_engine {
constexpr int stepsBetweenChecks = 256;  // a step is about as much work as an instruction
bool mustStop(void* context, std::size_t steps);
bool mustThrow(void* context, std::size_t steps);  // the same, and also when the stack has grown too deep
double millisecondsSince1970();
}  // namespace dulm::script_engine

#define DUK_USE_CPP_EXCEPTIONS  // a script's error runs the destructors of our functions
#define DUK_USE_INTERRUPT_COUNTER
#define DUK_USE_EXEC_TIMEOUT_CHECK(context) dulm::script_engine::mustStop(context, dulm::script_engine::stepsBetweenChecks)
#undef DUK_USE_NATIVE_STACK_CHECK
#define DUK_USE_NATIVE_STACK_CHECK() dulm::script_engine::mustThrow(thr->heap->heap_udata, 32)  // at each call, and each nesting
#define DULM_SCRIPT_STEPS(engine, steps) \
    if (dulm::script_engine::mustThrow((engine)->heap->heap_udata, steps)) DUK_ERROR_RANGE(engine, "limit reached");
#define DUK_USE_DATE_GET_NOW(engine) dulm::script_engine::millisecondsSince1970()

// Its compiler nests without asking.
#undef DUK_USE_COMPILER_RECLIMIT
#define DUK_USE_COMPILER_RECLIMIT 1000
