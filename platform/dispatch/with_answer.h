#pragma once
#include "platform/base/result.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// For whoever waits for the work that the exception has ended; a complaint, too.
NSError errorOfException(const std::exception& exception);

template <class T>
struct AsResult {
    using type = Result<T>;
};
template <class T>
struct AsResult<Result<T>> {
    using type = Result<T>;
};

/// What the work returns, a value or a `Result`; an error when an exception has left it.
template <class F>
auto resultOf(F&& work) -> typename AsResult<std::decay_t<std::invoke_result_t<F&>>>::type {
    try {
        if constexpr (std::is_void_v<std::invoke_result_t<F&>>) {
            work();
            return {};
        } else {
            return work();
        }
    } catch (const std::exception& exception) { return errorOfException(exception); }
}

/// A job whose end somebody waits for: wherever it runs, and whatever it meets, its result comes back to the queue on which this was
/// called. There, too, dies what the two hold.
///
///     background->async(withAnswer([book] { return recordsOf(*book); }, weakly(this, [this](const Result<Records>& records) { … })));
template <class F, class Answer>
Job withAnswer(F work, Answer answer, QueueRef askersQueue = Queue::current()) {
    return [work = std::move(work), answer = std::move(answer), askersQueue = std::move(askersQueue)]() mutable {
        auto result = resultOf(work);
        askersQueue->async([work = std::move(work), answer = std::move(answer), result = std::move(result)]() mutable { answer(result); });
    };
}

}  // namespace dulm
