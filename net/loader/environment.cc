/*
 * Brings up the network stack and keeps what all its requests share. Install, on the main thread,
 * prepares the process, starts four threads and then posts a task that builds Services on the
 * network thread; whatever is posted there later finds them made, because that thread runs its
 * tasks in order. The other methods reach the services only by posting to that thread, and the log
 * writer only by posting to the blocking file thread. When the network thread's loop ends, running
 * loads are stopped before the services go.
 */
#include "net/loader/environment.h"

#include "net/cert/nss_http_client.h"
#include "net/crypto/nss_util.h"
#include "net/diagnostics/network_log_state.h"
#include "net/disk_cache/blockfile/block_file_backend.h"
#include "net/http/auth/auth_scheme_registry.h"
#include "net/http/cache/http_cache.h"
#include "net/http/session/network_transaction_factory.h"
#include "net/http/transport_security/transport_security_state.h"
#include "net/loader/application_background_tasks.h"
#include "net/loader/clients/webp_network_client.h"
#include "net/loader/cookies/cookie_store_ios.h"
#include "net/loader/protocol/core.h"
#include "net/loader/protocol/handler.h"
#include "net/loader/responses.h"
#include "net/runtime/metrics/statistics_recorder.h"
#include "net/runtime/threading/worker_pool.h"
#include "net/runtime/unicode.h"
#include "net/ssl/channel_id_service.h"
#include "net/url_request/filters/sdch_dictionary_store.h"
#include "net/url_request/jobs/file_job.h"
#include "net/url_request/url_request_certificate_fetcher.h"
#include "net/url_request/url_request_context.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/user_defaults.h"
#include "platform/text/strings_table.h"

namespace net {

// ---- The network thread

/// What requests need, in the order in which it is made; the context goes first.
struct ViDudEnvironment::Services {
    Services(const StackSettings& settings, const std::string& user_agent, std::shared_ptr<TaskRunner> file_runner,
             std::shared_ptr<ThreadTaskRunner> cache_runner);
    // This body runs before any member is destroyed, so the OCSP code lets go of
    // certificate_fetcher while that still exists.
    ~Services() { SetOCSPRequestContext(nullptr); }

    // Members go from the last to the first. The session inside the cache has plain pointers to
    // this, the resolver, the verifier, the proxy service and the channel ids, so all of them must
    // stay declared above the cache.
    TransportSecurityState transport_security_state;
    const std::shared_ptr<HttpServerProperties> server_properties;
    const std::unique_ptr<HostResolver> host_resolver = CreateDefaultHostResolver(nullptr);
    const std::unique_ptr<CertVerifier> cert_verifier = CreateDefaultCertVerifier();
    const std::unique_ptr<AuthSchemeRegistry> auth_schemes = AuthSchemeRegistry::CreateDefault();
    const std::unique_ptr<ProxyService> proxy_service =
        ProxyService::CreateWithSystemResolver(ProxyService::CreateSystemConfigService(), 0, nullptr);
    ChannelIDService channel_ids{std::make_unique<LocalChannelIDStore>(), WorkerPoolTaskRunnerFor(/*tasks_are_slow=*/true)};
    std::unique_ptr<HttpCache> cache;
    SchemeJobFactory job_factory;
    URLRequestContext context;
    URLRequestCertificateFetcher certificate_fetcher{&context};
};

// Builds from the bottom up: the settings of the session, the cache above the session, the context
// above the cache. Many of the pointers handed on lead to members of this very object, so it can't
// be copied or moved once it is made.
ViDudEnvironment::Services::Services(const StackSettings& settings, const std::string& user_agent, std::shared_ptr<TaskRunner> file_runner,
                                     std::shared_ptr<ThreadTaskRunner> cache_runner)
    : server_properties(std::make_shared<HttpServerProperties>(settings.host_families)) {
    HttpNetworkSessionSettings session;
    session.host_resolver = host_resolver.get();
    session.cert_verifier = cert_verifier.get();
    session.proxy_service = proxy_service.get();
    session.auth_handler_factory = auth_schemes.get();
    session.ssl_config_service = std::make_shared<DefaultSSLSettingsService>();
    session.http_server_properties = server_properties;
    session.transport_security_state = &transport_security_state;
    session.channel_id_service = &channel_ids;
    session.first_party_domain = settings.first_party_domain;
    session.next_protocols = NextProtocolList(settings.spdy_enabled, settings.quic_enabled);
    session.use_alternate_protocols = true;
    session.alternative_service_probability_threshold = settings.alternate_protocol_threshold;
    session.quic_enabled = settings.quic_enabled;
    session.quic_canonical_suffixes = settings.host_families;
    const FilePath cache_folder(dulm::pathAppending(dulm::NSFileManager::defaultManager().cachesFolder(), "vidud"));
    const CacheBackendSettings cache_settings{CacheType::kHttp, cache_folder, 0, std::move(cache_runner)};
    // A request meets the cache first; what that can't answer goes on to the transaction factory
    // and its session.
    cache =
        std::make_unique<HttpCache>(std::make_unique<NetworkTransactionFactory>(std::make_shared<HttpNetworkSession>(std::move(session))),
                                    std::make_unique<DefaultCacheBackendFactory>(cache_settings, BlockFileCacheMaker()));

    context.user_agent_settings = {dulm::localizedStringForKey("IDS_ACCEPT_LANGUAGES", "en-US,en", "Localizable", "vidud_resources.bundle"),
                                   user_agent};
    context.transport_security_state = &transport_security_state;
    context.http_transaction_factory = cache.get();
    context.cookie_store = CookieStoreIOS::CreateForSharedStorage();
    job_factory.SetSchemeHandler("data", std::make_unique<DataSchemeHandler>());
    job_factory.SetSchemeHandler("file", std::make_unique<FileSchemeHandler>(std::move(file_runner)));
    context.job_factory = &job_factory;
    // This comes last: from here on a certificate check may fetch something through the context,
    // so its parts must be in place.
    SetOCSPRequestContext(&certificate_fetcher);
}

// The services are made by a task on this thread and destroyed at the end of Run, so both happen
// on the thread that uses them.
class ViDudEnvironment::NetworkThread : public Thread {
public:
    NetworkThread() : Thread("Vastel Network IO Thread") {}
    // Stop can't be left to the base class: by the time its destructor runs, the services and this
    // class's Run would be gone while the thread might still need them.
    ~NetworkThread() override { Stop(); }

