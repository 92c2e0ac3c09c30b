#pragma once
// How the script engine is compiled: read at the end of its own configuration.

#include <exception>
#include <stdexcept>

namespace dulm::script_engine {
bool mustStop(void* context);  // asked every 256 instructions
double millisecondsSince1970();
}  // namespace dulm::script_engine

#define DUK_USE_CPP_EXCEPTIONS  // a script's error runs the destructors of our functions
#define DUK_USE_INTERRUPT_COUNTER
#define DUK_USE_EXEC_TIMEOUT_CHECK(context) dulm::script_engine::mustStop(context)
#define DUK_USE_DATE_GET_NOW(engine) dulm::script_engine::millisecondsSince1970()

// The engine's own limits on nesting need more stack than a thread should count on.
#undef DUK_USE_NATIVE_CALL_RECLIMIT
#define DUK_USE_NATIVE_CALL_RECLIMIT 100
#undef DUK_USE_COMPILER_RECLIMIT
#define DUK_USE_COMPILER_RECLIMIT 1000
#undef DUK_USE_REGEXP_COMPILER_RECLIMIT
#define DUK_USE_REGEXP_COMPILER_RECLIMIT 500
#undef DUK_USE_REGEXP_EXECUTOR_RECLIMIT
#define DUK_USE_REGEXP_EXECUTOR_RECLIMIT 2500
