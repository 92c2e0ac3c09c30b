#pragma once
#include <memory>
#include <utility>

#include "net/runtime/task_runner.h"

namespace net {

class URLRequestContext;

/// Leads from any thread to a request context, which lives on the network thread. Made by `Create`; wherever its last holder lets go, it
/// dies on the network thread, unless that has ended.
class URLRequestContextGetter {
public:
    template <class Getter, class... Arguments>
    static std::shared_ptr<Getter> Create(Arguments&&... arguments) {
        return {new Getter(std::forward<Arguments>(arguments)...), OnDestruct};
    }

    virtual ~URLRequestContextGetter() = default;
    virtual URLRequestContext* GetContext() = 0;  // on the network thread
    virtual std::shared_ptr<ThreadTaskRunner> NetworkTaskRunner() const = 0;

private:
    static void OnDestruct(URLRequestContextGetter* getter);
};

/// For a context that outlives it.
class FixedRequestContextGetter : public URLRequestContextGetter {
public:
    FixedRequestContextGetter(URLRequestContext* context, std::shared_ptr<ThreadTaskRunner> runner)
        : context_(context), runner_(std::move(runner)) {}
    URLRequestContext* GetContext() override { return context_; }
    std::shared_ptr<ThreadTaskRunner> NetworkTaskRunner() const override { return runner_; }

private:
    URLRequestContext* const context_;
    const std::shared_ptr<ThreadTaskRunner> runner_;
};

}  // namespace net
