/*
 * Measures two costs of a response's head: getting from raw bytes to parsed headers, and asking
 * parsed headers the usual questions. Both use the same sample. The first benchmark repeats the
 * whole way in each round, while the second parses once before its loop, so that only the
 * questions are timed.
 */
#include <benchmark/benchmark.h>

#include "net/http/http_response_headers.h"
#include "net/http/http_text.h"

namespace net {

constexpr std::string_view kTypicalHead =
    "HTTP/1.1 200 OK\r\n"
    "Date: Tue, 14 Jul 2015 09:12:44 GMT\r\n"
    "Server: nginx/1.8.0\r\n"
    "Content-Type: application/json; charset=utf-8\r\n"
    "Content-Length: 4823\r\n"
    "Connection: keep-alive\r\n"
    "Cache-Control: private, max-age=0, must-revalidate\r\n"
    "Expires: Tue, 14 Jul 2015 09:12:44 GMT\r\n"
    "ETag: \"55a4d2fc-12d7\"\r\n"
    "Vary: Accept-Encoding, Cookie\r\n"
    "Set-Cookie: session=0a1b2c3d4e5f60718293a4b5c6d7e8f9; path=/; secure; httponly\r\n"
    "X-Content-Type-Options: nosniff\r\n"
    "X-Frame-Options: SAMEORIGIN\r\n"
    "Strict-Transport-Security: max-age=31536000; includeSubDomains\r\n"
    "\r\n";

/// As it comes from the wire: its end is found, it is normalized and parsed.
static void ParsesATypicalHead(benchmark::State& state) {
    for (auto _ : state) {
        const size_t end = FindHeaderBlockEnd(kTypicalHead);
        const HttpResponseHeaders headers(NormalizeHeaderBlock(kTypicalHead.substr(0, end)));
        // Without a use of the result the compiler could drop the work that is to be measured.
        benchmark::DoNotOptimize(headers.response_code());
    }
    state.SetItemsProcessed(int64_t(state.iterations()));
    // Rounds times the size of the head, from which the library reports bytes per second.
    state.SetBytesProcessed(int64_t(state.iterations() * kTypicalHead.size()));
}
// A fixed number of rounds, where the benchmark below leaves the number to the library.
BENCHMARK(ParsesATypicalHead)->Iterations(1000000);

/// What is asked of each response.
static void AnswersTheUsualQuestions(benchmark::State& state) {
    const HttpResponseHeaders headers(NormalizeHeaderBlock(kTypicalHead));
    for (auto _ : state) {
        benchmark::DoNotOptimize(headers.KeepsConnectionAlive());
        benchmark::DoNotOptimize(headers.UsesChunkedEncoding());
        benchmark::DoNotOptimize(headers.ContentLengthValue());
        benchmark::DoNotOptimize(headers.IsRedirect(nullptr));
    }
}
BENCHMARK(AnswersTheUsualQuestions);

}  // namespace net