    std::unique_ptr<Services> services;  // this thread's

private:
    void Run(MessageLoop& loop) override {
        struct End {  // however that comes
            std::unique_ptr<Services>& services;
            ~End() {
                // The cores own requests that were made from the context, so they have to let go
                // of them before the context is destroyed.
                HttpProtocolHandlerCore::StopAllOnThisThread();
                services.reset();
            }
        } end{services};
        loop.Run();
    }
};

// ---- The environment

/// What the stack needs before it has any thread.
static std::unique_ptr<MessageLoop> InitializeProcessServices() {
    Check(InitializeICU(), "base::i18n::InitializeICU()");
    InitializeNSSOnce();
    StatisticsRecorder::Initialize();
    BackgroundTaskService::Install(std::make_shared<ApplicationBackgroundTasks>());
    // Null means that the main thread has a loop already, which is then used as it is. Otherwise
    // the new loop is attached to the thread's own run loop instead of being run, so that this
    // returns.
    if (MessageLoop::ForCurrentThread()) return nullptr;
    auto loop = std::make_unique<MessageLoop>(MessageLoop::kLoopUI);
    loop->Attach();
    return loop;
}

// The user agent is built from settings_, since the parameter has been moved from by then. That
// needs settings_ to be declared before full_user_agent_.
ViDudEnvironment::ViDudEnvironment(StackSettings settings)
    : settings_(std::move(settings)), full_user_agent_(BuildStackUserAgent(settings_.partial_user_agent)) {}

// It stands here because NetworkThread is incomplete in the header. Of the threads, the network
// thread ends first, so its services are gone before the cache and file threads they use.
ViDudEnvironment::~ViDudEnvironment() = default;

void ViDudEnvironment::Install() {
    main_loop_ = InitializeProcessServices();
    // A registered default is only a fallback: a value that is stored under the same key wins.
    dulm::NSUserDefaults::standardUserDefaults().registerDefaults({{"UserAgent", full_user_agent_}});
    network_thread_ = std::make_unique<NetworkThread>();
    for (Thread* thread : {&cache_thread_, static_cast<Thread*>(network_thread_.get()), &file_thread_, &file_user_blocking_thread_})
        thread->StartWithSettings({.loop_type = MessageLoop::kLoopIO});
    // Made before the task below is posted, so it is there when the services are built.
    network_change_notifier_ = NetworkChangeNotifier::Create();

    // The task doesn't keep the environment alive; it relies on that staying for as long as the
    // process.
    network_thread_->task_runner()->PostTask([this] {
        RegisterClientFactory(std::make_shared<WebPNetworkClientFactory>(file_user_blocking_thread_.task_runner()));
        SdchDictionaryStore::SetSdchEnabled(false);
        network_thread_->services =
            std::make_unique<Services>(settings_, full_user_agent_, file_thread_.task_runner(), cache_thread_.task_runner());
        network_thread_->services->context.net_log = &net_log_;
    });

    // It looks up the services at each call, because it is made while they may still be missing.
    // GetContext is therefore for tasks on the network thread that were posted after the one
    // above. The runner is a copy of its own, so asking for it doesn't touch the services.
    struct Getter : URLRequestContextGetter {
        explicit Getter(NetworkThread& thread) : thread(thread), runner(thread.task_runner()) {}
        URLRequestContext* GetContext() override { return &thread.services->context; }
        std::shared_ptr<ThreadTaskRunner> NetworkTaskRunner() const override { return runner; }
        NetworkThread& thread;
        const std::shared_ptr<ThreadTaskRunner> runner;
    };
    context_getter_ = URLRequestContextGetter::Create<Getter>(*network_thread_);
}

void ViDudEnvironment::SetHandlerRegistration(bool registered) {
    if (registered) {
        dulm::NSURLCache::setSharedURLCache(dulm::make<EmptyNSURLCache>());
        dulm::NSURLProtocol::registerClass(dulm::NSURLProtocol::classOf<YKDPauseableHTTPProtocolHandler>());
    } else {
        // This is a new cache; what the shared one held before the registration doesn't come back.
        dulm::NSURLCache::setSharedURLCache(dulm::make<dulm::NSURLCache>());
        dulm::NSURLProtocol::unregisterClass(typeid(YKDPauseableHTTPProtocolHandler));
    }
}

// Install has to come first, as context_getter_ is null until then. The policy is replaced as a
// whole, not changed in place.
void ViDudEnvironment::ReplaceRequestPolicy(ProtocolHandlerPolicy::RequestFilter filter) {
    PublishProtocolHandlerPolicy(std::make_shared<ProtocolHandlerPolicy>(context_getter_, std::move(filter)));
}

// ---- For faults

void ViDudEnvironment::StartNetLog(const std::string& file_name, bool log_bytes) {
    // The name is appended to a folder, so "a/b" or ".." would lead elsewhere. A name that is
    // refused is dropped without a word to the caller.
    if (file_name.empty() || file_name == "." || file_name == ".." || file_name.find('/') != std::string::npos) return;
    file_user_blocking_thread_.task_runner()->PostTask([this, file_name, log_bytes] {
        // A log that is being written goes on; the second start is ignored.
        if (log_writer_) return;
        const std::string path = dulm::pathAppending(dulm::NSFileManager::defaultManager().temporaryFolder(), file_name);
        // Removing a folder would take all its contents along, so a folder of that name ends the
        // attempt.
        if (dulm::NSFileManager::defaultManager().isFolder(path)) return;
        (void)dulm::NSFileManager::defaultManager().remove(path);  // one that is there may be open to others
        // FileFlagCreate only makes new files. If the old one couldn't be removed, there is no
        // descriptor and no log.
        File file(FilePath(path), FileFlagCreate | FileFlagWrite);
        if (!file.HasDescriptor()) return;
        log_writer_ = std::make_unique<NetLogFileWriter>();
        log_writer_->SetCaptureLevel(log_bytes ? NetLogDetailLevel::WithSocketBytes() : NetLogDetailLevel::Default());
        log_writer_->BeginLog(net_log_, std::move(file), BuildNetLogConstants(), nullptr);
    });
}

void ViDudEnvironment::StopNetLog() {
    file_user_blocking_thread_.task_runner()->PostTask([this] {
        // The member is emptied first, so a second stop does nothing and a later start can begin a
        // new log. Both run on one thread, so a stop right after a start finds the writer.
        if (const auto writer = std::exchange(log_writer_, nullptr)) writer->EndLog(nullptr);
    });
}

void ViDudEnvironment::CloseAllSpdySessions() {
    network_thread_->task_runner()->PostTask(
        [this] { network_thread_->services->cache->Session()->spdy_session_pool().CloseCurrentSessions(ERR_ABORTED); });
}

void ViDudEnvironment::ClearCache(std::function<void(int)> done) {
    network_thread_->task_runner()->PostTask([this, done = std::move(done)] {
        HttpCache& cache = *network_thread_->services->cache;
        const auto finish = [done](int result) {
            if (done) done(result);
        };
        // Each step may end at once or later. Say ObtainBackend returns ERR_IO_PENDING: the cache
        // calls doom later. With OK it goes on to DoomAllEntries; if that is pending too, the
        // cache calls finish, and if not, finish is called here. An error in the first step skips
        // the second and goes straight to finish. So each path ends in one call.
        const auto doom = [&cache, finish](int result) {
            if (result == OK) result = cache.DoomAllEntries(finish);
            if (result != ERR_IO_PENDING) finish(result);
        };
        if (const int result = cache.ObtainBackend(doom); result != ERR_IO_PENDING) doom(result);
    });
}

}  // namespace net
