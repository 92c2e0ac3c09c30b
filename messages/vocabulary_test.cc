/*
 * Checks all message tables against bytes built independently of the runtime's reader and writer.
 * everyFieldOf, occurrence and payload call each other to spell out a message from its descriptor;
 * the tests parse the result and expect the same bytes back, with nothing left unknown. Further
 * tests pin down defaults, exact bytes for particular messages, extension registries and the limit
 * on nesting.
 */
#include <gtest/gtest.h>

#include "message_runtime/extension.h"
#include "message_runtime/generated_message.h"
#include "message_runtime/testing/bytes.h"
#include "message_runtime/wire.h"
#include "messages/actions/reservation.proto.h"
#include "messages/all_files.h"
#include "messages/annotations/message_set.proto.h"
#include "messages/authentication/authenticator.proto.h"
#include "messages/authentication/standard_dat_scope.proto.h"
#include "messages/context/audio_state.proto.h"
#include "messages/context/context_fence.proto.h"
#include "messages/context/context_model.proto.h"
#include "messages/interaction_log/searchbox_stats.proto.h"
#include "messages/maps/directions_common.proto.h"
#include "messages/maps/directions_constants.proto.h"
#include "messages/maps/spotlight_description.proto.h"
#include "messages/search_results/weather_result.proto.h"
#include "messages/speech/audio.proto.h"
#include "messages/speech/synthesizer.proto.h"
#include "messages/speech/w6.proto.h"

