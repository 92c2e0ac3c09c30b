/*
 * Feeds messages to the RPC transport as if the watch had sent them and checks who hears of them
 * and what goes back. RpcWorld binds an Application in the service locator and registers one
 * handler with the shared dispatcher; both write to the same list of events, which call() empties
 * and returns. Replies are read from the outbox of PhoneWorld instead. The tests cover the routing
 * by action, the reply that an invocation id asks for, and the difference between no payload and
 * an empty one.
 */
#include <gtest/gtest.h>

#include "foundation/config/service_locator.h"
#include "messages/link/rpc_request.proto.h"
#include "watch_link/rpc/link_notifications.h"
#include "watch_link/rpc/rpc_dispatcher.h"
#include "watch_link/testing/phone_world.h"

namespace dulm {
namespace {

using Texts = std::vector<std::string>;
using Util = BXRDataBundleUtil;

/// Stands for everybody whom the application binds, and notes what reaches them.
struct Application : ServiceModule, BXRLinkNotifications {
    Texts events;
    // Kept apart from Application because it is bound as an object of its own; it writes through a
    // reference into the list of Application, which therefore has to outlive it.
    struct Location : NSObject, BXRLocationRequestListener {
        explicit Location(Texts& events) : events(events) {}
        void handleMessageWithRequestId(int32_t requestId, const std::shared_ptr<BFZAppKeyProto>&, const std::string& action,
                                        const Data& data) override {
            events.push_back("location " + action + " " + std::to_string(requestId) + " " + data.string());
        }
        Texts& events;
    };
    void configure() override {
        bindObject<BXRLocationRequestListener>(make<Location>(events));
        // The lambda keeps a bare this and makes a strong reference only when asked, so that the
        // binding doesn't make the module own itself.
        bindProvider<BXRLinkNotifications>([this] { return strong(this); });
    }
    void presentText(const std::string& text) override { events.push_back("text " + text); }
    // The second text is left out of the log, so these tests say nothing about it.
    void presentLink(const std::string& url, const std::string&) override { events.push_back("link " + url); }
    void presentWifiManualEntry(const std::string& ssid, int32_t security) override {
        events.push_back("wifi " + ssid + " " + std::to_string(security));
    }
};

struct RpcWorld : PhoneWorld {
    // Initialised before the constructor's body runs, which needs it for the locator and for the
    // handler.
    std::shared_ptr<Application> application = make<Application>();
    RpcWorld() {
        BXRServiceLocator::sharedInstance().configureWithModules({application});
        // The handler captures this world but is registered with a shared dispatcher, so no call
        // may reach it once the world is gone.
        BXRRpcDispatcher::sharedInstance().answer("/reminders/open", [this](const BXRRpcCall& call) {
            application->events.push_back(format("%@ %d %@", call.action, call.requestId, call.data.string()));
        });
    }

