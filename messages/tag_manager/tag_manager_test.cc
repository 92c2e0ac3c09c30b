// Where the tag manager's copy of the runtime behaves otherwise than the common one.
#include <gtest/gtest.h>

#include "message_runtime/tag_manager_copy.h"
#include "message_runtime/testing/bytes.h"
#include "message_runtime/text_form.h"
#include "messages/schema/descriptor.proto.h"
#include "messages/schema/mkvt_descriptor.proto.h"
#include "messages/tag_manager/descriptor.proto.h"
#include "messages/tag_manager/mkvt_descriptor.proto.h"

namespace dulm {
namespace {

// The two families write the same bytes and text but are distinct classes, so comparing gives
// false, and merging or using the other family's extension raises an exception.
TEST(TagManagerCopy, SameBytesAndTextButNoMixing) {
    auto common = make<PBFieldDescriptorProto>();
    auto copy = make<TAGPBFieldDescriptorProto>();
    common->setName("ä");
    copy->setName("ä");
    EXPECT_EQ(copy->data(), common->data());
    EXPECT_EQ(messageTextForm(*copy), messageTextForm(*common));
    EXPECT_FALSE(copy->isEqual(*common));
    EXPECT_EQ(raised([&] { copy->mergeFrom(*common); }),
              "NSInvalidArgumentException: Classes must match TAGPBFieldDescriptorProto != PBFieldDescriptorProto");
    EXPECT_EQ(raised([&] { make<TAGPBFileOptions>()->getExtension(PBMkvtDescriptorRoot::mkvtFileOptions()); }),
              "NSInvalidArgumentException: Extension PBMkvtDescriptorRoot_mkvtFileOptions used on wrong class (TAGPBFileOptions instead of "
              "PBFileOptions)");
    EXPECT_TRUE(make<TAGPBFileOptions>()->getExtension(TAGPBMkvtDescriptorRoot::mkvtFileOptions())->camelcaseOutputFilename());

    // Its schema is of an older version.
    common->setJsonName("x");
    // The common class writes its JSON name as field 10. The copy has no such field and keeps it
    // among the unknown ones.
    EXPECT_TRUE(parseFromData<TAGPBFieldDescriptorProto>(common->data())->unknownFields()->hasField(10));
}

TEST(TagManagerCopy, ArraysTakeNull) {
    auto file = make<TAGPBFileDescriptorProto>();
    file->messageTypeArray().add(nullptr);
    // 22 is field 4 with a length, and 00 is that length: a null element is written as an empty
    // message. Below, a real but empty message and a null therefore give the same two bytes each.
    EXPECT_EQ(hex(file->data()), "22 00");
    EXPECT_TRUE(file->isInitialized());
    EXPECT_EQ(messageTextForm(*file), "message_type {\n}\n");
    EXPECT_TRUE(copyOf(*file)->isEqual(*file));
    file->setMessageTypeArray({make<TAGPBDescriptorProto>()});
    file->messageTypeArray().add(nullptr);
    EXPECT_EQ(hex(file->data()), "22 00 22 00");
    EXPECT_EQ(raised([&] { make<TAGPBMutableArray>()->at<int32_t>(0); }),
              "TAGPBArrayTypeMismatchException: array value type mismatch (expected 'TAGPBArrayValueTypeInt32')");
}

TEST(TagManagerCopy, TextsLoseTheirByteOrderMark) {
    // Field 1 holds four bytes: the mark ef bb bf and the letter a. The mark is dropped on
    // reading, so writing gives length 1 instead of 4.
    auto message = parseFromData<TAGPBOneofDescriptorProto>(bytes("0a 04 ef bb bf 61"));
    EXPECT_EQ(message->name(), "a");
    EXPECT_EQ(hex(message->data()), "0a 01 61");
    // c3 opens a two-byte UTF-8 character, but 28 can't continue it. Such a text reads as empty,
    // and parsing still succeeds.
    EXPECT_EQ(parseFromData<TAGPBOneofDescriptorProto>(bytes("0a 02 c3 28"))->name(), "");
}

TEST(TagManagerCopy, GoesIntoAStream) {
    auto message = make<TAGPBOneofDescriptorProto>();
    // The length 10000 takes two varint bytes, so with its tag the whole message is 10003 bytes
    // long.
    message->setName(std::string(10000, 'x'));
    auto stream = NSOutputStream::toMemory();
    message->writeToOutputStream(*stream);
    EXPECT_EQ(stream->data(), message->data());
}

}  // namespace
}  // namespace dulm
