#include <gtest/gtest.h>

#include <thread>

#include "message_runtime/test_messages/everything.proto.h"
#include "message_runtime/test_messages/options.proto.h"
#include "messages/link/data_bundle.proto.h"
#include "messages/link/message.proto.h"
#include "messages/link/rpc_request.proto.h"

namespace dulm {
namespace {

Data bytes(std::string_view hex) {
    std::string out;
    for (size_t i = 0; i < hex.size(); i += 2) {
        while (hex[i] == ' ') ++i;
        out += char(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16));
    }
    return Data(out);
}

std::string hex(const Data& data) {
    std::string out;
    for (uint8_t byte : data) out += format("%02x", byte);
    return out;
}

/// The name and reason of what the call raises.
template <class F>
std::string raised(F&& call) {
    try {
        call();
        return "nothing";
    } catch (const NSException& exception) { return exception.name() + ": " + exception.reason(); }
}

TEST(Message, ReadingChangesNothingAndChangingAChildAttachesTheWholeChain) {
    auto message = make<TSTEverything>();
    auto middle = message->aMessage();
    auto inner = middle->aMessage();
    EXPECT_EQ(message->aMessage(), middle);
    EXPECT_EQ(inner->aInt32(), 0);
    EXPECT_TRUE(inner->manyStringArray().empty());
    EXPECT_FALSE(message->hasAMessage());
    EXPECT_TRUE(message->data().empty());

    inner->manyStringArray().add("x");
    EXPECT_TRUE(inner->hasManyStringArray());
    EXPECT_TRUE(middle->hasAMessage());
    EXPECT_TRUE(message->hasAMessage());
    EXPECT_EQ(hex(message->data()),
              "820107820104"
              "9a020178");
}

TEST(Message, AChildForgetsAMakerThatIsGoneOrHasAnother) {
    auto message = make<TSTEverything>();
    auto orphan = message->aMessage();
    auto replaced = make<TSTEverything>();
    auto left = replaced->aMessage();
    replaced->setAMessage(make<TSTEverything>());
    auto array = message->manyInt32Array();
    message.reset();
    orphan->setAInt32(1);
    array.add(1);
    left->setAInt32(1);
    EXPECT_FALSE(replaced->aMessage()->hasAInt32());

    auto cleared = make<TSTEverything>();
    auto child = cleared->aMessage();
    cleared->clear();
    child->setABool(true);
    EXPECT_FALSE(cleared->hasAMessage());
}

TEST(Message, DefaultsAndNamesFollowTheDefinition) {
    auto message = make<TSTNamed>();
    EXPECT_EQ(message->id_p(), -7);
    EXPECT_EQ(message->greeting(), "héllo\n\"you\"");
    EXPECT_EQ(message->data_p(), bytes("00ff"));
    EXPECT_EQ(message->factor(), -1500);
    EXPECT_EQ(message->endless(), -INFINITY);
    EXPECT_EQ(message->large(), UINT64_MAX);
    EXPECT_EQ(message->small(), INT64_MIN);
    EXPECT_TRUE(message->on());
    EXPECT_EQ(message->colour(), TSTColour::DeepBlue);
    EXPECT_EQ(make<TSTEverything>()->aEnum(), TSTColour::Red);
    EXPECT_EQ(message->explanationL10N() + std::to_string(message->pdop() + message->text1() + message->veryOdd()), "0");
    EXPECT_TRUE(message->templateArray().empty());

    message->setId_p(-7);
    EXPECT_TRUE(message->hasId_p());
    EXPECT_FALSE(message->isEqual(*make<TSTNamed>()));
    message->setHasId_p(false);
    EXPECT_TRUE(message->isEqual(*make<TSTNamed>()));
    EXPECT_EQ(raised([&] { message->setHasOn(true); }), "NSInvalidArgumentException: has fields can only be set to NO");
}

TEST(Message, LinkEnvelopeTravels) {
    auto message = make<BFZMessage>();
    auto call = message->rpcRequest();
    call->setRequestId(7);
    call->setAction("/ping");
    auto bundle = make<BFZDataBundle>();
    auto field = make<BFZDataBundle_Field>();
    field->setName("n");
    field->typedValue()->setType(BFZDataBundle_Field_TypedValue_Type::Long);
    field->typedValue()->value()->setValueLong(-1);
    bundle->fieldArray().add(field);
    call->setData_p(bundle->data());

    const Data wire = message->data();
    EXPECT_EQ(hex(wire),
              "52"
              "21"
              "0807"
              "32052f70696e67"
              "3a16"
              "0a14"
              "0a016e"
              "120f"
              "0805"
              "120b"
              "28ffffffffffffffffff01");
    auto received = parseFromData<BFZMessage>(wire);
    EXPECT_TRUE(received->isEqual(*message));
    EXPECT_EQ(received->data(), wire);
    auto unpacked = parseFromData<BFZDataBundle>(received->rpcRequest()->data_p());
    EXPECT_EQ(unpacked->fieldArray()[0]->typedValue()->value()->valueLong(), -1);
    EXPECT_EQ(make<BFZMessagePiece>()->queueId(), -1);
}

}  // namespace
}  // namespace dulm
