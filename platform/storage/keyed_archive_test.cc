/*
 * Sends values and objects through an archive and back, and feeds the reader archives that are
 * wrong or too deep. Good archives mostly come from the archiver itself; the bad ones are put
 * together by hand as property lists, since the archiver wouldn't write them. `Leaf`, registered
 * before each test under a current and an older name, is the class that can be archived.
 */
#include "platform/storage/keyed_archive.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/storage/property_list.h"

namespace dulm {
namespace {

// A chain through `next`, so one object can hold others to any depth.
struct Leaf : NSObject, NSCoding {
    explicit Leaf(std::string n, std::shared_ptr<Leaf> after = nullptr) : name(std::move(n)), next(std::move(after)) {}
    explicit Leaf(NSKeyedUnarchiver& coder) : name(coder.decodeObject("name").string()), next(coder.decodeObject<Leaf>("next")) {
        // Lets a test see what becomes of an exception thrown while an object is read.
        if (name == "bad") throw NSException(NSException::parseError, "I am bad");
    }
    void encodeWithCoder(NSKeyedArchiver& coder) const override {
        coder.encodeObject(name, "name");
        coder.encodeObject(next, "next");
    }
    std::string name;
    std::shared_ptr<Leaf> next;
};
// Has no `encodeWithCoder`, so the archiver must refuse it.
struct Stranger : NSObject {};

class KeyedArchive : public testing::Test {
protected:
    void SetUp() override { NSKeyedUnarchiver::setClass<Leaf>({"Leaf", "OldLeaf"}); }
    std::string errorOf(const Data& data) {
        auto value = NSKeyedUnarchiver::unarchivedObject(data);
        return value ? "none" : value.error().localizedDescription();
    }
    SimulatedWorld world;
};

TEST_F(KeyedArchive, BringsBackValuesAndObjectsOnce) {
    auto leaf = make<Leaf>("leaf");
    // Picks what is easily lost: a number too large for a signed one, a null, and keys that look
    // like the archive's own marks.
    const Dictionary values{{"number", UINT64_MAX}, {"flag", true}, {"null", Value()},
                            {"data", Data("x")},    {"$object", 7}, {"$null", Array{Value(), 1.5}}};
    Dictionary root = values;
    root["objects"] = Array{leaf, leaf, make<Leaf>("other")};
    auto read = NSKeyedUnarchiver::unarchivedObject(*NSKeyedArchiver::archivedData(root));
    ASSERT_TRUE(read) << read.error().description();
    for (auto& [key, value] : values) EXPECT_EQ((*read)[key], value) << key;
    auto& objects = *(*read)["objects"].getIf<Array>();
    EXPECT_EQ(objects[0].object<Leaf>()->name, "leaf");
    // The leaf was given twice and must come back as one object, not as two equal ones.
    EXPECT_EQ(objects[0], objects[1]);
    EXPECT_EQ(objects[2].object<Leaf>()->name, "other");
}

TEST_F(KeyedArchive, ReadsOldNamesAndRefusesUnknownOnes) {
    // Written by hand, because the archiver would put down the current class name.
    const auto archive = [](const char* name) {
        return *propertyListFromValue(Dictionary{{"$top", Dictionary{{"root", Dictionary{{"$object", 0}}}}},
                                                 {"$objects", Array{Dictionary{{"$class", name}, {"name", "n"}}}}});
    };
    EXPECT_EQ(NSKeyedUnarchiver::unarchivedObject(archive("OldLeaf"))->object<Leaf>()->name, "n");
    EXPECT_EQ(errorOf(archive("Node")), "The archive can’t be read: the class “Node” isn’t known");
    // Writing this leaf works; its constructor throws only when it is read.
    EXPECT_EQ(errorOf(*NSKeyedArchiver::archivedData(make<Leaf>("bad"))),
              "The archive can’t be read: Leaf says NSParseErrorException: I am bad");
}

TEST_F(KeyedArchive, RefusesWhatMakesNoSense) {
    // Refers to the first object. Below that one is missing, then a mere text, then a leaf whose
    // `next` is itself.
    const Dictionary self{{"$object", 0}};
    for (const Value& bad :
         {Value(Dictionary{}), Value(Array{}), Value(Dictionary{{"$top", Dictionary{{"root", self}}}, {"$objects", Array{}}}),
          Value(Dictionary{{"$top", Dictionary{{"root", self}}}, {"$objects", Array{"text"}}}),
          Value(Dictionary{{"$top", Dictionary{{"root", self}}}, {"$objects", Array{Dictionary{{"$class", "Leaf"}, {"next", self}}}}})})
        EXPECT_NE(errorOf(*propertyListFromValue(bad)), "none") << bad.description();
    EXPECT_NE(errorOf(Data("rubbish")), "none");
    EXPECT_FALSE(NSKeyedArchiver::archivedData(Array{make<Stranger>()}));
    auto chain = make<Leaf>("end");
    // Far beyond the 512 levels allowed.
    for (int i = 0; i < 100'000; ++i) chain = make<Leaf>("", chain);
    EXPECT_FALSE(NSKeyedArchiver::archivedData(chain));  // rather than an overflow of the stack
    while (chain) chain = std::exchange(chain->next, nullptr);

    Array objects;  // neither they nor the arrays in them are many, but together
    for (int i = 1; i <= 3; ++i) {
        // The first object leads to the second and that to the third, each through 200 arrays. The
        // property list is only some 200 levels deep and passes, but the reader's count goes on
        // from object to object: 202 levels at the second, 403 at the third, and 513 inside its
        // arrays. So it stops before it gets to the fourth object, which doesn't exist.
        Value next = Dictionary{{"$object", i}};
        for (int level = 0; level < 200; ++level) next = Array{next};
        objects.push_back(Dictionary{{"$class", "Leaf"}, {"next", next}});
    }
    EXPECT_EQ(errorOf(*propertyListFromValue(Dictionary{{"$top", Dictionary{{"root", self}}}, {"$objects", objects}})),
              "The archive can’t be read: nested too deeply");
}

TEST_F(KeyedArchive, KeepsSeveralValuesAtTheTop) {
    NSKeyedArchiver archiver;
    archiver.encodeObject(1, "one");
    archiver.encodeObject(make<Leaf>("leaf"), "leaf");
    NSKeyedUnarchiver unarchiver(*archiver.finishEncoding());
    EXPECT_EQ(unarchiver.decodeObject("one"), Value(1));
    EXPECT_EQ(unarchiver.decodeObject<Leaf>("leaf")->name, "leaf");
    // A key that isn't there gives null and leaves no error; `containsValue` tells it from a null
    // that was stored.
    EXPECT_TRUE(unarchiver.decodeObject("two").isNull());
    EXPECT_FALSE(unarchiver.containsValue("two"));
    EXPECT_FALSE(unarchiver.error());
}

}  // namespace
}  // namespace dulm
