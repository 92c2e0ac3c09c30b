#include "net/quic/client/quic_stream_factory.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/task_runner.h"
#include "net/socket/one_shot_host_resolver.h"

namespace net {

static const HistogramSite kHostResolutionTime = HistogramSite::Times("Net.QuicSession.HostResolutionTime");
static const HistogramSite kWaitForDataTime = HistogramSite::Times("Net.QuicServerInfo.DiskCacheWaitForDataReadyTime");

// ---- Requests

/// One who wants a stream. The factory may be gone before it.
class QuicStreamFactory::QuicStreamFactoryRequest : public QuicStreamRequest {
public:
    explicit QuicStreamFactoryRequest(WeakPtr<QuicStreamFactory> factory) : factory_(std::move(factory)) {}
    ~QuicStreamFactoryRequest() override {
        if (waits_in_) std::erase(waits_in_->requests, this);
    }

    int Request(const QuicDestination& destination, const std::string& method, const BoundNetLog& net_log,
                CompletionCallback callback) override {
        if (!factory_) return ERR_ABORTED;
        host = destination.host;
        privacy_mode = destination.privacy_mode;
        const int result = factory_->Create(this, destination, method, net_log);
        if (result == ERR_IO_PENDING) callback_ = std::move(callback);
        return result;
    }
    std::unique_ptr<HttpStreamBase> ReleaseStream() override { return std::move(stream); }
    void WaitIn(const std::shared_ptr<JobGroup>& group) {
        waits_in_ = group;
        group->requests.push_back(this);
    }
    void OnRequestComplete(int result) {
        waits_in_ = nullptr;
        std::exchange(callback_, nullptr)(result);
    }

    std::string host;  // for which the server's certificate has to be good
    PrivacyMode privacy_mode = PrivacyMode::kDisabled;
    std::unique_ptr<QuicHttpStream> stream;

private:
    const WeakPtr<QuicStreamFactory> factory_;
    std::shared_ptr<JobGroup> waits_in_;
    CompletionCallback callback_;
};

std::unique_ptr<QuicStreamRequest> QuicStreamFactory::CreateRequest() {
    return std::make_unique<QuicStreamFactoryRequest>(weak_.GetWeakPtr());
}

int QuicStreamFactory::AttachToSession(QuicStreamFactoryRequest* request, const QuicServerIdentity& server) {
    const auto session = active_sessions_.find(server);
    if (session == active_sessions_.end()) return ERR_CONNECTION_CLOSED;
    if (!session->second->CanPool(request->host, request->privacy_mode)) return ERR_ALTERNATIVE_CERT_NOT_VALID_FOR_ORIGIN;
    request->stream = std::make_unique<QuicHttpStream>(session->second->GetWeakPtr());
    return OK;
}

// ---- Jobs

/// Gets a session for one server.
class QuicStreamFactory::Job {
public:
    struct Order {
        QuicServerIdentity server;
        int cert_verify_flags;
        bool has_same_host;  // as the URL
        bool is_post;
        bool was_recently_broken;
        BoundNetLog net_log;
    };
    Job(QuicStreamFactory* factory, Order job_order, std::unique_ptr<QuicServerInfo> server_info)
        : order(std::move(job_order)),
          factory_(factory),
          server_info_(std::move(server_info)),
          resolver_(factory->services_.host_resolver) {}
    ~Job() {
        if (server_info_) server_info_->ResetWaitForDataReadyCallback();
    }

    int Run(CompletionCallback callback) {
        const int result = DoLoop(OK);
        if (result == ERR_IO_PENDING) callback_ = std::move(callback);
        return result;
    }
    /// Another one was quicker.
    void Cancel() {
        callback_ = nullptr;
        if (session_) session_->connection().SendConnectionClose(QUIC_CONNECTION_CANCELLED);
    }
    WeakPtr<Job> GetWeakPtr() { return weak_.GetWeakPtr(); }

    const Order order;

private:
    enum class State { kNone, kResolveHost, kResolveHostComplete, kLoadServerInfo, kLoadServerInfoComplete, kConnect, kConnectComplete };

    CompletionCallback IOCallback() {
        return weak_.GetWeakPtr().Bind([this](int result) {
            result = DoLoop(result);
            if (result != ERR_IO_PENDING && callback_) std::exchange(callback_, nullptr)(result);
        });
    }

