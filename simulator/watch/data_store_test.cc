#include "simulator/watch/data_store.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/testing/folder.h"

namespace dulm::watch {
namespace {

/// Whatever is in its files, a watch can be switched on: then it is as if it had been reset.
TEST(DataStore, FindsAgainWhatItKnewUnlessThatIsDamaged) {
    using Damage = void (*)(std::string & file);
    const std::map<std::string, Damage> damages{{"as it was", nullptr},
                                                {"empty", [](auto& file) { file.clear(); }},
                                                {"nonsense", [](auto& file) { file = "nonsense"; }},
                                                {"half", [](auto& file) { file.resize(file.size() / 2); }},
                                                {"one letter", [](auto& file) { file.at(file.find("product_name")) = 'x'; }}};
    for (const auto& [name, damage] : damages) {
        SCOPED_TRACE(name);
        SimulatedWorld world;
        TemporaryFolder folder;
        const auto switchOn = [&] { return make<DataStore>(make<Watch>("watch"), folder.path); };
        const auto before = switchOn();
        const std::string path = before->address("a");
        before->write("a", Data("1"), {{"0", Data("picture")}});
        before->remember("b", "2");
        if (damage) {
            const std::string items = folder.path + "/Items";
            std::string file = NSFileManager::defaultManager().read(items)->string();
            damage(file);
            ASSERT_TRUE(NSFileManager::defaultManager().write(Data(file), items));
        }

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
