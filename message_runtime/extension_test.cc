/*
 * Checks extensions and message sets against exact bytes, the text form and the wording of errors.
 * Most cases build or parse a message, write it, and compare what comes back from a parse with the
 * registry of TSTEverythingRoot. That registry decides whether bytes become an extension or stay
 * an unknown field, so some cases parse without it or with entries replaced.
 */
#include <gtest/gtest.h>

#include "message_runtime/test_messages/everything.proto.h"
#include "message_runtime/test_messages/options.proto.h"
#include "message_runtime/testing/bytes.h"
#include "message_runtime/text_form.h"
#include "messages/link/heartbeat.proto.h"

namespace dulm {
namespace {

using Root = TSTEverythingRoot;

TEST(Extension, ValuesOfEveryKindTravelBetweenTheFields) {
    auto message = make<TSTExtended>();
    message->setBefore(1);
    message->setAfter(2);
    message->setExtension(Root::number(), -1);
    // The child is made by this very read. Setting its name makes it a value of the message, so no
    // setExtension() is needed.
    message->getExtension(Root::child())->setName("x");
    message->addExtension(Root::words(), "a");
    message->addExtension(Root::words(), "b");
    for (int i : {1, 2, 300}) message->addExtension(Root::packedNumbers(), i);
    message->setExtension(Root::colour(), TSTColour::DeepBlue);
    // A tag is number * 8 + wire type: a0 06 is 800, so number 100 as a varint. There -1 takes ten
    // bytes. ba 06 opens the packed numbers with a length of 4, since 300 needs two bytes, ac 02.
    // The field "after" has number 200 (c0 0c) and so stands between extensions 103 and 1000:
    // fields and extensions are written in one order of numbers.
    const std::string wire =
        "08 01 a0 06 ff ff ff ff ff ff ff ff ff 01 aa 06 03 0a 01 78 b2 06 01 61 b2 06 01 62 ba 06 04 01 02 ac 02 c0 0c 02 c0 3e 04";
    EXPECT_EQ(hex(message->data()), wire);

    auto known = parseFromData<TSTExtended>(bytes(wire), Root::extensionRegistry());
    EXPECT_TRUE(known->isEqual(*message));
    EXPECT_EQ(known->getExtension(Root::words()), (std::vector<std::string>{"a", "b"}));
    EXPECT_EQ(known->getExtension(Root::colour()), TSTColour::DeepBlue);
    EXPECT_EQ(messageTextForm(*known),
              "before: 1\n100: -1  # [TSTEverythingRoot_number]\n101 {  # [TSTEverythingRoot_child]\n  name: \"x\"\n}\n"
              "# [TSTEverythingRoot_words]\n102: \"a\"\n102: \"b\"\n"
              "# [TSTEverythingRoot_packedNumbers]\n103: 1\n103: 2\n103: 300\n"
              "after: 2\n1000: 4  # [TSTEverythingRoot_colour]\n");

    auto read = make<TSTExtended>();
    mergeTextForm(*read, messageTextForm(*known), Root::extensionRegistry());
    EXPECT_TRUE(read->isEqual(*known));

    // An empty packed extension is written, unlike such a field.
    EXPECT_EQ(Root::packedNumbers().field.computeSerializedSizeIncludingTag(Array()), 3u);

    // Without a registry the extensions are kept as unknown fields. Writing puts them out again,
    // so a later parse that knows them loses nothing.
    auto unknown = parseFromData<TSTExtended>(bytes(wire));
    EXPECT_FALSE(unknown->hasExtension(Root::number()));
    EXPECT_TRUE(parseFromData<TSTExtended>(unknown->data(), Root::extensionRegistry())->isEqual(*message));
}

TEST(Extension, ReadingMakesAnEmptyMessageThatCountsOnceChanged) {
    auto message = make<TSTExtended>();
    auto child = message->getExtension(Root::child());
    // The second read must answer the same object, or a change to the first would be lost. It
    // still isn't present.
    EXPECT_EQ(message->getExtension(Root::child()), child);
    EXPECT_FALSE(message->hasExtension(Root::child()));
    // 5 is the default of this extension; nothing has been set.
    EXPECT_EQ(message->getExtension(Root::number()), 5);
    EXPECT_TRUE(message->getExtension(Root::words()).empty());
    child->setName("x");
    // The object that was read earlier became the value itself, not a copy of it.
    EXPECT_EQ(message->getExistingExtension(Root::child()), child);
    message->clearExtension(Root::child());
    EXPECT_EQ(message->getExistingExtension(Root::child()), nullptr);
    EXPECT_TRUE(message->data().empty());

    auto copy = copyOf(*message);
    // What is added after copying must stay out of the copy.
    message->addExtension(Root::words(), "mine");
    EXPECT_FALSE(copy->hasExtension(Root::words()));
}

TEST(Extension, MisuseRaises) {
    auto message = make<TSTExtended>();
    const std::string wrong = "NSInvalidArgumentException: ";
    EXPECT_EQ(raised([&] { message->getExtension(TSTChoicesRoot::fast()); }),
              wrong + "Extension TSTChoicesRoot_fast used on wrong class (TSTExtended instead of TSTChoice)");
    // Going through .field reaches the untyped overloads, which check at run time. The typed
    // addExtension() accepts only an extension of a std::vector.
    EXPECT_EQ(raised([&] { message->setExtension(Root::words().field, "x"); }), wrong + "Must call addExtension() for repeated types.");
    EXPECT_EQ(raised([&] { message->addExtension(Root::number().field, 1); }), wrong + "Must call setExtension() for singular types.");
}

TEST(Extension, RegistryKnowsImportsAndTheLastOneAddedWins) {
    auto* registry = Root::extensionRegistry();
    EXPECT_EQ(registry->getExtension(TSTChoice::descriptorOfClass(), 10), &TSTChoicesRoot::fast().field);
    EXPECT_EQ(registry->getExtension(TSTChoice::descriptorOfClass(), 11), nullptr);
    // A root can have no registry at all, which is why the constructor of PBExtensionRegistry
    // checks its imports for null.
    EXPECT_EQ(BFZHeartbeatRoot::extensionRegistry(), nullptr);

    // A copy has the same message and number, hence the same key, but another address. The address
    // found at the end tells which entry won. It must outlive both registries, which only point to
    // it.
    PBExtensionField other = Root::number().field;
    PBExtensionRegistry late, both = *registry;
    late.addExtension(other);
    both.addExtensions(late);
    EXPECT_EQ(both.getExtension(TSTExtended::descriptorOfClass(), 100), &other);
}

// An item: a group of field 1 with the type as field 2 and the message as field 3.
TEST(MessageSet, ItemsAreKnownKeptOrDropped) {
    auto* registry = Root::extensionRegistry();
    struct {
        // In the first row 0b starts the group (1 * 8 + 3), 10 4d gives type 77, 1a 03 is a
        // message of 3 bytes with the name "x", and 0c ends the group. The type fe ff ff ff 0f is
        // 4294967294, while field numbers end at 536870911.
        const char *read, *written;
    } const table[] = {
        {"0b 10 4d 1a 03 0a 01 78 0c", "0b 10 4d 1a 03 0a 01 78 0c"},                             // known
        {"0b 1a 03 0a 01 78 10 4d 0c", "0b 10 4d 1a 03 0a 01 78 0c"},                             // in either order
        {"0b 10 05 1a 01 78 0c", "0b 10 05 1a 01 78 0c"},                                         // unknown
        {"0b 10 fe ff ff ff 0f 1a 01 78 0c", "0b 10 fe ff ff ff 0f 1a 01 78 0c"},                 // of a number beyond those of fields
        {"0b 10 4d 0c 0b 1a 01 78 0c", ""},                                                       // without payload, without type
        {"0b 10 4d 1a 03 0a 01 78 0c 0b 10 4d 1a 03 0a 01 79 0c", "0b 10 4d 1a 03 0a 01 79 0c"},  // twice: merged
    };
    for (auto& row : table) {
        auto set = parseFromData<TSTSet>(bytes(row.read), registry);
        EXPECT_EQ(hex(set->data()), row.written) << row.read;
        // The size is worked out apart from the writing, so both must agree for unknown items too.
        EXPECT_EQ(set->serializedSize(), set->data().size());
        auto read = make<TSTSet>();
        mergeTextForm(*read, messageTextForm(*set), registry);
        EXPECT_TRUE(read->isEqual(*set)) << messageTextForm(*set);
    }
    EXPECT_EQ(parseFromData<TSTSet>(bytes(table[0].read), registry)->getExtension(TSTItem::item())->name(), "x");
    // The data ends inside the group: the last tag is 0, where the end tag of field 1 would be 1 *
    // 8 + 4 = 12.
    EXPECT_EQ(raised([&] { parseFromData<TSTSet>(bytes("0b 10 4d"), registry); }), "NSParseErrorException: Last tag: 0 should be 12");
}

}  // namespace
}  // namespace dulm
