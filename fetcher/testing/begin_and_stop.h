/*
 * Gives fetcher tests an authorizer that answers synchronously and a race between beginning and
 * stopping a fetch. The race makes a new fetcher each round, lets two serial queues work on it at
 * once, and finally checks through weak pointers that the fetchers have been destroyed.
 */
#pragma once
#include <gtest/gtest.h>

#include "fetcher/session/fetcher_authorization.h"
#include "platform/dispatch/testing/world.h"

namespace dulm {

/// Signs at once, with a number that grows whenever it is asked for fresh credentials.
struct Signer : NSObject, BVKFetcherAuthorizationProtocol {
    std::atomic<int> tokens = 1, refreshes = 0;
    bool isBroken = false;
    void authorizeRequest(const Request& request, std::function<void(const NSError&)> didFinish) override {
        // A broken signer leaves the request without its Authorization header and reports the
        // error.
        if (isBroken) return didFinish(NSError("signer", 7));
        request->setValue("Bearer " + std::to_string(tokens), "Authorization");
        didFinish({});
    }
    void stopAuthorization() override {}
    void stopAuthorizationForRequest(const Request&) override {}
    bool isAuthorizingRequest(const Request&) override { return false; }
    bool isAuthorizedRequest(const Request& request) override { return request->valueForHTTPHeaderField("Authorization").has_value(); }
    std::string userEmail() override { return "me@quemba.test"; }
    // The result is the new token number, which is nonzero and so counts as true.
    bool primeForRefresh() override { return ++refreshes, ++tokens; }
};

/// One thread begins fetches while another stops them, each time at another moment. Nothing may be left of them.
template <class W, class Make>
void beginAndStop(W& world, int rounds, const Make& makeFetcher) {
    const auto beginning = Queue::serial("begins"), stopping = Queue::serial("stops");
    const auto pause = [](int length) {
        // The counter is atomic so that the compiler keeps the empty loop.
        for (std::atomic<int> left = length * 200; left > 0;) --left;
    };
    std::vector<std::weak_ptr<NSObject>> begun;
    for (int i = 0; i < rounds; ++i) {
        const auto fetcher = makeFetcher(i);
        begun.push_back(fetcher);
        const auto both = make<Group>();
        both->async(beginning, [=] {
            // Round 120 begins after 6 units and stops after 20; the pairs of delays repeat after
            // 500 rounds.
            pause(i / 50 % 10 * 3);
            fetcher->beginFetchWithCompletionHandler([](auto&, auto&) {});
        });
        both->async(stopping, [=] {
            pause(i % 50);
            fetcher->stopFetching();
        });
        both->wait();
        world.run(Duration(0));
    }
    EXPECT_TRUE(world.runUntil([&] { return std::all_of(begun.begin(), begun.end(), [](auto& one) { return one.expired(); }); }));
}

}  // namespace dulm
