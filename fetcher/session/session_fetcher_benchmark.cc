#include <benchmark/benchmark.h>
#include <curl/curl.h>

#include "fetcher/session/fetcher_service.h"
#include "platform/dispatch/testing/world.h"
#include "platform/url/testing/http_server.h"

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
BENCHMARK(libraryOneByOne)->Unit(benchmark::kMillisecond)->UseRealTime();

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
BENCHMARK(fetcherOneByOne)->Unit(benchmark::kMillisecond)->UseRealTime();

void libraryTenAtATime(benchmark::State& state) {
    RealWorld world;
    const auto server = makeServer();
    CURLM* multi = curl_multi_init();
    curl_multi_setopt(multi, CURLMOPT_MAX_HOST_CONNECTIONS, 10L);
    for (auto _ : state) {
        for (int i = 0; i < fetches; ++i) curl_multi_add_handle(multi, libraryFetch(server->url("/")));
        for (int running = 1, left = 0; running;) {
            curl_multi_perform(multi, &running);
            while (const CURLMsg* message = curl_multi_info_read(multi, &left)) {
                CURL* handle = message->easy_handle;
                curl_multi_remove_handle(multi, handle);
                curl_easy_cleanup(handle);
            }
            if (running) curl_multi_poll(multi, nullptr, 0, 1000, nullptr);
        }
    }
    curl_multi_cleanup(multi);
}
BENCHMARK(libraryTenAtATime)->Unit(benchmark::kMillisecond)->UseRealTime();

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
BENCHMARK(fetcherTenAtATime)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace dulm