    // Sends one request through the whole receiving path and returns the events it caused. The
    // defaults, id 0 of generation 0, give listeners the id 16337.
    Texts call(const std::string& action, const Data& payload, int32_t requestId = 0, int32_t generation = 0) {
        auto message = make<BFZMessage>();
        message->rpcRequest()->setRequestId(requestId);
        message->rpcRequest()->setGeneration(generation);
        message->rpcRequest()->setAction(action);
        message->rpcRequest()->setPackageName("caller");
        message->rpcRequest()->setData_p(payload);
        link.rpcService()->rpcTransport()->messageTransportDidReceiveMessage(message, "watch");
        // Empties the list while returning it, so that each call reports its own events only.
        return std::exchange(application->events, {});
    }
};

Data bundle(const std::vector<Util::Field>& fields) {
    auto bundle = make<BFZDataBundle>();
    bundle->setFieldArray(fields);
    return bundle->data();
}

TEST(Rpc, EachCallReachesWhoAnswersIt) {
    RpcWorld world;
    world.link.initialize();  // anew, now that there is a location provider to find
    // The id adds 31 for each generation and the raw id to 16337: 16337 + 2 * 31 + 5 = 16404.
    EXPECT_EQ(world.call("/reminders/open", Data("raw"), 5, 2), Texts{"/reminders/open 16404 raw"});
    // A doubled first part still finds the handler, which sees the action as it was sent. The next
    // line shows the limit: three times is one too many, and the bare prefix matches nothing.
    EXPECT_EQ(world.call("/reminders/reminders/open", Data("raw")), Texts{"/reminders/reminders/open 16337 raw"});
    for (auto* unknown : {"/reminders/reminders/reminders/open", "/reminders", "/", ""}) EXPECT_EQ(world.call(unknown, Data()), Texts());
    // Only the count is checked: one event means that the location listener was found and called
    // once.
    EXPECT_EQ(world.call("com/quemba/brisken/location/fused/wearable/LOCATION_REQUESTS", Data("raw")).size(), 1u);
    EXPECT_EQ(world.call("/hotword/rpc", Data("raw")), Texts());
    // The sum wraps instead of stopping at the limit: INT32_MAX + 31 + 16337 is INT32_MIN + 31 +
    // 16336.
    EXPECT_EQ(BXRRpcTransport::requestIdFromRawRequestId(INT32_MAX, 1), INT32_MIN + 31 + 16336);

    auto network = [](bool hidden) {
        return bundle({Util::buildBooleanFieldWithName("HIDDEN_NETWORK", hidden), Util::buildStringFieldWithName("SSID", "home"),
                       Util::buildIntFieldWithName("SECURITY", 2)});
    };
    // A hidden network is not presented, though its name and security are there; the same bundle
    // without the flag is.
    EXPECT_EQ(world.call("/wifi/wifi_manual_entry", network(true)), Texts());
    EXPECT_EQ(world.call("/wifi/wifi_manual_entry", network(false)), Texts{"wifi home 2"});
    // Bytes that don't parse as a bundle must end quietly, without an event.
    EXPECT_EQ(world.call("/wifi/wifi_manual_entry", Data("\xff\xff")), Texts());

    Dictionary told;
    // The null takes the notification from any sender.
    NSNotificationCenter::defaultCenter().addObserver(world.application.get(), "kTessalineWifiSettingResultNotification", nullptr,
                                                      [&](auto& notification) { told = notification.userInfo; });
    world.call("/wifi/wifi_report_setting_result", network(false));
    // The bundle has no setting result, so 0 is reported for it, and the hidden flag isn't passed
    // on.
    EXPECT_EQ(Value(told), Value(Dictionary{{"ssid", "home"}, {"setting_result", 0}, {"security", 2}}));
}

TEST(Rpc, RepliesOnTheSameActionWithTheInvocation) {
    RpcWorld world;
    const auto uri = Util::buildStringFieldWithName("uri_data", "https://example.com");
    EXPECT_EQ(world.call("/remote_intent/rpc", bundle({uri})), Texts{"link https://example.com"});
    EXPECT_TRUE(world.outbox->take().empty()) << "nobody waits for a reply";

    // The same link again, now with an invocation id: this field alone makes the difference
    // between no reply and one.
    world.call("/remote_intent/rpc", bundle({uri, Util::buildStringFieldWithName(Util::invocationIdField, "17")}));
    const auto sent = world.outbox->take();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0].queueId, 4);
    EXPECT_EQ(sent[0].messageType, BXRMessageTypeRpc);
    const auto reply = sent[0].message->rpcRequest();
    // The phone numbers its own requests: the incoming one had id 0, and its reply, the first to
    // be sent, has 1.
    EXPECT_EQ(reply->requestId(), 1);
    EXPECT_EQ(reply->targetNodeId(), "othernode");
    EXPECT_EQ(reply->action(), "/remote_intent/rpc");
    EXPECT_EQ(reply->packageName(), "caller");
    const auto answer = dataBundleFromData(reply->data_p());
    EXPECT_EQ(valueInBundle(*answer, Util::invocationIdField)->valueString(), "17");
    // The result is a bundle inside the reply's bundle, and the flag is its first field.
    EXPECT_TRUE(boolValue(*dataBundleFields(*fieldForFieldName(*answer, Util::resultField))[0]));
}

TEST(Rpc, ACallWithoutPayloadDiffersFromOneWithAnEmptyOne) {
    RpcWorld world;
    // First no value at all, then a value of zero bytes. The receiver must be able to tell them
    // apart, so the field's presence is compared and not its content.
    for (const auto& payload : {std::optional<Data>(), std::optional(Data())}) {
        world.link.rpcService()->sendMessageWithAppKey(*world.home, BXRRpcService::otherNode, "/a", payload);
        EXPECT_EQ(world.outbox->take().back().message->rpcRequest()->hasData_p(), payload.has_value());
    }
}

}  // namespace
}  // namespace dulm