    int DoLoop(int result) {
        while (state_ != State::kNone && result != ERR_IO_PENDING) {
            switch (std::exchange(state_, State::kNone)) {
                case State::kResolveHost:
                    result = DoResolveHost();
                    break;
                case State::kResolveHostComplete:
                    result = DoResolveHostComplete(result);
                    break;
                case State::kLoadServerInfo:
                    result = DoLoadServerInfo();
                    break;
                case State::kLoadServerInfoComplete:
                    result = DoLoadServerInfoComplete(result);
                    break;
                case State::kConnect:
                    result = DoConnect();
                    break;
                case State::kConnectComplete:
                    result = DoConnectComplete(result);
                    break;
                case State::kNone:
                    break;
            }
        }
        return result;
    }

    int DoResolveHost() {
        if (server_info_) server_info_->Start();
        state_ = State::kResolveHostComplete;
        dns_resolution_start_time_ = TimeTicks::Now();
        return resolver_.Resolve({.host_port_pair = order.server.host_port_pair}, LOWEST, &addresses_, IOCallback(), order.net_log);
    }

    int DoResolveHostComplete(int result) {
        dns_resolution_end_time_ = TimeTicks::Now();
        kHostResolutionTime.AddTime(dns_resolution_end_time_ - dns_resolution_start_time_);
        if (result != OK || factory_->OnResolution(order.server, addresses_)) return result;
        state_ = server_info_ ? State::kLoadServerInfo : State::kConnect;
        return OK;
    }

    /// It is worth waiting for, but not for longer than it saves.
    int DoLoadServerInfo() {
        state_ = State::kLoadServerInfoComplete;
        const Duration rtt = factory_->ServerRtt(order.server);
        const int64_t limit = int64_t(factory_->settings_.quic_server_info_timeout_ratio * float(rtt.InMicroseconds()) / 1000);
        if (limit > 0) {
            GetCurrentThreadTaskRunner()->PostDelayedTask(weak_.GetWeakPtr().Bind([this] {
                if (state_ != State::kLoadServerInfoComplete) return;
                server_info_->CancelWaitForDataReadyCallback();
                IOCallback()(OK);
            }),
                                                          std::chrono::milliseconds(limit));
        }
        const int result = server_info_->WaitForDataReady(IOCallback());
        if (result == ERR_IO_PENDING && factory_->settings_.quic_connection_racing) {
            has_started_another_job_ = true;
            factory_->CreateAuxiliaryJob(*this);
        }
        return result;
    }

    int DoLoadServerInfoComplete(int result) {
        kWaitForDataTime.AddTime(TimeTicks::Now() - dns_resolution_end_time_);
        if (result != OK) server_info_ = nullptr;
        // The other job has begun without it. What was loaded helps only if that one has learnt nothing yet.
        if (has_started_another_job_ && (!server_info_ || server_info_->state().server_config.empty() ||
                                         !factory_->ground_->crypto_config.LookupOrCreate(order.server).IsEmpty()))
            return ERR_CONNECTION_CLOSED;
        state_ = State::kConnect;
        return OK;
    }

    int DoConnect() {
        state_ = State::kConnectComplete;
        QuicHttpClientSession* session;
        const int result = factory_->CreateSession(order.server, order.cert_verify_flags, std::move(server_info_), addresses_,
                                                   dns_resolution_end_time_, order.net_log, &session);
        if (result != OK) return result;
        session_ = session->GetWeakPtr();
        session->StartReading();
        if (!session->connection().connected()) return ERR_QUIC_PROTOCOL_ERROR;
        const bool require_confirmation =
            factory_->require_confirmation_ || !order.has_same_host || order.is_post || order.was_recently_broken;
        return session->CryptoConnect(require_confirmation, IOCallback());
    }

    int DoConnectComplete(int result) {
        if (result != OK) return result;
        if (!session_ || !session_->connection().connected()) return ERR_CONNECTION_CLOSED;
        // Its address may only now be known to be that of another session.
        if (factory_->OnResolution(order.server, AddressList::FromEndpoint(session_->connection().peer_address()))) {
            session_->connection().SendConnectionClose(QUIC_CONNECTION_IP_POOLED);
            session_ = {};
        } else {
            factory_->ActivateSession(order.server, session_.get());
        }
        return OK;
    }