namespace dulm {
namespace {

// Every message and extension is tried with bytes that are made from its table alone, not by the code that reads them.

class Wire {
public:
    std::string text;
    // Puts out seven bits at a time, lowest first, with the top bit set on every byte but the
    // last: 300 becomes ac 02.
    void varint(uint64_t value) {
        for (; value >= 0x80; value >>= 7) text += char(value | 0x80);
        text += char(value);
    }
    // The low three bits hold the wire type and the rest the number: field 5 with wire type 2
    // gives 2a.
    void tag(uint64_t number, uint64_t wireType) { varint(number << 3 | wireType); }
    void sized(std::string_view bytes) {
        varint(bytes.size());
        text += bytes;
    }
};

std::string everyFieldOf(const PBDescriptor& message, int depth);

/// What stands behind the tag.
std::string payload(const PBValueDescriptor& field, int depth) {
    Wire wire;
    switch (wireTypeOf(field.type)) {
        case PBWireVarint:
            // An enum gets the last number of its own table, so that the value is a known one and
            // doesn't end up in the unknown fields. The cast keeps a negative number to 32 bits,
            // hence five bytes: -1 is ff ff ff ff 0f.
            wire.varint(field.enumDescriptor() ? uint32_t(field.enumDescriptor()->values.back().number) : 1);
            break;
        case PBWireFixed32:
            wire.text = "\1\2\3\4";
            break;
        case PBWireFixed64:
            wire.text = "\1\2\3\4\5\6\7\x08";
            break;
        case PBWireStartGroup:
            // A group has no length in front. Its end is marked by a second tag with the same
            // number, so field 1 runs from 0b to 0c.
            wire.text = everyFieldOf(*field.msgClass(), depth);
            wire.tag(field.number, PBWireEndGroup);
            break;
        default:
            // The word serves for strings and for raw bytes alike, being valid UTF-8.
            wire.sized(field.msgClass() ? everyFieldOf(*field.msgClass(), depth) : "some");
    }
    return wire.text;
}

std::string occurrence(const PBValueDescriptor& field, int depth) {
    Wire wire;
    // A message set wraps each extension in a group of field 1. Inside, field 2 (10) holds the
    // extension's number and field 3 (1a) the message with its length; 0c closes the group.
    if (field.flags & PBFieldMessageSetItem) {
        wire.text = "\x0b\x10";  // an item and its type
        wire.varint(field.number);
        return wire.text + "\x1a" + payload(field, depth) + "\x0c";
    }
    wire.tag(field.number, field.wireType());
    // A packable field has one tag and one length around two values, so field 5 holding 1 twice is
    // 2a 02 01 01. Other repeated fields have the tag and the value written out twice, which shows
    // that the elements are collected and not replaced.
    if (field.isPackable())
        wire.sized(payload(field, depth) + payload(field, depth));
    else
        wire.text += payload(field, depth);
    return field.isRepeated() && !field.isPackable() ? wire.text + wire.text : wire.text;
}

// Each level of messages lowers the depth by one, and at 0 fields that are messages are left out.
// Without this a message that contains itself would never end. Starting from 2 gives the message,
// its submessages and theirs. Fields come in table order, and the tests that compare bytes rely on
// the writer keeping to it.
std::string everyFieldOf(const PBDescriptor& message, int depth) {
    std::string all;
    for (auto& field : message.fields)
        if (depth > 0 || !field.isMessage()) all += occurrence(field, depth - 1);
    return all;
}

// Without a registry, extensions aren't recognised, but their bytes are kept. Bytes that can't be
// read raise an NSException.
std::shared_ptr<PBGeneratedMessage> parsed(const PBDescriptor& descriptor, const std::string& bytes,
                                           const PBExtensionRegistry* registry = nullptr) {
    auto message = PBGeneratedMessage::newMessage(descriptor);
    message->mergeFromData(Data(bytes), registry);
    return message;
}

TEST(Vocabulary, EveryFieldOfEveryMessageIsReadAndWritten) {
    size_t messages = 0;
    for (auto* file : allMessageFiles())
        for (auto* descriptor : file->messages) {
            ++messages;
            const std::string bytes = everyFieldOf(*descriptor, 2);
            const auto message = parsed(*descriptor, bytes);
            EXPECT_EQ(message->unknownFields(), nullptr) << descriptor->name;
            EXPECT_EQ(message->data(), Data(bytes)) << descriptor->name;
            for (auto& field : descriptor->fields) EXPECT_TRUE(message->hasField(field)) << descriptor->name << " " << field.name;
        }
    // The loops would pass on an empty list too, so this makes sure that the tables are really
    // there.
    EXPECT_GT(messages, 1300u);
}

TEST(Vocabulary, EveryExtensionIsKnownToItsFileAndPassesThroughElsewhere) {
    for (auto* file : allMessageFiles())
        for (auto* extension : file->extensions) {
            // Depth 1 fills an extension's message and one level of messages below it.
            const std::string bytes = occurrence(*extension, 1);
            const auto known = parsed(*extension->containingType, bytes, file->extensionRegistry());
            EXPECT_TRUE(known->hasExtension(*extension)) << extension->name;
            EXPECT_EQ(known->unknownFields(), nullptr) << extension->name;
            EXPECT_EQ(known->data(), Data(bytes)) << extension->name;

            // The same bytes without a registry: the extension is not found, yet writing the
            // message must lose nothing.
            const auto unknown = parsed(*extension->containingType, bytes);
            EXPECT_FALSE(unknown->hasExtension(*extension)) << extension->name;
            EXPECT_EQ(unknown->data(), Data(bytes)) << extension->name;
        }
}

TEST(Vocabulary, NoClassIsDefinedTwice) {
    std::set<std::string> names;
    for (auto* file : allMessageFiles())
        for (auto* descriptor : file->messages) EXPECT_TRUE(names.insert(descriptor->name).second) << descriptor->name;
}

TEST(Vocabulary, AnUnsetEnumReadsAsDeclaredOrElseAsItsFirstValue) {
    EXPECT_EQ(make<messages::TtsServiceRequest>()->audioEncoding(), messages::TtsServiceRequest_Encoding::Mp3);
    EXPECT_EQ(make<KRTPSpotlightDescription>()->clientType(), KRTPSpotlightDescription_ClientType::ClientDesktop);
    // Enums without a 0, or with another value before it.
    EXPECT_EQ(make<OBRReservation>()->type(), OBRReservation_Type::HotelCheckin);
    EXPECT_EQ(make<WLKNDTransitOptions>()->timeAnchoring(), WLKNDTransitTimeAnchoring::TransitServerDefinedTime);
    EXPECT_EQ(make<LOGSBSearchboxStats>()->searchMethod(), LOGSBSearchboxStats_SearchMethod::Abandonment);
    EXPECT_EQ(make<messages::DataAccessTokenLoggingParams>()->usage(), messages::DataAccessTokenLoggingParams_Usage::Unspecified);
    EXPECT_EQ(make<messages::FocusedIntent>()->subject(), messages::FocusedIntent_FocusSubject::UnknownSubject);
}

TEST(Vocabulary, ServicesGetTheBytesTheyExpect) {
    auto end = make<messages::W6Request>();
    end->setEndOfData(true);
    EXPECT_EQ(hex(end->data()), "18 01");

    auto sound = make<messages::W6Request>();
    sound->getExtension(messages::W6AudioData::audioData())->setAudio(bytes("aabb"));
    // The first four bytes are the tag of extension 293101 with wire type 2. Then come its length,
    // 4, and in it field 1 with the two bytes of sound.
    EXPECT_EQ(hex(sound->data()), "ea 8e 8f 01 04 0a 02 aa bb");

    auto scope = make<messages::StandardDatScopeProto>();
    scope->setApiScopeCodeArray({1, 2, 300});
    // The three codes share one tag, 2a for field 5, and one length. It is 4 and not 3, since 300
    // takes two bytes.
    EXPECT_EQ(hex(scope->data()), "2a 04 01 02 ac 02");

    auto weather = make<messages::FocusedIntent>();
    weather->setSubject(messages::FocusedIntent_FocusSubject::UnknownSubject);
    // The subject is -1, written as 32 bits in five bytes and not sign-extended to ten.
    EXPECT_EQ(hex(weather->data()), "08 ff ff ff ff 0f");

    auto set = make<PBMMessageSet>();
    set->getExtension(KRTPSpotlightDescription::messageSetExtension())->setDisplayName("x");
    // 0b and 0c enclose the item. bb f3 9f 11 is the extension's number, 36174267, and 1a 03 opens
    // its message of three bytes: field 10, length 1, the letter x.
    EXPECT_EQ(hex(set->data()), "0b 10 bb f3 9f 11 1a 03 52 01 78 0c");
}

TEST(Vocabulary, AFileKnowsTheExtensionsOfWhatItImports) {
    auto context = make<messages::Context>();
    context->data_p()->getExtension(messages::AudioState::data_p())->setMusicState(messages::AudioState_MusicState::MusicActive);
    // The registry is that of the fence's file, while the extension belongs to AudioState. If it
    // weren't included, the extension would stay unknown and the music state set above wouldn't be
    // read back.
    const auto read = parseFromData<messages::Context>(context->data(), messages::ContextFenceRoot::extensionRegistry());
    EXPECT_EQ(read->data_p()->getExtension(messages::AudioState::data_p())->musicState(), messages::AudioState_MusicState::MusicActive);
}

TEST(Vocabulary, MessagesThatNestThemselvesAreReadSoDeepAndNoFurther) {
    // Builds from the inside out: each turn wraps what is there in another tag and length. For
    // field 1, depth 1 gives 0a 00 and depth 2 gives 0a 02 0a 00.
    auto nested = [](const PBValueDescriptor& field, int depth) {
        std::string bytes;
        for (; depth > 0; --depth) {
            Wire wire;
            wire.tag(field.number, PBWireLengthDelimited);
            wire.sized(bytes);
            bytes = wire.text;
        }
        return bytes;
    };
    std::set<std::string> tried;
    for (auto* file : allMessageFiles())
        for (auto* descriptor : file->messages)
            for (auto& field : descriptor->fields)
                if (field.msgClass() == descriptor) {
                    EXPECT_EQ(parsed(*descriptor, nested(field, 60))->data(), Data(nested(field, 60))) << descriptor->name;
                    // The limit lies somewhere from 60 to 1000 levels. Deeper input has to end in
                    // an exception, not in an exhausted stack.
                    EXPECT_THROW(parsed(*descriptor, nested(field, 1000)), NSException) << descriptor->name;
                    tried.insert(descriptor->name);
                }
    // Shows that the search above did find messages to try.
    EXPECT_TRUE(tried.count("ContextFence") && tried.count("ViewNode"));
}

}  // namespace
}  // namespace dulm
