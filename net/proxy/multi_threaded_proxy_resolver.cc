#include "net/proxy/multi_threaded_proxy_resolver.h"

#include <deque>

#include "net/runtime/threading/thread.h"
#include "net/runtime/weak_ptr.h"

namespace net {
namespace {

struct UrlResolveJob : ProxyResolver::Request {
    QURL url;
    ProxyResolution* result = nullptr;
    CompletionCallback callback;  // none once it is cancelled
    BoundNetLog net_log;
};

/// One thread with its resolver, doing one job at a time. The object lives on the network thread.
class PacExecutor {
public:
    /// Begins by making its resolver. `on_free` is called after that and after each job, and may destroy this.
    PacExecutor(int number, ProxyResolverFactory* factory, const PacScriptData& script, Closure on_free)
        : number_(number), on_free_(std::move(on_free)), thread_("PAC thread #" + std::to_string(number)) {
        if (!thread_.Start()) {  // the system has none left
            GetCurrentThreadTaskRunner()->PostTask(Reply([] {}));
            return;
        }
        const auto create = [this, factory, script] {
            std::unique_ptr<ProxyResolverFactory::Request> unused;
            if (factory->CreateResolver(script, &resolver_, nullptr, &unused) != OK) resolver_.reset();
        };
        Run(create, [this] { has_resolver_ = resolver_ != nullptr; });
    }

    ~PacExecutor() {
        if (has_resolver_) resolver_->Abort();
        thread_.Stop();
    }

    bool CanTakeJob() const { return has_resolver_ && !job_; }

    void StartJob(std::unique_ptr<UrlResolveJob> job) {
        job_ = std::move(job);
        job_->net_log.LogEventWithParameters(NetLogEventType::SUBMITTED_TO_RESOLVER_THREAD,
                                             NetLog::MakeIntParameterCallback("thread_number", number_));
        const auto resolve = [this] {
            answer_ = {};
            code_ = resolver_->ResolveUrl(job_->url, &answer_, nullptr, nullptr, job_->net_log);
        };
        Run(resolve, [this] { JobCompleted(); });
    }

private:
    Closure Reply(Closure then) {
        return weak_.GetWeakPtr().Bind([this, then] {
            const auto alive = weak_.GetWeakPtr();
            then();
            if (!alive) return;
            job_.reset();
            const Closure on_free = on_free_;
            on_free();
        });
    }

    void Run(Closure work, Closure then) {
        thread_.task_runner()->PostTask([work, reply = Reply(then), origin = GetCurrentThreadTaskRunner()] {
            work();
            origin->PostTask(reply);
        });
    }

    void JobCompleted() {
        const CompletionCallback callback = std::exchange(job_->callback, nullptr);
        if (!callback) return;
        if (code_ >= OK) *job_->result = std::move(answer_);
        callback(code_);
    }

    const int number_;
    const Closure on_free_;
    bool has_resolver_ = false;
    std::unique_ptr<UrlResolveJob> job_;
    // The thread's, while it works.
    std::unique_ptr<ProxyResolver> resolver_;
    ProxyResolution answer_;
    int code_ = OK;

    Thread thread_;
    WeakPtrMaker<PacExecutor> weak_{this};
};

/// Of use only once the first thread has its resolver. A later thread that gets none takes no jobs, so the first serves them.
class MultiThreadedProxyResolver : public ProxyResolver {
public:
    MultiThreadedProxyResolver(std::unique_ptr<ProxyResolverFactory> factory, size_t max_threads, PacScriptData script,
                               CompletionCallback on_made)
        : factory_(std::move(factory)), max_threads_(max_threads), script_(std::move(script)), on_made_(std::move(on_made)) {
        AddExecutor();
    }

    int ResolveUrl(const QURL& url, ProxyResolution* result, CompletionCallback callback, Request** request,
                   const BoundNetLog& net_log) override {
        auto job = std::make_unique<UrlResolveJob>(UrlResolveJob{{}, url, result, std::move(callback), net_log});
        if (request) *request = job.get();
        for (const auto& executor : executors_) {
            if (!executor->CanTakeJob()) continue;
            executor->StartJob(std::move(job));
            return ERR_IO_PENDING;
        }
        net_log.LogBegin(NetLogEventType::WAITING_FOR_PROXY_RESOLVER_THREAD);
        queue_.push_back(std::move(job));
        if (executors_.size() < max_threads_) AddExecutor();
        return ERR_IO_PENDING;
    }

    void CancelResolve(Request* request) override {
        auto* job = static_cast<UrlResolveJob*>(request);
        job->callback = nullptr;
        const auto queued = std::find_if(queue_.begin(), queue_.end(), [&](const auto& one) { return one.get() == job; });
        if (queued == queue_.end()) return;
        job->net_log.LogEnd(NetLogEventType::WAITING_FOR_PROXY_RESOLVER_THREAD);
        queue_.erase(queued);
    }

    LoadState GetLoadState(Request*) const override { return LoadState::RESOLVING_PROXY_FOR_URL; }

private:
    void AddExecutor() {
        const size_t number = executors_.size();
        executors_.push_back(
            std::make_unique<PacExecutor>(int(number), factory_.get(), script_, [this, number] { OnExecutorFree(number); }));
    }

    void OnExecutorFree(size_t number) {
        PacExecutor& executor = *executors_[number];
        if (on_made_) return std::exchange(on_made_, nullptr)(executor.CanTakeJob() ? OK : ERR_PAC_SCRIPT_FAILED);
        if (queue_.empty() || !executor.CanTakeJob()) return;
        auto job = std::move(queue_.front());
        queue_.pop_front();
        job->net_log.LogEnd(NetLogEventType::WAITING_FOR_PROXY_RESOLVER_THREAD);
        executor.StartJob(std::move(job));
    }

    const std::unique_ptr<ProxyResolverFactory> factory_;
    const size_t max_threads_;
    const PacScriptData script_;
    CompletionCallback on_made_;
    std::vector<std::unique_ptr<PacExecutor>> executors_;
    std::deque<std::unique_ptr<UrlResolveJob>> queue_;
};

}  // namespace

struct MultiThreadedProxyResolverFactory::Creation : Request {
    MultiThreadedProxyResolverFactory* factory = nullptr;
    std::unique_ptr<ProxyResolver> resolver;

    ~Creation() override {
        if (factory) std::erase(factory->creations_, this);
    }
};

MultiThreadedProxyResolverFactory::~MultiThreadedProxyResolverFactory() {
    for (Creation* creation : creations_) {
        creation->factory = nullptr;
        creation->resolver.reset();
    }
}

int MultiThreadedProxyResolverFactory::CreateResolver(const PacScriptData& script, std::unique_ptr<ProxyResolver>* resolver,
                                                      CompletionCallback callback, std::unique_ptr<Request>* request) {
    auto creation = std::make_unique<Creation>();
    const auto on_made = [&made = creation->resolver, resolver, callback](int result) {
        if (result == OK) *resolver = std::move(made);
        made.reset();
        callback(result);
    };
    creation->factory = this;
    creation->resolver = std::make_unique<MultiThreadedProxyResolver>(CreatePerThreadFactory(), max_threads_, script, on_made);
    creations_.push_back(creation.get());
    *request = std::move(creation);
    return ERR_IO_PENDING;
}

}  // namespace net
