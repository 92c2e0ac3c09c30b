/*
 * Times, with Google Benchmark, how fast texts become canonical URLs and how fast a relative
 * reference is resolved. The first loop parses the whole table anew in each iteration, while the
 * second parses its base once, before the timing starts. Both hand something of their results to
 * DoNotOptimize, without which the compiler could drop the work.
 */
#include <benchmark/benchmark.h>

#include "net/url/qurl.h"

namespace net {

static constexpr const char* ordinary[] = {
    "http://www.example.com/",
    "https://www.example.com/search?q=red+shoes&hl=en&start=20",
    "https://api.example.com/v1/users/1234567/items?limit=50&order=created_at&fields=id,name,price",
    "http://images.example.net/static/2015/06/12/thumbnail_0042@2x.png",
    "https://shop.example.org/category/garden/chairs/item-99817.html#reviews",
    "HTTP://Www.Example.COM:80/Some%20Path/../Other/./index.html",
    "https://user@mail.example.com:8443/inbox/?folder=All%20mail",
    "http://192.168.1.20:8080/status.json",
    "https://cdn.example.com/assets/app-5f3a9c1e7b.js?v=3",
    "https://de.example.org/wiki/Gr\xC3\xB6\xC3\x9Fte",
};

static void CanonicalizesOrdinaryURLs(benchmark::State& state) {
    size_t bytes = 0;
    for (auto _ : state) {
        for (std::string_view text : ordinary) {
            const QURL url = QURL::FromText(text);
            benchmark::DoNotOptimize(url.SpecOrEmpty().data());
            bytes += text.size();
        }
    }
    state.SetItemsProcessed(int64_t(state.iterations()) * int64_t(std::size(ordinary)));
    state.SetBytesProcessed(int64_t(bytes));
}
BENCHMARK(CanonicalizesOrdinaryURLs);

static void ResolvesReferences(benchmark::State& state) {
    // Entry 4 has the path /category/garden/chairs/item-99817.html, so the reference leads to
    // /category/garden/tables/item-1.html.
    const QURL base = QURL::FromText(ordinary[4]);
    for (auto _ : state) benchmark::DoNotOptimize(base.ResolveRelative("../tables/item-1.html?from=chairs"));
    state.SetItemsProcessed(int64_t(state.iterations()));
}
BENCHMARK(ResolvesReferences);

}  // namespace net
