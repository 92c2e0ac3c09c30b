#pragma once
#include <exception>
#include <functional>
#include <list>

#include "platform/base/result.h"
#include "platform/dispatch/process.h"

struct duk_hthread;

namespace dulm {

/// A place where a stranger's JavaScript (ECMAScript 5) runs. It reaches nothing but the functions that it is given, and has limited time,
/// memory and stack. Texts, numbers and truth values cross the border; anything else is null. One thread uses it at a time.
class ScriptContext {
public:
    static constexpr const char* errorDomain = "ScriptErrorDomain";
    enum Error { Threw = 1, Stopped = 2 };
    using Function = std::function<Value(const Array& arguments)>;

    /// The time is for each run. A run also stops once `isCancelled` says so.
    explicit ScriptContext(Duration timeLimit, std::function<bool()> isCancelled = {});
    ~ScriptContext();
    ScriptContext(const ScriptContext&) = delete;

    /// A global function. It must not use this context; what it throws ends the run and leaves `evaluate` or `call`.
    void define(const std::string& name, Function function);
    Result<Value> evaluate(std::string_view source);
    Result<Value> call(const std::string& function, const Array& arguments);

private:
    friend struct ScriptEngineCalls;
    Result<Value> run(const std::function<void()>& pushResult);
    bool mustStop(size_t steps);
    bool mustThrow(size_t steps);

    const Duration timeLimit_;
    const std::function<bool()> isCancelled_;
    std::list<Function> functions_;
    size_t bytes_ = 0;
    // Of this run.
    uintptr_t stackBegin_ = 0;  // 0 between runs
    Duration began_{};
    size_t steps_ = 0, nextCheck_ = 0;
    bool isStopped_ = false;
    std::exception_ptr thrown_;
    duk_hthread* engine_ = nullptr;
};

}  // namespace dulm
