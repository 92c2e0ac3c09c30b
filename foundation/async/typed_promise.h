#pragma once
#include "foundation/async/promise.h"
#include "platform/base/result.h"

namespace dulm {

template <class T = void>
class Promise;

// What a step may return, and how the untyped core carries it.
template <class T>
struct Carried {
    using type = T;
    static Value put(T value) { return toValue(std::move(value)); }
};
template <class T>
struct Carried<Result<T>> {
    using type = T;
    static Value put(Result<T> result) { return result ? toValue(std::move(*result)) : Value(result.error()); }
};
template <>
struct Carried<Result<void>> {
    using type = void;
    static Value put(const Result<void>& result) { return result.error(); }
};
template <class T>
struct Carried<Promise<T>> {
    using type = T;
    static Value put(const Promise<T>& promise) { return promise.core(); }
};

template <class F, class T>
struct StepResult : std::invoke_result<F&, const T&> {};
template <class F>
struct StepResult<F, void> : std::invoke_result<F&> {};

/// What will become of some work, for callers who know the type: a small value over one `MZRPromise`.
///
///     fetch(name)
///         .onSuccess([](const std::string& bytes) -> Result<Image> { return decode(bytes); })
///         .onSuccess(weakly(this, [this](const Image& image) { show(image); }))
///         .onFailure(weakly(this, [this](const NSError& error) { show(error); }));
///
/// A step runs on the queue on which it was attached, or on the one given; it returns the next value, a Result, a Promise,
/// or nothing.
template <class T>
class Promise {
public:
    Promise() : core_(make<MZRPromise>()) {}
    explicit Promise(MZRPromise::Ref core) : core_(std::move(core)) {}
    static Promise failed(NSError error) { return Promise(MZRPromise::failedPromiseWithError(std::move(error))); }
    template <class... V>
    static Promise completed(V&&... value) {
        Promise promise;
        promise.resolve(std::forward<V>(value)...);
        return promise;
    }
    const MZRPromise::Ref& core() const { return core_; }

    template <class... V>
    void resolve(V&&... value) const {
        if constexpr (std::is_void_v<T>)
            core_->resolve({});
        else
            core_->resolve(toValue<T>(std::forward<V>(value)...));
    }
    void reject(NSError error) const { core_->reject(std::move(error)); }
    void settle(Result<T> result) const { core_->resolve(Carried<Result<T>>::put(std::move(result))); }
    void cancel() const { core_->cancel(); }

    template <class F>
    auto onSuccess(F step, const QueueRef& queue = nullptr) const {
        using R = typename StepResult<F, T>::type;
        auto call = [step = std::move(step)](const Value& value) mutable -> decltype(auto) {
            if constexpr (std::is_void_v<T>)
                return step();
            else
                return step(fromValue<T>(value));
        };
        if constexpr (std::is_void_v<R>) {
            return Promise<void>(core_->onSuccess(
                [call](const Value& value) mutable {
                    call(value);
                    return Value();
                },
                queue));
        } else {
            return Promise<typename Carried<R>::type>(
                core_->onSuccess([call](const Value& value) mutable { return Carried<R>::put(call(value)); }, queue));
        }
    }
    /// Observes the error, or returns another one; the promise stays failed.
    template <class F>
    Promise onFailure(F step, const QueueRef& queue = nullptr) const {
        return Promise(core_->onFailure(
            [step = std::move(step)](const NSError& error) mutable -> Value {
                if constexpr (std::is_void_v<std::invoke_result_t<F&, const NSError&>>) {
                    step(error);
                    return {};
                } else {
                    return step(error);
                }
            },
            queue));
    }
    void onCancel(std::function<void()> cancelled) const { core_->onCancel(std::move(cancelled)); }

private:
    MZRPromise::Ref core_;
};

}  // namespace dulm
