/*
 * Checks bundles from both sides: what is built or converted is read back through the public
 * readers and compared as text lines or single values. The conversion tests show which kind of
 * field each dictionary entry turns into and which entries vanish. For images, a fake source holds
 * the handlers back until the test delivers them, which makes the moment of completion visible.
 * The last test takes a reply apart again.
 */
#include "watch_link/messages/data_bundle.h"

#include <gtest/gtest.h>

#include "foundation/config/service_locator.h"
#include "platform/dispatch/testing/world.h"
#include "watch_link/data/data_item.h"
#include "watch_link/messages/images.h"

namespace dulm {
namespace {

using Util = BXRDataBundleUtil;
using Lines = std::vector<std::string>;

TEST(DataBundle, FindsTheFirstFieldOfAName) {
    auto bundle = make<BFZDataBundle>();
    // Two fields share a name but differ in type, so the text "x" can only come from the first.
    // Reading happens on a bundle parsed back from bytes, which puts serialization under test too.
    bundle->setFieldArray({Util::buildStringFieldWithName("a", "x"), Util::buildIntFieldWithName("a", 5)});
    const auto read = dataBundleFromData(bundle->data());
    ASSERT_TRUE(read);
    EXPECT_EQ(Util::extractFieldFromDataBundle(*read, "a")->valueString(), "x");
    EXPECT_EQ(Util::indexOfFieldName("a", *read), 0);
    EXPECT_EQ(Util::indexOfFieldName("b", *read), Util::notFound);
    EXPECT_EQ(valueInBundle(*read, "b")->valueString(), "");
    EXPECT_EQ(dataBundleFromData(Data("\xff\xff\xff")), nullptr);
}

TEST(DataBundle, DescribesItsFields) {
    auto null = make<BFZDataBundle_Field>();
    null->setName("n");
    // Gets a type but no value, as the description of a NullValue does not read one.
    null->typedValue()->setType(BFZDataBundle_Field_TypedValue_Type::NullValue);
    auto bundle = make<BFZDataBundle>();
    bundle->setFieldArray({Util::buildBooleanFieldWithName("b", true), Util::buildIntFieldWithName("i", -3),
                           Util::buildFloatFieldWithName("f", 2.5f), Util::buildLongFieldWithName("l", 5'000'000'000), null});
    // The long number does not fit into 32 bits and the int is negative, so a wrong width or a
    // lost sign would show in these lines.
    EXPECT_EQ(bxr_descriptionArray(*bundle), (Lines{"b: YES", "i: -3", "f: 2.500000", "l: 5000000000", "n: NULL"}));
}

TEST(DataBundle, KeepsTheKindsOfADictionary) {
    BXRDataItemInternal::Ref item = make<BXRDataItemInternal>("dulm://n/app/x");
    const Dictionary dictionary{{"a double", 2.5},
                                {"a float", 2.5f},
                                {"a long", BXRDictionaryItemLong::longWithValue(5'000'000'000)},
                                {"a plain yes", true},
                                {"a yes", BXRDictionaryItemBool::boolWithValue(true)},
                                {"bytes", Data("left out")},
                                {"inner", Dictionary{{"text", "t"}}},
                                {"list", Array{Dictionary{{"text", "t"}}}}};
    const auto bundle = Util::buildDataBundleFromDictionary(dictionary, *item, {});
    const auto lines = bxr_descriptionArray(*bundle);
    // Eight entries go in and seven fields come out: raw bytes match no branch of the conversion
    // and are left out.
    ASSERT_EQ(lines.size(), 7u);
    EXPECT_EQ(Lines(lines.begin(), lines.begin() + 5),
              (Lines{"a double: 2", "a float: 2.500000", "a long: 5000000000", "a plain yes: 1", "a yes: YES"}));
    EXPECT_EQ(stringValue(*dataBundleFields(*fieldForFieldName(*bundle, "inner"))[0]), "t");
    // A list element is a typed value and not a field, so its fields are reached through value()
    // directly.
    const auto element = valueInBundle(*bundle, "list")->valueArrayListArray()[0];
    EXPECT_EQ(stringValue(*element->value()->valueDataBundleArray()[0]), "t");
}

/// Delivers one small picture for every address when the test says so.
struct Images : BXRBundleImages {
    std::vector<std::function<void(const Result<std::shared_ptr<UIImage>>&)>> waiting;
    bool fetchImageURL(const std::string& url, std::function<void(const Result<std::shared_ptr<UIImage>>&)> handler) override {
        // Refuses without keeping the handler, so no answer follows for this address.
        if (url == "refused") return false;
        waiting.push_back(std::move(handler));
        return true;
    }
    std::optional<std::string> pathOfImageNamed(const std::string&) override { return std::nullopt; }
    void deliver() {
        // The list is emptied before the handlers run. A handler that starts another fetch would
        // add to the new list, not to the one being walked.
        for (auto& handler : std::exchange(waiting, {})) handler(make<UIImage>(std::make_shared<Bitmap>(2, 2)));
    }
};

TEST(DataBundle, WaitsForEveryImage) {
    SimulatedWorld world;
    const auto images = std::make_shared<Images>();
    struct Module : ServiceModule {
        explicit Module(std::shared_ptr<Images> i) : images(std::move(i)) {}
        void configure() override { bindObject<BXRBundleImages>(images); }
        std::shared_ptr<Images> images;
    };
    // The conversion asks the service locator for its image source, so the fake has to be bound
    // before the first convert.
    BXRServiceLocator::sharedInstance().configureWithModules({make<Module>(images)});

    std::vector<BXRDataItemInternal::Ref> answers;
    auto convert = [&](Dictionary urls) {
        Util::buildDataItemFromDictionary({{"assets_by_url", std::move(urls)}}, "dulm://n/app/x",
                                          [&](auto& item) { answers.push_back(item); });
    };
    convert({{"first", "u1"}, {"second", "u2"}});
    // Both fetches have begun and neither has answered, so the handler must not have run yet.
    EXPECT_TRUE(answers.empty());
    images->deliver();
    ASSERT_EQ(answers.size(), 1u);
    ASSERT_TRUE(answers[0]);
    EXPECT_EQ(answers[0]->assets().size(), 2u);
    // The numbers are asset indices, given out while the bundle is built. "second" has index 1,
    // which is why its asset is found under the key "1" below.
    EXPECT_EQ(bxr_descriptionArray(*answers[0]->dataBundle()), (Lines{"first: 0", "second: 1"}));
    EXPECT_EQ(BXRDataItemUtils::extractAssetFromDataItem(*answers[0], "second"), answers[0]->assetForKey("1"));
    EXPECT_EQ(BXRDataItemUtils::extractAssetFromDataItem(*answers[0], "third"), nullptr);

    // Both answers arrive, but they fill one entry of the map by address: 1 loaded against 2 asked
    // for, hence null.
    convert({{"same", "u1"}, {"again", "u1"}});
    images->deliver();
    convert({{"no", "refused"}});
    Util::buildDataItemFromDictionary({}, "dulm://n/app/x", [&](auto& item) { answers.push_back(item); });
    // One null each for the repeated address, the refused fetch and the empty dictionary. A
    // handler called twice would make this list longer.
    EXPECT_EQ(std::vector(answers.begin() + 1, answers.end()), (std::vector<BXRDataItemInternal::Ref>(3)));
}

TEST(DataBundle, AnswersCalls) {
    const auto reply = Util::responseForInvocationId("17", false);
    ASSERT_EQ(reply->fieldArray().size(), 2u);
    EXPECT_EQ(valueInBundle(*reply, Util::invocationIdField)->valueString(), "17");
    const auto result = dataBundleFields(*fieldForFieldName(*reply, Util::resultField));
    // No result data was given, so the success field stands alone in the nested result.
    ASSERT_EQ(result.size(), 1u);
    EXPECT_EQ(result[0]->name(), Util::successfulField);
    EXPECT_FALSE(boolValue(*result[0]));
}

}  // namespace
}  // namespace dulm
