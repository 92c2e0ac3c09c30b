/*
 * Checks two promises to data from other versions. Archived app keys are read back from either
 * layout through the decoder that allowAppKeysInArchives registers, and a data bundle value keeps
 * an enum number it can't name.
 */
#include <gtest/gtest.h>

#include "messages/link/app_key.h"
#include "messages/link/data_bundle.proto.h"
#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

TEST(AppKey, ComesOutOfArchivesOldAndNew) {
    SimulatedWorld world;
    struct Former : NSObject, NSCoding {
        void encodeWithCoder(NSKeyedArchiver& coder) const override {
            coder.encodeObject("com.x", "packageName");
            coder.encodeObject("ab", "signatureDigest");
        }
        // The archive records this name instead of Former, which leads the unarchiver to the
        // decoder registered for BXEAppKey. The two keys encoded above are those the decoder looks
        // for.
        std::string classNameForCoder() const override { return "BXEAppKey"; }
    };
    allowAppKeysInArchives();
    const auto key = appKeyProto("com.x", "ab");
    for (const Value& archived : {Value(key), Value(make<Former>())}) {
        auto back = NSKeyedUnarchiver::unarchivedObject(*NSKeyedArchiver::archivedData(archived));
        ASSERT_TRUE(back) << back.error().description();
        auto read = back->object<BFZAppKeyProto>();
        ASSERT_TRUE(read);
        EXPECT_TRUE(read->isEqual(*key));
        EXPECT_EQ(hash(*read), hash(*key));
        EXPECT_EQ(description(*read), "com.x");
    }
}

// A type that this program doesn't know yet reads as the first one, and is passed on as it came.
TEST(DataBundle, KeepsTypesOfTheFuture) {
    // 08 is field 1 as a varint, and 10 is its value, 16.
    const Data wire("\x08\x10", 2);
    auto value = parseFromData<BFZDataBundle_Field_TypedValue>(wire);
    EXPECT_EQ(value->type(), BFZDataBundle_Field_TypedValue_Type::ByteArray);
    EXPECT_EQ(value->data(), wire);
}

}  // namespace
}  // namespace dulm
