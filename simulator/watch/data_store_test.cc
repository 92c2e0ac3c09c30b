#include "simulator/watch/data_store.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/storage/property_list.h"
#include "platform/storage/testing/folder.h"

namespace dulm::watch {
namespace {

/// Whatever is in its files, a watch can be switched on: then it is as if it had been reset.
TEST(DataStore, FindsAgainWhatItKnewUnlessThatIsDamaged) {
    const Data item("no message");
    const auto inPlaceOfItems = [&](const char* whose) {
        return *propertyListFromValue(Dictionary{{whose, Dictionary{{"dulm://watch/a", item}}}});
    };
    const std::optional<Data> damages[] = {
        std::nullopt, Data(), Data("nonsense"), *propertyListFromValue(Array{"text"}), inPlaceOfItems("own"), inPlaceOfItems("phones")};
    for (const auto& damage : damages) {
        SCOPED_TRACE(damage ? damage->string() : "as it was");
        SimulatedWorld world;
        TemporaryFolder folder;
        const auto switchOn = [&] { return make<DataStore>(make<Watch>("watch"), folder.path); };
        const auto before = switchOn();
        const std::string path = before->address("a");
        before->write("a", Data("1"), {{"0", Data("picture")}});
        before->remember("b", "2");
        ASSERT_TRUE(!damage || NSFileManager::defaultManager().write(*damage, folder.path + "/Items.plist"));

        const auto after = switchOn();
        EXPECT_TRUE(after->ownItems().contains(after->address("settings/home_info")));
        EXPECT_EQ(after->ownItems().contains(path), !damage);
        EXPECT_EQ(after->assets().size(), damage ? 0 : 1);
        EXPECT_EQ(after->remembered("b"), damage ? Value() : Value("2"));
        EXPECT_TRUE(damage || after->ownItems().at(path) == before->ownItems().at(path));
    }
}

}  // namespace
}  // namespace dulm::watch
