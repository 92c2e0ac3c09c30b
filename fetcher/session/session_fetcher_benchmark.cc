#include <benchmark/benchmark.h>
#include <curl/curl.h>

#include <fstream>

#include "fetcher/session/fetcher_service.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/process_info.h"
#include "platform/url/server/http_server.h"

// A small body a thousand times from a server on this machine: by the HTTP library alone, and by the whole stack over it.
// One after the other, the time is that of threads waking each other; ten at a time, as a service does it, it is work.

namespace dulm {
namespace {

constexpr int fetches = 1000;

std::shared_ptr<HTTPServer> makeServer() {
    return make<HTTPServer>([](auto&) { return ServerAnswer{.body = "a small body"}; });
}

size_t drop(char*, size_t one, size_t count, void*) { return one * count; }

CURL* libraryFetch(const std::string& url) {
    CURL* handle = curl_easy_init();
    curl_easy_setopt(handle, CURLOPT_URL, url.c_str());
    curl_easy_setopt(handle, CURLOPT_WRITEFUNCTION, drop);
    return handle;
}

void libraryOneByOne(benchmark::State& state) {
    RealWorld world;
    const auto server = makeServer();
    CURL* handle = libraryFetch(server->url("/"));
    for (auto _ : state)
        for (int i = 0; i < fetches; ++i) curl_easy_perform(handle);
    curl_easy_cleanup(handle);
}
BENCHMARK(libraryOneByOne)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

void fetcherOneByOne(benchmark::State& state) {
    RealWorld world;
    const auto server = makeServer();
    auto service = make<BVKSessionFetcherService>();
    for (auto _ : state)
        for (int i = 0; i < fetches; ++i) {
            bool done = false;
            service->fetcherWithURLString(server->url("/"))->beginFetchWithCompletionHandler([&](auto&, auto&) { done = true; });
            world.phone.run(10s, [&] { return done; });
        }
}
BENCHMARK(fetcherOneByOne)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

void libraryTenAtATime(benchmark::State& state) {
    RealWorld world;
    const auto server = makeServer();
    CURLM* multi = curl_multi_init();
    std::vector<CURL*> handles(10);
    for (CURL*& handle : handles) handle = libraryFetch(server->url("/"));
    for (auto _ : state) {
        for (CURL* handle : handles) curl_multi_add_handle(multi, handle);
        int begun = int(handles.size());
        for (int running = 1, left = 0; running;) {
            curl_multi_perform(multi, &running);
            while (const CURLMsg* message = curl_multi_info_read(multi, &left)) {
                CURL* handle = message->easy_handle;
                curl_multi_remove_handle(multi, handle);
                if (begun++ < fetches) curl_multi_add_handle(multi, handle), running = 1;
            }
            if (running) curl_multi_poll(multi, nullptr, 0, 1000, nullptr);
        }
    }
    for (CURL* handle : handles) curl_easy_cleanup(handle);
    curl_multi_cleanup(multi);
}
BENCHMARK(libraryTenAtATime)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

void fetcherTenAtATime(benchmark::State& state) {
    RealWorld world;
    const auto server = makeServer();
    auto service = make<BVKSessionFetcherService>();
    for (auto _ : state) {
        int done = 0;
        for (int i = 0; i < fetches; ++i)
            service->fetcherWithURLString(server->url("/"))->beginFetchWithCompletionHandler([&](auto&, auto&) { ++done; });
        world.phone.run(60s, [&] { return done == fetches; });
    }
}
BENCHMARK(fetcherTenAtATime)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

// A gigabyte to a file, and one from it: memory stays as it is.

constexpr int64_t gigabyte = 1 << 30;

double megabytesInUse() {
    std::ifstream status("/proc/self/statm");
    double pages = 0, resident = 0;
    status >> pages >> resident;
    return resident * double(pageSize()) / 1e6;
}

void gigabyteDownAndUp(benchmark::State& state) {
    RealWorld world;
    int64_t received = 0;
    auto server = make<HTTPServer>([&](auto& request) {
        received = request.bodySize;
        return ServerAnswer{.bodySize = request.method == "GET" ? gigabyte : 0};
    });
    const NSURL file = NSURL::fileURL(pathAppending(NSFileManager::defaultManager().temporaryFolder(), "gigabyte"));
    for (auto _ : state) {
        const double before = megabytesInUse();
        double most = 0;
        for (const bool isDownload : {true, false}) {
            auto fetcher = BVKSessionFetcher::fetcherWithURLString(server->url("/"));
            isDownload ? fetcher->setDestinationFileURL(file) : fetcher->setBodyFileURL(file);
            if (!isDownload) fetcher->mutableRequest()->HTTPMethod = "POST";
            bool done = false;
            fetcher->beginFetchWithCompletionHandler([&](auto&, auto& error) { done = !error; });
            while (!done && !world.phone.run(20ms, [&] { return done; })) most = std::max(most, megabytesInUse());
        }
        if (received != gigabyte) state.SkipWithError("not all of it has arrived");
        state.counters["MB of memory"] = most - before;
    }
}
BENCHMARK(gigabyteDownAndUp)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

}  // namespace
}  // namespace dulm
