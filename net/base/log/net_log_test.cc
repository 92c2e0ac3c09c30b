#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "net/base/log/net_log_file_writer.h"
#include "net/base/net_errors.h"
#include "net/base/testing/recording_net_log.h"
#include "net/runtime/testing/sample_files.h"
#include "net/runtime/threading/thread.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/json.h"

namespace net {
namespace {

using namespace std::chrono_literals;
using Event = NetLogEventType;

std::vector<std::string> ParametersIn(const RecordingNetLog& log) {
    std::vector<std::string> all;
    for (const auto& entry : log.Entries()) all.push_back(entry.parameters);
    return all;
}

File NewFile(const FilePath& path) { return File(path, FileFlagCreateAlways | FileFlagWrite); }

TEST(NetLog, DoesNothingUnobserved) {
    // There is no world here: reading the clock would stop the program.
    NetLog log;
    const auto never = [](NetLogDetailLevel) -> std::optional<DictValue> { throw "parameters were built"; };
    BoundNetLog::Create(&log, NetLogSourceType::SOCKET).LogEventWithParameters(Event::FAILED, never);
    BoundNetLog::Create(nullptr, NetLogSourceType::SOCKET).LogEventWithParameters(Event::FAILED, never);
    log.AddGlobalEvent(Event::NETWORK_CHANGED, never);
    EXPECT_EQ(BoundNetLog::Create(&log, NetLogSourceType::SOCKET).source().id, 3u);
}

TEST(NetLog, KeepsItsCodes) {
    const DictValue events = NetLog::GetEventTypesAsValue(), sources = NetLog::GetSourceTypesAsValue();
    EXPECT_EQ(events.size(), 337u);
    EXPECT_EQ(*events.Find("HTTP_CACHE_CALLER_REQUEST_HEADERS"), Value(112));
    EXPECT_EQ(*events.Find("SAVING_PROXY_CONFIG_REQUEST"), Value(336));
    EXPECT_EQ(*sources.Find("SAVING_PROXY"), Value(18));
    EXPECT_EQ(BuildBasicNetLogConstants().Find("netError")->GetIfDictionary()->size(), 198u);
    EXPECT_EQ(NetLog::TickCountToString(TimeTicks::FromMicroseconds(1999)), "1");
    EXPECT_EQ(NetLog::TickCountToString(TimeTicks::Max()), "9223372036854775807");
}

TEST(NetLog, HasParametersOnlyWhereThereIsSomethingToSay) {
    dulm::SimulatedWorld world;
    RecordingNetLog log(NetLogDetailLevel::WithSocketBytes());
    const auto bound = BoundNetLog::Create(&log, NetLogSourceType::SOCKET);
    bound.LogEventWithErrorParameter(Event::FAILED, 5);
    bound.LogEndWithErrorParameter(Event::FAILED, ERR_FAILED);
    bound.LogBytesTransferred(Event::SOCKET_BYTES_SENT, 0, nullptr);
    bound.LogEventWithParameters(Event::FAILED, NetLogSource().MakeParametersCallback());
    bound.LogEventWithParameters(Event::FAILED, bound.source().MakeParametersCallback());
    EXPECT_THAT(ParametersIn(log),
                testing::ElementsAre("", R"({"net_error":-2})", R"({"byte_count":0})", "", R"({"source_dependency":{"id":1,"type":4}})"));
}

struct Context : NetLogStateSource {
    void AddEntriesForActiveObjects(NetLogObserverBase& observer, NetLogDetailLevel level) const override {
        observer.OnAddEntry({Event::REQUEST_ALIVE, {NetLogSourceType::URL_REQUEST, 9}, NetLogEventPhase::PHASE_BEGIN, {}, nullptr, level});
    }
    DictValue DescribeState() const override { return {}; }
};

TEST(NetLogFileWriter, WritesOneDocumentAtItsOwnLevel) {
    dulm::SimulatedWorld world;
    const SampleFiles files;
    const Context context;
    RecordingNetLog log;
    NetLogFileWriter writer;
    writer.BeginLog(log, NewFile(files.Path("empty")), DictValue(), nullptr);
    writer.EndLog(nullptr);
    EXPECT_EQ(files.Read("empty"), "{\"constants\": {},\n\"events\": [\n]}");

    const auto bound = BoundNetLog::Create(&log, NetLogSourceType::SOCKET);
    writer.SetCaptureLevel(NetLogDetailLevel::WithSocketBytes());
    writer.BeginLog(log, NewFile(files.Path("log")), DictValue(), &context);
    bound.LogBytesTransferred(Event::SOCKET_BYTES_SENT, 2, "\xab\x01");
    writer.EndLog(&context);
    bound.LogEvent(Event::SOCKET_CLOSED);
    EXPECT_EQ(files.Read("log"), R"({"constants": {},
"events": [
{"phase":1,"source":{"id":9,"type":1},"time":"0","type":2},
{"params":{"byte_count":2,"hex_encoded_bytes":"AB01"},"phase":0,"source":{"id":1,"type":4},"time":"1000","type":62}],"tabInfo": {}
})");
    EXPECT_THAT(ParametersIn(log), testing::ElementsAre(R"({"byte_count":2})", ""));
}

TEST(NetLogFileWriter, WritesJsonWhileThreadsAddEntries) {
    dulm::RealWorld world;
    const SampleFiles files;
    NetLog log;
    NetLogFileWriter writer;
    writer.BeginLog(log, NewFile(files.Path("log")), std::nullopt, nullptr);
    const std::string text = "\"\n\xff";
    {
        Thread threads[] = {Thread("a"), Thread("b"), Thread("c")};
        for (Thread& thread : threads) {
            thread.Start();
            thread.task_runner()->PostTask([&] {
                for (int i = 0; i < 500; ++i)
                    log.AddGlobalEvent(Event::NETWORK_CHANGED, NetLog::MakeStringParameterCallback("host", &text));
            });
        }
    }
    writer.EndLog(nullptr);
    EXPECT_FALSE(log.IsCapturing());
    const auto document = dulm::valueFromJson(files.Read("log"));
    ASSERT_TRUE(document);
    EXPECT_EQ((*document)["events"].getIf<dulm::Array>()->size(), 1500u);
}

}  // namespace
}  // namespace net
