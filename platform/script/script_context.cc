/*
 * Runs scripts in a Duktape heap of their own and keeps them within time, memory and stack.
 * `evaluate` and `call` both go through `run`, which resets the counters, catches the engine's
 * errors and turns them into a result. Meanwhile the engine comes back through
 * `ScriptEngineCalls`: for memory, for its regular question whether to stop, and for functions
 * added with `define`. `isStopped_` and `thrown_` carry the reason for an end past the script's
 * own `catch` blocks to the end of `run`.
 */
#include "platform/script/script_context.h"

#include <malloc.h>

#include "duktape.h"

namespace dulm {
namespace {

constexpr size_t scriptMemoryLimitBytes = 64 << 20;
constexpr intptr_t scriptStackLimitBytes = 1 << 20;
// In a simulated world no time passes while a script computes, so the steps between two checks count as this much.
constexpr auto simulatedTimeBetweenChecks = 10us;
constexpr const char* functionKey = DUK_HIDDEN_SYMBOL("function");

uintptr_t scriptStackPosition() { return uintptr_t(__builtin_frame_address(0)); }

// Reads without converting, so no `toString` of the script runs here. An object, `undefined` or
// `null` has no text and becomes an empty value.
Value scriptValueAt(duk_context* engine, duk_idx_t index) {
    if (duk_is_boolean(engine, index)) return duk_get_boolean(engine, index) != 0;
    if (duk_is_number(engine, index)) return duk_get_number(engine, index);
    duk_size_t size = 0;
    const char* text = duk_get_lstring(engine, index, &size);
    return text ? Value(std::string(text, size)) : Value();
}

void pushScriptValue(duk_context* engine, const Value& value) {
    const Number* number = value.getIf<Number>();
    if (const auto* text = value.getIf<std::string>())
        duk_push_lstring(engine, text->data(), text->size());
    else if (!number)
        duk_push_null(engine);
    else if (number->kind() == Number::Boolean)
        duk_push_boolean(engine, number->boolean());
    else
        duk_push_number(engine, number->real());
}

}  // namespace

/// What the engine calls.
struct ScriptEngineCalls {
    static ScriptContext& of(void* context) { return *static_cast<ScriptContext*>(context); }
    static bool mustStop(void* context, size_t steps) { return of(context).mustStop(steps); }
    static bool mustThrow(void* context, size_t steps) { return of(context).mustThrow(steps); }

    static void* allocate(void* context, duk_size_t size) { return reallocate(context, nullptr, size); }
    static void release(void* context, void* block) {
        // Measured before the block is freed, since its size can't be asked for afterwards.
        of(context).bytes_ -= malloc_usable_size(block);
        std::free(block);
    }
    static void* reallocate(void* context, void* block, duk_size_t size) {
        if (size == 0) {
            release(context, block);
            return nullptr;
        }
        // A null block has size 0, so a first allocation takes the same path. The size is compared
        // alone first, so that a huge one can't wrap round in the sum. When `realloc` fails, the
        // old block stays valid and stays counted.
        const size_t others = of(context).bytes_ - malloc_usable_size(block);
        if (size > scriptMemoryLimitBytes || others + size > scriptMemoryLimitBytes) return nullptr;
        void* moved = std::realloc(block, size);
        if (moved) of(context).bytes_ = others + malloc_usable_size(moved);
        return moved;
    }

