/*
 * Measures how fast libcurl and the stack fetch the same bodies, and how much memory each takes
 * for it. Library and Stack each have a Fetch that keeps up to a given number of requests in
 * flight and returns the bytes of all bodies, or -1. ByLibrary and ByStack set one of them up, and
 * Run times it and reports the rates. The first call of ServerURL forks the server off, unless
 * another one is named, and so has to come before the engine.
 */
#include <benchmark/benchmark.h>
#include <curl/curl.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <csignal>
#include <fstream>

#include "net/http/session/http_network_transaction.h"
#include "net/http/session/standalone_session.h"
#include "net/runtime/message_loop/message_loop.h"
#include "platform/url/server/http_server.h"

// The same requests by the HTTP library that the platform uses, and by a session of the stack: small ones one after the other, small ones a
// hundred at a time, and a large body. With DULM_BENCHMARK_SERVER=https://localhost:8443 the server there answers, whatever its
// certificate:
// "/" is to be small, and "/large" a gigabyte. That is how to measure HTTP/2, which the server here doesn't speak.

namespace net {
namespace {

constexpr int kSmallRequests = 1000;
constexpr int kAtATime = 100;
constexpr int64_t kLargeBody = 1000000000;

/// The most memory that the process has had, in MB.
double PeakMemory() {
    // The line gives kilobytes after the six characters of "VmHWM:", so 20480 comes out as 20.
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmHWM:")) return std::atof(line.c_str() + 6) / 1024;
    return 0;
}
// Writing 5 sets the kernel's peak back to what the process holds now, so that the peak of an
// earlier benchmark doesn't count for the next.
void ForgetPeakMemory() { std::ofstream("/proc/self/clear_refs") << "5"; }

/// In a process of its own, so that it shares no thread with whom it serves.
const std::string& ServerURL() {
    static const std::string url = [] {
        if (const char* other = std::getenv("DULM_BENCHMARK_SERVER")) return std::string(other);
        int ends[2];
        if (pipe(ends) != 0) std::abort();
        // A forked child has only the thread that forked, and a lock that another thread held
        // would stay locked in it.
        if (fork() == 0) {
            // Without this the server could outlive the benchmark by up to a day.
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            dulm::RealEngine engine;
            dulm::Process process(engine, "server");
            const auto server = dulm::make<dulm::HTTPServer>([](const dulm::ServerRequest& request) {
                if (request.target == "/") return dulm::ServerAnswer{.body = "a small body"};
                return dulm::ServerAnswer{.body = std::string(1 << 20, 'x'), .bodySize = kLargeBody};
            });
            const uint16_t port = server->port();
            if (write(ends[1], &port, sizeof port) != sizeof port) std::abort();
            process.run(std::chrono::hours(24));
        }
        uint16_t port = 0;
        // Blocks until the child has its port and has told it, so nobody gets the URL before there
        // is a server.
        if (read(ends[0], &port, sizeof port) != sizeof port) std::abort();
        return "http://127.0.0.1:" + std::to_string(port);
    }();
    return url;
}

/// Both give the size of all bodies, or -1.
using FetchAll = std::function<int64_t(const std::string& url, int count, int at_a_time)>;

class Library {
public:
    ~Library() { curl_multi_cleanup(multi_); }

    int64_t Fetch(const std::string& url, int count, int at_a_time) {
        int64_t size = 0;
        int started = 0, done = 0;
        while (done < count) {
            // What is in flight is `started - done`. With 1000 requests and 100 at a time, the
            // first round adds 100, and later ones as many as have finished.
            for (; started < count && started - done < at_a_time; ++started) curl_multi_add_handle(multi_, NewHandle(url, size));
            int running = 0, left = 0;
            curl_multi_perform(multi_, &running);
            while (CURLMsg* message = curl_multi_info_read(multi_, &left)) {
                if (message->msg != CURLMSG_DONE) continue;
                if (message->data.result != CURLE_OK) return -1;
                ++done;
                // Copied first, because removing the handle makes the message invalid.
                CURL* const handle = message->easy_handle;
                curl_multi_remove_handle(multi_, handle);
                free_.push_back(handle);
            }
            // With nothing running there is nothing to wait for, and the loop starts the next
            // requests at once.
            if (running > 0) curl_multi_poll(multi_, nullptr, 0, 1000, nullptr);
        }
        return size;
    }

private:
    // Finished handles are used again, but the options are set anew, as `size` belongs to the
    // current Fetch.
    CURL* NewHandle(const std::string& url, int64_t& size) {
        CURL* handle = free_.empty() ? curl_easy_init() : free_.back();
        if (!free_.empty()) free_.pop_back();
        curl_easy_setopt(handle, CURLOPT_URL, url.c_str());
        curl_easy_setopt(handle, CURLOPT_SSL_VERIFYPEER, 0L);
        curl_easy_setopt(handle, CURLOPT_PIPEWAIT, 1L);  // rather shares a connection
        curl_easy_setopt(handle, CURLOPT_WRITEDATA, &size);
        // The plus turns the lambda into a plain function pointer, which a variadic C function
        // needs. If it returned another number than it was given, libcurl would fail the transfer.
        curl_easy_setopt(
            handle, CURLOPT_WRITEFUNCTION, +[](char*, size_t one, size_t count, void* size) {
                *static_cast<int64_t*>(size) += int64_t(one * count);
                return one * count;
            });
        return handle;
    }
    CURLM* const multi_ = curl_multi_init();
    std::vector<CURL*> free_;
};

class Stack {
public:
    explicit Stack(HttpNetworkSession& session) : session_(session) {}

