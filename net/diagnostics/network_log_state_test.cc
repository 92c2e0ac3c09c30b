/*
 * Checks that the constants name codes from several layers, and that snapshots and reported
 * requests show what a scripted session and a context hold. The second test goes from an empty
 * mask over a single bit to the full mask, then creates requests without starting them and lets
 * RequestContextState report them.
 */
#include "net/diagnostics/network_log_state.h"

#include <gtest/gtest.h>

#include "net/http/session/network_transaction_factory.h"
#include "net/http/session/testing/session_world.h"
#include "net/url_request/request_job_factory.h"
#include "net/url_request/url_request.h"

namespace net {
namespace {

// Gives -1 both for a path that leads nowhere and for a value that is no integer, so a code of -1
// can't be told from a missing one.
int32_t Code(const DictValue& constants, const std::string& path) {
    int32_t code = -1;
    const Value* value = constants.FindAtPath(path);
    return value && value->GetAsInteger(code) ? code : -1;
}

TEST(NetLogConstants, NameTheCodesOfAllLayers) {
    SocketWorld world;
    const DictValue constants = BuildNetLogConstants();
    // BuildNetLogConstants sets twelve keys itself; the other five come from the basic constants.
    EXPECT_EQ(constants.size(), 17u);
    EXPECT_EQ(Code(constants, "logEventTypes.HTTP2_SESSION"), int32_t(NetLogEventType::HTTP2_SESSION));
    EXPECT_EQ(Code(constants, "netInfoSources.spdyStatus"), 64);
    EXPECT_EQ(Code(constants, "quicError.QUIC_NO_ERROR"), 0);
    EXPECT_EQ(Code(constants, "sdchProblemCode.MAX_PROBLEM_CODE"), 110);
    EXPECT_EQ(Code(constants, "loadState.READING_RESPONSE"), 15);
    // With it, a time of the log becomes one of the calendar.
    const int64_t offset = std::stoll(*constants.Find("timeTickOffset")->GetIfString());
    EXPECT_EQ(offset + (TimeTicks::Now() - TimeTicks()).InMilliseconds(), (Time::Now() - Time::UnixEpoch()).InMilliseconds());
}

struct EntryTexts : NetLogObserverBase {
    void OnAddEntry(const NetLogEntry& entry) override { urls += *entry.Parameters()->Find("url")->GetIfString() + " "; }
    std::string urls;
};

TEST(NetLogState, ShowsWhatTheStackKnowsAndDoes) {
    SessionWorld world("a:1;b:2");
    NetworkTransactionFactory network(std::make_shared<HttpNetworkSession>(world.settings));
    URLRequestContext context;
    context.http_transaction_factory = &network;
    EXPECT_TRUE(BuildNetInfoSnapshot(context, 0).empty());
    const DictValue status = BuildNetInfoSnapshot(context, kNetInfoSpdyStatus);
    EXPECT_EQ(status.size(), 1u);
    EXPECT_EQ(*status.FindAtPath("spdyStatus.next_protos")->GetIfString(), "http/1.1");
    EXPECT_EQ(BuildNetInfoSnapshot(context, kNetInfoAll).size(), 9u);  // a scripted resolver has no cache

    SchemeJobFactory jobs;
    context.job_factory = &jobs;
    std::vector<std::unique_ptr<URLRequest>> requests;
    // The URLs are neither in alphabetical order nor in its reverse, so the text expected below
    // shows that the order is that of creation.
    for (const char* url : {"http://c/", "http://a/", "http://b/"})
        requests.push_back(context.NewRequest(QURL::FromText(url), LOW, nullptr));
    EntryTexts log;
    RequestContextState(context).AddEntriesForActiveObjects(log, NetLogDetailLevel::Default());
    EXPECT_EQ(log.urls, "http://c/ http://a/ http://b/ ");
}

}  // namespace
}  // namespace net