    static duk_ret_t callFunction(duk_context* engine) {
        duk_memory_functions memory;
        duk_get_memory_functions(engine, &memory);
        ScriptContext& context = of(memory.udata);
        Array arguments;
        size_t copiedBytes = 0;  // the engine keeps a text once, however often it is given
        for (duk_idx_t i = 0; i < duk_get_top(engine); ++i) {
            if (duk_is_string(engine, i)) copiedBytes += duk_get_length(engine, i);
            if (copiedBytes > scriptMemoryLimitBytes) return DUK_RET_RANGE_ERROR;
            arguments.push_back(scriptValueAt(engine, i));
        }
        duk_push_current_function(engine);
        duk_get_prop_string(engine, -1, functionKey);
        // `define` stored this pointer under a hidden symbol, which ordinary script code can't
        // name and so can't replace.
        const auto& function = *static_cast<ScriptContext::Function*>(duk_require_pointer(engine, -1));
        Value result;
        try {
            // Each call costs as much as 256 steps, so a loop that does little but call functions
            // still reaches its limit. Once the run is stopped, the function isn't called.
            if (!context.mustStop(script_engine::stepsBetweenChecks)) result = function(arguments);
        } catch (...) {  // the engine would hand it to the script
            context.thrown_ = std::current_exception();
            context.isStopped_ = true;
        }
        if (context.isStopped_) return DUK_RET_ERROR;
        pushScriptValue(engine, result);
        return 1;
    }
};

bool script_engine::mustStop(void* context, size_t steps) { return ScriptEngineCalls::mustStop(context, steps); }
bool script_engine::mustThrow(void* context, size_t steps) { return ScriptEngineCalls::mustThrow(context, steps); }
double script_engine::millisecondsSince1970() { return Date::now().since1970() * 1000; }

ScriptContext::ScriptContext(Duration timeLimit, std::function<bool()> isCancelled)
    : timeLimit_(timeLimit), isCancelled_(std::move(isCancelled)) {
    using Calls = ScriptEngineCalls;
    // The engine allocates during this very call, with `this` as context. That works because the
    // members it touches have their initial values before the body begins.
    engine_ = duk_create_heap(Calls::allocate, Calls::reallocate, Calls::release, this, nullptr);
    if (!engine_) throw std::bad_alloc();
    // The engine's own object gives finalizers, which would run outside any run.
    duk_push_global_object(engine_);
    duk_del_prop_string(engine_, -1, "Duktape");
    duk_pop(engine_);
}

// This runs before the members are destroyed, so `release` can still count down `bytes_`.
ScriptContext::~ScriptContext() { duk_destroy_heap(engine_); }

void ScriptContext::define(const std::string& name, Function function) {
    duk_push_c_function(engine_, ScriptEngineCalls::callFunction, DUK_VARARGS);
    // The engine keeps the bare address. A list never moves its elements, so later definitions
    // leave it valid; a function whose name is defined again stays in the list as well.
    duk_push_pointer(engine_, &functions_.emplace_back(std::move(function)));
    duk_put_prop_string(engine_, -2, functionKey);
    duk_put_global_string(engine_, name.c_str());
}

Result<Value> ScriptContext::evaluate(std::string_view source) {
    // An empty view may hold a null pointer, so the engine gets a real empty text instead.
    return run([&] { duk_eval_lstring(engine_, source.empty() ? "" : source.data(), source.size()); });
}

Result<Value> ScriptContext::call(const std::string& function, const Array& arguments) {
    return run([&] {
        // Room for the arguments and the function itself; the engine doesn't grow its stack at a
        // push.
        duk_require_stack(engine_, duk_idx_t(arguments.size()) + 1);
        duk_get_global_string(engine_, function.c_str());
        for (const Value& argument : arguments) pushScriptValue(engine_, argument);
        duk_call(engine_, duk_idx_t(arguments.size()));
    });
}

Result<Value> ScriptContext::run(const std::function<void()>& pushResult) {
    began_ = Process::current().engine.now();
    stackBegin_ = scriptStackPosition();
    steps_ = 0;
    // With 0 the first question already looks at the clock and at `isCancelled_`, so a run that is
    // cancelled beforehand ends early.
    nextCheck_ = 0;
    isStopped_ = false;
    const auto body = [](duk_context*, void* push) -> duk_ret_t {
        (*static_cast<const std::function<void()>*>(push))();
        return 1;
    };
    // Leaves exactly one value on the engine's stack, the result or the error, so the single pop
    // below fits both.
    const bool threw = duk_safe_call(engine_, body, const_cast<std::function<void()>*>(&pushResult), 0, 1) != DUK_EXEC_SUCCESS;
    // Turning an error into text may run the script's own `toString`. So it happens while
    // `stackBegin_` is still set and the limits hold; if that code runs too long, `isStopped_`
    // becomes true here and the run counts as stopped.
    const Value value = threw && !isStopped_ ? Value(duk_safe_to_string(engine_, -1)) : scriptValueAt(engine_, -1);
    duk_pop(engine_);
    stackBegin_ = 0;
    // Comes before the test of `isStopped_`, which `callFunction` sets along with `thrown_`. The
    // exchange leaves nothing behind for the next run.
    if (thrown_) std::rethrow_exception(std::exchange(thrown_, nullptr));
    if (isStopped_) return NSError(errorDomain, Stopped);
    if (threw) return NSError(errorDomain, Threw, {{NSError::localizedDescriptionKey, value}});
    return value;
}

// Once true it stays so for the run, or the script could catch the error and go on.
bool ScriptContext::mustStop(size_t steps) {
    steps_ += steps;
    if (isStopped_ || steps_ < nextCheck_) return isStopped_;
    nextCheck_ = steps_ + script_engine::stepsBetweenChecks;
    Engine& clock = Process::current().engine;
    Duration spent = clock.now() - began_;
    // With a limit of 200 ms, 20000 checks of 10 µs use it up exactly, and the next one exceeds
    // it: after about 5.1 million steps.
    if (clock.simulated()) spent += simulatedTimeBetweenChecks * int64_t(steps_ / script_engine::stepsBetweenChecks);
    isStopped_ = spent > timeLimit_ || (isCancelled_ && isCancelled_());
    return isStopped_;
}

bool ScriptContext::mustThrow(size_t steps) {
    if (stackBegin_ == 0) return false;  // nobody would catch it
    // The stack grows downwards, so the difference is the depth since `run` began. It is signed,
    // because a position above the beginning would otherwise look like an enormous depth.
    return intptr_t(stackBegin_ - scriptStackPosition()) > scriptStackLimitBytes || mustStop(steps);
}

}  // namespace dulm
