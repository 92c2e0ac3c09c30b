/*
 * Exercises message classes from outside: how children and arrays attach to the message that made
 * them, how broken input is undone, what counts as equal, and which bytes and text come out. The
 * cases are independent and build what they need with make<>(). Wire bytes are spelled in hex
 * through bytes() and hex(), and expected exceptions are compared as "name: reason" through
 * raised(). Several cases hold a child or array while its maker changes, because reading an absent
 * field hands out a real object that must later attach to its maker or forget it.
 */
#include <gtest/gtest.h>

#include <thread>

#include "message_runtime/test_messages/everything.proto.h"
#include "message_runtime/test_messages/options.proto.h"
#include "message_runtime/testing/bytes.h"
#include "message_runtime/text_form.h"
#include "messages/link/data_bundle.proto.h"
#include "messages/link/message.proto.h"
#include "messages/link/rpc_request.proto.h"

namespace dulm {
namespace {

TEST(Message, ReadingChangesNothingAndChangingAChildAttachesTheWholeChain) {
    auto message = make<TSTEverything>();
    auto middle = message->aMessage();
    auto inner = middle->aMessage();
    // Reading twice must give the same child although the field still counts as absent; otherwise
    // a change made through middle would go to an object that the message doesn't know.
    EXPECT_EQ(message->aMessage(), middle);
    EXPECT_EQ(inner->aInt32(), 0);
    EXPECT_TRUE(inner->manyStringArray().empty());
    EXPECT_FALSE(message->hasAMessage());
    EXPECT_TRUE(message->data().empty());

    inner->manyStringArray().add("x");
    EXPECT_TRUE(inner->hasManyStringArray());
    EXPECT_TRUE(middle->hasAMessage());
    EXPECT_TRUE(message->hasAMessage());
    // Read from the inside: 9a 02 is field 35, 01 its length and 78 the "x", 4 bytes together.
    // With 82 01 (field 16) and the length 04 in front that makes 7, the length behind the outer
    // 82 01.
    EXPECT_EQ(hex(message->data()), "82 01 07 82 01 04 9a 02 01 78");
}

TEST(Message, AChildForgetsAMakerThatIsGoneOrHasAnother) {
    auto message = make<TSTEverything>();
    auto orphan = message->aMessage();
    auto replaced = make<TSTEverything>();
    auto left = replaced->aMessage();
    // Setting another child cuts left off: its change below must not reach the new child.
    replaced->setAMessage(make<TSTEverything>());
    auto array = message->manyInt32Array();
    // The maker ends while orphan and array are still held, so the changes below must not reach
    // for it.
    message.reset();
    orphan->setAInt32(1);
    array.add(1);
    left->setAInt32(1);
    EXPECT_FALSE(replaced->aMessage()->hasAInt32());

    auto cleared = make<TSTEverything>();
    auto child = cleared->aMessage();
    // Clearing cuts the child off too; a late change to it must not bring the field back.
    cleared->clear();
    child->setABool(true);
    EXPECT_FALSE(cleared->hasAMessage());

    auto emptied = make<TSTEverything>();
    auto taken = emptied->manyInt32Array();
    emptied->setHasManyInt32Array(false);
    taken.add(1);
    EXPECT_FALSE(emptied->hasManyInt32Array());
}

TEST(Message, AChildThatCannotBeReadIsNotThereAndItsFieldStillWorks) {
    auto message = make<TSTEverything>();
    // In turn: a length of 3 with 2 bytes behind it, a length of 2 with 1 byte, and a complete
    // child whose tag 0f has the wire type 7, which doesn't exist.
    for (const char* cut : {"82 01 03 08 01", "82 01 02 08", "82 01 02 0f 00"}) {
        EXPECT_THROW(message->mergeFromData(bytes(cut)), NSException) << cut;
        EXPECT_FALSE(message->hasAMessage()) << cut;
    }
    message->aMessage()->setAInt32(1);
    EXPECT_TRUE(message->hasAMessage());

    auto bundle = make<BFZDataBundle>();
    // The first element is complete, the second claims 3 bytes and has 2. Only the broken one is
    // taken away; what was read before it stays.
    EXPECT_THROW(bundle->mergeFromData(bytes("0a 03 0a 01 6e 0a 03 0a 01")), NSException);
    ASSERT_EQ(bundle->fieldArray().size(), 1u);
    EXPECT_EQ(bundle->fieldArray()[0]->name(), "n");
}

TEST(Message, MessagesMayGoOnAnyThreadEvenWhileItEnds) {
    std::vector<std::shared_ptr<TSTEverything>> messages(100);
    for (auto& message : messages) message = make<TSTEverything>();
    std::thread([&] {
        // Being thread_local, this lets go of its 50 messages while the thread is ending, later
        // than anything in the lambda's body.
        static thread_local std::vector<std::shared_ptr<TSTEverything>> last;
        last = {messages.begin() + 50, messages.end()};
        // Ends the first 50 here, on a thread that didn't make them; the other 50 live on in last.
        messages.clear();
        for (int i = 0; i < 40; ++i) messages.push_back(make<TSTEverything>());
    }).join();
    // These 40 were made by a thread that is gone by now and must still be usable.
    for (auto& message : messages) EXPECT_TRUE(message->isEqual(*make<TSTEverything>()));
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
    // Four unset fields in one comparison: the text adds nothing and the three numbers add up to
    // 0.
    EXPECT_EQ(message->explanationL10N() + std::to_string(message->pdop() + message->text1() + message->veryOdd()), "0");
    EXPECT_TRUE(message->template_pArray().empty());

    // Setting a field to its default still makes it present, and presence counts in isEqual().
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
    // Lengths from the inside out: the value takes 1 + 10 = 11 bytes (0b), as -1 needs a ten-byte
    // varint; the typed value 2 + 2 + 11 = 15 (0f); the field 3 + 2 + 15 = 20 (14); the bundle 22
    // (16); the request 2 + 7 + 2 + 22 = 33 (21).
    EXPECT_EQ(hex(wire), "52 21 08 07 32 05 2f 70 69 6e 67 3a 16 0a 14 0a 01 6e 12 0f 08 05 12 0b 28 ff ff ff ff ff ff ff ff ff 01");
    auto received = parseFromData<BFZMessage>(wire);
    EXPECT_TRUE(received->isEqual(*message));
    EXPECT_EQ(received->data(), wire);
    auto unpacked = parseFromData<BFZDataBundle>(received->rpcRequest()->data_p());
    EXPECT_EQ(unpacked->fieldArray()[0]->typedValue()->value()->valueLong(), -1);
    EXPECT_EQ(make<BFZMessagePiece>()->queueId(), -1);
}

TEST(Message, CopiesShareTheMessagesInsideAndMergingDoesNot) {
    auto message = make<TSTEverything>();
    message->setAString("a");
    message->aMessage()->setAInt32(1);
    message->manyInt32Array().add(1);
    auto copy = copyOf(*message);
    EXPECT_TRUE(copy->isEqual(*message));
    // The same object, not an equal one: a copy shares its children but has arrays of its own.
    EXPECT_EQ(copy->aMessage(), message->aMessage());
    copy->manyInt32Array().add(2);
    EXPECT_EQ(message->manyInt32Array().size(), 1u);

    auto other = make<TSTEverything>();
    other->aMessage()->setABool(true);
    other->setManyInt32Array({7, 8});
    auto before = copy->aMessage();
    // Merging into a shared child must not show in the other holder, which is checked through
    // message below.
    copy->mergeFrom(*other);
    EXPECT_EQ(
        messageTextForm(*copy),
        "a_string: \"a\"\na_message {\n  a_bool: true\n  a_int32: 1\n}\nmany_int32: 1\nmany_int32: 2\nmany_int32: 7\nmany_int32: 8\n");
    EXPECT_FALSE(message->aMessage()->hasABool());

    auto parent = make<TSTEverything>();
    parent->aMessage()->mergeFrom(*make<TSTEverything>());  // nothing merged, nothing present
    EXPECT_FALSE(parent->hasAMessage());
    EXPECT_EQ(raised([&] { copy->mergeFrom(*make<TSTNamed>()); }),
              "NSInvalidArgumentException: Classes must match TSTEverything != TSTNamed");
}

TEST(Message, EqualityLooksAtWhatIsSet) {
    auto a = make<TSTEverything>(), b = make<TSTEverything>();
    // Each of these reads may create something empty; none of it may make a difference to equality
    // or hash.
    a->manyInt32Array();
    a->aMessage();
    a->mutableUnknownFields();
    EXPECT_TRUE(a->isEqual(*b));
    EXPECT_EQ(a->hash(), b->hash());
    a->setADouble(0.0);
    EXPECT_FALSE(a->isEqual(*b));
    // Values are compared as numbers: 0.0 equals -0.0, and NaN below isn't even equal to its own
    // copy.
    b->setADouble(-0.0);
    EXPECT_TRUE(a->isEqual(*b));
    a->setADouble(NAN);
    EXPECT_FALSE(a->isEqual(*copyOf(*a)));
    EXPECT_FALSE(b->isEqual(*make<TSTNamed>()));
    // Sets by themselves are stricter than messages.
    EXPECT_FALSE(PBUnknownFieldSet() == PBUnknownFieldSet(PBUnknownFieldSet::Fields()));
}

TEST(Message, InitializedOnceEveryRequiredFieldIsThere) {
    auto message = make<TSTEverything>();
    EXPECT_TRUE(message->isInitialized());
    auto crowd = make<TSTEverything_Crowd>();
    message->aMessage()->crowdArray().add(crowd);
    EXPECT_FALSE(message->isInitialized());
    // An empty name is enough, since being required is about presence. The element lies two levels
    // down, so the check has to go through children and arrays.
    crowd->setName("");
    EXPECT_TRUE(message->isInitialized());
}

// Many threads read what isn't there yet; all must get the same. The thread checker watches.
TEST(Message, ManyMayReadAtOnce) {
    for (int round = 0; round < 50; ++round) {
        auto message = make<TSTEverything>();
        auto extended = make<TSTExtended>();
        std::array<const void*, 3> seen[4];
        std::vector<std::thread> readers;
        for (auto& mine : seen)
            readers.emplace_back([&] {
                // Three things made on first reading: a child, an array and an extension's
                // message. Their addresses are compared after the join to show that all threads
                // got the same ones.
                mine = {message->aMessage().get(), message->manyStringArray().array().get(),
                        extended->getExtension(TSTEverythingRoot::child()).get()};
                EXPECT_TRUE(extended->data().empty() && message->isEqual(*message));
            });
        // One that has asked for nothing itself.
        EXPECT_TRUE(message->isEqual(*make<TSTEverything>()) && message->isInitialized());
        make<TSTEverything>()->mergeFrom(*message);
        for (auto& reader : readers) reader.join();
        for (auto& one : seen) EXPECT_EQ(one, seen[0]);
    }
}

TEST(Message, FieldsByDescriptor) {
    auto message = make<TSTEverything>();
    auto& descriptor = message->descriptor();
    message->setValueForField(*descriptor.fieldWithName("aSint32"), -3);
    message->setValueForField(*descriptor.fieldWithNumber(15), "x");
    message->manyInt32Array().add(9);
    EXPECT_EQ(message->aSint32(), -3);
    EXPECT_EQ(message->valueForField(*descriptor.fieldWithNumber(15)), Value("x"));
    EXPECT_EQ(message->valueForField(*descriptor.fieldWithNumber(28)).object<PBMutableArray>()->array(), Array{9});
    // An unset enum field gives its default as a number.
    EXPECT_EQ(message->valueForField(*descriptor.fieldWithName("aEnum")), Value(1));
    EXPECT_EQ(raised([&] { message->setValueForField(*descriptor.fieldWithNumber(16), make<TSTNamed>()); }),
              "NSInvalidArgumentException: Trying to set aMessage to a TSTNamed");
    EXPECT_EQ(descriptor.fieldWithNumber(99), nullptr);
    EXPECT_EQ(TSTColourEnumDescriptor.textFormatNameForEnumValue(4), "DEEP_BLUE");
    EXPECT_FALSE(TSTColourEnumDescriptor.isValidValue(3));
    EXPECT_TRUE(TSTColourEnumDescriptor.isValidValue(-1));
}

}  // namespace
}  // namespace dulm
