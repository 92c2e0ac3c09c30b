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

// The same requests by the HTTP library that the platform uses, and by a session of the stack: small ones on one connection, and a large
// body. With DULM_BENCHMARK_SERVER=http://127.0.0.1:8081 the server there answers: "/" is to be small, and "/large" a gigabyte.

namespace net {
namespace {

constexpr int kSmallRequests = 1000;
constexpr int64_t kLargeBody = 1000000000;

/// The most memory that the process has had, in MB.
double PeakMemory() {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmHWM:")) return std::atof(line.c_str() + 6) / 1024;
    return 0;
}
void ForgetPeakMemory() { std::ofstream("/proc/self/clear_refs") << "5"; }

/// In a process of its own, so that it shares no thread with whom it serves.
const std::string& ServerURL() {
    static const std::string url = [] {
        if (const char* other = std::getenv("DULM_BENCHMARK_SERVER")) return std::string(other);
        int ends[2];
        if (pipe(ends) != 0) std::abort();
        if (fork() == 0) {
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
        if (read(ends[0], &port, sizeof port) != sizeof port) std::abort();
        return "http://127.0.0.1:" + std::to_string(port);
    }();
    return url;
}

/// Gives the size of the body.
int64_t FetchByLibrary(CURL* handle, const std::string& url) {
    int64_t size = 0;
    curl_easy_setopt(handle, CURLOPT_URL, url.c_str());
    curl_easy_setopt(handle, CURLOPT_WRITEDATA, &size);
    curl_easy_setopt(
        handle, CURLOPT_WRITEFUNCTION, +[](char*, size_t one, size_t count, void* size) {
            *static_cast<int64_t*>(size) += int64_t(one * count);
            return one * count;
        });
    return curl_easy_perform(handle) == CURLE_OK ? size : -1;
}

int64_t FetchByStack(MessageLoop& loop, HttpNetworkSession& session, const std::string& url) {
    HttpRequestInfo request;
    request.url = QURL::FromText(url);
    request.method = "GET";
    HttpNetworkTransaction transaction(MEDIUM, &session);
    const auto buffer = std::make_shared<IOBuffer>(size_t(32768));
    int64_t size = 0;
    bool has_headers = false;
    const std::function<void(int)> read_on = [&](int result) {
        while (result != ERR_IO_PENDING) {
            if (result < 0) size = -1;
            if (result < 0 || (result == 0 && has_headers)) return loop.QuitNow();
            has_headers = true;
            size += result;
            result = transaction.Read(buffer, 32768, read_on);
        }
    };
    read_on(transaction.Start(&request, read_on, {}));
    loop.Run();
    return size;
}

void Run(benchmark::State& state, const char* path, int count, const std::function<int64_t(const std::string& url)>& fetch) {
    ForgetPeakMemory();
    const double before = PeakMemory();
    int64_t bytes = 0;
    for (auto _ : state)
        for (int i = 0; i < count; ++i) {
            const int64_t size = fetch(ServerURL() + path);
            if (size <= 0) return state.SkipWithError("a request failed");
            bytes += size;
        }
    state.SetItemsProcessed(int64_t(state.iterations()) * count);
    state.SetBytesProcessed(bytes);
    state.counters["MB_more"] = PeakMemory() - before;
}

void ByLibrary(benchmark::State& state, const char* path, int count) {
    ServerURL();  // before there are threads
    dulm::RealEngine engine;
    dulm::Process process(engine, "benchmark");
    CURL* handle = curl_easy_init();
    Run(state, path, count, [&](const std::string& url) { return FetchByLibrary(handle, url); });
    curl_easy_cleanup(handle);
}

void ByStack(benchmark::State& state, const char* path, int count) {
    ServerURL();  // before there are threads
    dulm::RealEngine engine;
    dulm::Process process(engine, "benchmark");
    MessageLoop loop(MessageLoop::kLoopIO);
    StandaloneSession standalone;
    Run(state, path, count, [&](const std::string& url) { return FetchByStack(loop, standalone.session(), url); });
}

BENCHMARK_CAPTURE(ByLibrary, small, "/", kSmallRequests)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(ByStack, small, "/", kSmallRequests)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(ByLibrary, large, "/large", 1)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(ByStack, large, "/large", 1)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace net