    int64_t Fetch(const std::string& url, int count, int at_a_time) {
        request_.url = QURL::FromText(url);
        request_.method = "GET";
        size_ = 0;
        left_to_start_ = left_ = count;
        for (int i = 0; i < at_a_time && left_to_start_ > 0; ++i) StartNext(std::make_shared<One>());
        loop_.Run();
        return size_;
    }

private:
    struct One {
        std::unique_ptr<HttpNetworkTransaction> transaction;
        std::shared_ptr<IOBuffer> buffer = std::make_shared<IOBuffer>(size_t(32768));
        bool has_headers = false;
    };
    // The assignment destroys the former transaction of this slot, so this must not run within one
    // of its callbacks.
    void StartNext(const std::shared_ptr<One>& one) {
        --left_to_start_;
        one->transaction = std::make_unique<HttpNetworkTransaction>(MEDIUM, &session_);
        one->has_headers = false;
        ReadOn(one, one->transaction->Start(&request_, [=, this](int result) { ReadOn(one, result); }, {}));
    }
    void ReadOn(const std::shared_ptr<One>& one, int result) {
        while (result != ERR_IO_PENDING) {
            if (result < 0) {
                size_ = -1;
                return loop_.QuitNow();
            }
            // The 0 that Start gives means that the headers are there; only a later one, from
            // Read, ends the body.
            if (result == 0 && one->has_headers) {
                if (--left_ == 0) return loop_.QuitNow();
                // The transaction is in the middle of a call.
                return void(GetCurrentThreadTaskRunner()->PostTask([=, this] {
                    // By now the finished transaction has returned from its call and can be
                    // destroyed, by StartNext or by letting go of it.
                    if (left_to_start_ > 0)
                        StartNext(one);
                    else
                        one->transaction = nullptr;
                }));
            }
            one->has_headers = true;
            size_ += result;
            result = one->transaction->Read(one->buffer, 32768, [=, this](int later) { ReadOn(one, later); });
        }
    }

    MessageLoop& loop_ = *MessageLoop::ForCurrentThread();
    HttpNetworkSession& session_;
    HttpRequestInfo request_;
    int64_t size_ = 0;
    int left_to_start_ = 0, left_ = 0;
};

void Run(benchmark::State& state, const char* path, int count, int at_a_time, const FetchAll& fetch) {
    ForgetPeakMemory();
    const double before = PeakMemory();
    int64_t bytes = 0;
    for (auto _ : state) {
        const int64_t size = fetch(ServerURL() + path, count, at_a_time);
        if (size <= 0) return state.SkipWithError("a request failed");
        bytes += size;
    }
    state.SetItemsProcessed(int64_t(state.iterations()) * count);
    state.SetBytesProcessed(bytes);
    // How far the peak has grown since the start of this run, not all the memory in use.
    state.counters["MB_more"] = PeakMemory() - before;
}

void ByLibrary(benchmark::State& state, const char* path, int count, int at_a_time) {
    ServerURL();  // before there are threads
    dulm::RealEngine engine;
    dulm::Process process(engine, "benchmark");
    Library library;
    Run(state, path, count, at_a_time, std::bind_front(&Library::Fetch, &library));
}

void ByStack(benchmark::State& state, const char* path, int count, int at_a_time) {
    ServerURL();  // before there are threads
    dulm::RealEngine engine;
    dulm::Process process(engine, "benchmark");
    // Has to exist before the Stack, which looks up the thread's loop when it is made.
    MessageLoop loop(MessageLoop::kLoopIO);
    StandaloneSession standalone;
    standalone.settings.ignore_certificate_errors = true;
    Stack stack(standalone.session());
    Run(state, path, count, at_a_time, std::bind_front(&Stack::Fetch, &stack));
}

// Real time, because the server works in another process, and waiting for it costs no CPU time
// here.
#define SESSION_BENCHMARK(name, ...)                                                               \
    BENCHMARK_CAPTURE(ByLibrary, name, __VA_ARGS__)->Unit(benchmark::kMillisecond)->UseRealTime(); \
    BENCHMARK_CAPTURE(ByStack, name, __VA_ARGS__)->Unit(benchmark::kMillisecond)->UseRealTime()
SESSION_BENCHMARK(small, "/", kSmallRequests, 1);
SESSION_BENCHMARK(small_together, "/", kSmallRequests, kAtATime);
SESSION_BENCHMARK(large, "/large", 1, 1);

}  // namespace
}  // namespace net