    QuicStreamFactory* const factory_;
    std::unique_ptr<QuicServerInfo> server_info_;  // while it is loaded, or null
    OneShotHostResolver resolver_;
    State state_ = State::kResolveHost;
    bool has_started_another_job_ = false;
    AddressList addresses_;
    TimeTicks dns_resolution_start_time_, dns_resolution_end_time_;
    WeakPtr<QuicHttpClientSession> session_;
    CompletionCallback callback_;
    WeakPtrMaker<Job> weak_{this};
};

bool QuicStreamFactory::WasQuicRecentlyBroken(const QuicServerIdentity& server) const {
    return server_properties().WasAlternativeRecentlyBroken(ServiceOf(server));
}

AlternativeService QuicStreamFactory::ServiceOf(const QuicServerIdentity& server) {
    return {AlternateProtocol::kQUIC, server.host_port_pair.host, server.host_port_pair.port};
}

bool QuicStreamFactory::SpeakQuic(const std::vector<AlternativeServiceEntry>& services) {
    return std::any_of(services.begin(), services.end(),
                       [](const AlternativeServiceEntry& entry) { return entry.service.protocol == AlternateProtocol::kQUIC; });
}

/// Null when nothing is kept, or known already.
std::unique_ptr<QuicServerInfo> QuicStreamFactory::ServerInfoToLoad(const QuicServerIdentity& server) {
    if (!server_info_provider_ || settings_.quic_disable_disk_cache) return nullptr;
    const auto& table = server_properties().AlternativeServiceTable();
    if (const auto known = table.Find(server.host_port_pair); known != table.end() && !SpeakQuic(known->second)) return nullptr;
    return ground_->crypto_config.LookupOrCreate(server).IsEmpty() ? server_info_provider_(server) : nullptr;
}

const std::shared_ptr<QuicStreamFactory::JobGroup>& QuicStreamFactory::JobsFor(const QuicServerIdentity& server) {
    std::shared_ptr<JobGroup>& group = active_jobs_[server];
    if (!group) group = std::make_shared<JobGroup>();
    return group;
}

int QuicStreamFactory::Create(QuicStreamFactoryRequest* request, const QuicDestination& destination, const std::string& method,
                              const BoundNetLog& net_log) {
    const QuicServerIdentity server{destination.server, destination.is_secure, destination.privacy_mode};
    if (active_sessions_.contains(server)) return AttachToSession(request, server);
    if (!active_jobs_.contains(server)) {
        const auto job = std::make_shared<Job>(this,
                                               Job::Order{.server = server,
                                                          .cert_verify_flags = destination.cert_verify_flags,
                                                          .has_same_host = destination.server.host == destination.host,
                                                          .is_post = method == "POST",
                                                          .was_recently_broken = WasQuicRecentlyBroken(server),
                                                          .net_log = net_log},
                                               ServerInfoToLoad(server));
        const int result = job->Run([this, job = job.get()](int later) { OnJobComplete(job, later); });
        if (result != ERR_IO_PENDING) return result == OK ? AttachToSession(request, server) : result;
        JobsFor(server)->jobs.push_back(job);
    }
    request->WaitIn(JobsFor(server));
    return ERR_IO_PENDING;
}

/// The same without waiting for the cache.
void QuicStreamFactory::CreateAuxiliaryJob(const Job& job) {
    const auto other = std::make_shared<Job>(this, job.order, nullptr);
    JobsFor(job.order.server)->jobs.push_back(other);
    GetCurrentThreadTaskRunner()->PostTask(other->GetWeakPtr().Bind([this, other = other.get()] {
        const int result = other->Run([this, other](int later) { OnJobComplete(other, later); });
        if (result != ERR_IO_PENDING) OnJobComplete(other, result);
    }));
}

void QuicStreamFactory::OnJobComplete(Job* job, int result) {
    const QuicServerIdentity server = job->order.server;
    const std::shared_ptr<JobGroup> group = JobsFor(server);  // with the job, which has called us
    std::vector<std::shared_ptr<Job>>& jobs = group->jobs;
    if (result != OK && jobs.size() > 1) {  // the other one decides
        const auto failed = std::find_if(jobs.begin(), jobs.end(), [=](const auto& each) { return each.get() == job; });
        const std::shared_ptr<Job> ending = *failed;
        jobs.erase(failed);
        ending->Cancel();
        return;
    }
    active_jobs_.erase(server);
    for (const auto& other : jobs)
        if (other.get() != job) other->Cancel();
    if (result == OK && !settings_.quic_always_require_confirmation) SetRequireConfirmation(false);

    // Those who are called may cancel others, or end the factory.
    const WeakPtr<QuicStreamFactory> weak = weak_.GetWeakPtr();
    while (weak && !group->requests.empty()) {
        QuicStreamFactoryRequest* const request = group->requests.front();
        group->requests.erase(group->requests.begin());
        request->OnRequestComplete(result == OK ? AttachToSession(request, server) : result);
    }
}

}  // namespace net
