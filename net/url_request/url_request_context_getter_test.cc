#include "net/url_request/url_request_context_getter.h"

#include <gtest/gtest.h>

#include "net/runtime/threading/thread.h"
#include "net/runtime/threading/thread_names.h"
#include "platform/dispatch/testing/world.h"

namespace net {
namespace {

using namespace std::chrono_literals;

struct TellingGetter : FixedRequestContextGetter {
    TellingGetter(const Thread& thread, std::string& log) : FixedRequestContextGetter(nullptr, thread.task_runner()), log(log) {}
    ~TellingGetter() override { log += "(" + GetThreadName(CurrentThreadId()) + ")"; }
    std::string& log;
};

TEST(URLRequestContextGetter, DiesOnTheNetworkThreadWhileThereIsOne) {
    dulm::SimulatedWorld world;
    std::string log;
    Thread network("Network");
    network.Start();
    URLRequestContextGetter::Create<TellingGetter>(network, log);
    network.task_runner()->PostTask([&] {
        URLRequestContextGetter::Create<TellingGetter>(network, log);
        log += " at once ";
    });
    network.Stop();
    URLRequestContextGetter::Create<TellingGetter>(network, log);
    EXPECT_EQ(log, "(Network)(Network) at once ()");
}

}  // namespace
}  // namespace net
