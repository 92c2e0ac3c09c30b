/*
 * Damages the files of a closed cache at random and checks that it can still be opened and used.
 * For each seed a cache is filled and closed, single bytes of its files are overwritten, and now
 * and then a file is cut short. The cache is then opened and used twice, emptied, and tried with a
 * fresh entry. Bodies are remembered by key, to be compared with what is read later. Lost entries
 * and read errors are accepted, bodies of another size are not.
 */
#include <gtest/gtest.h>

#include <random>

#include "net/disk_cache/blockfile/block_file_backend.h"
#include "net/disk_cache/testing/cache_world.h"
#include "net/runtime/files/directory_enumerator.h"

namespace net {
namespace {

/// A cache whose files can be tampered with while it is closed.
struct DamagedCacheWorld : CacheWorld {
    // A minstd_rand seeded with 0 acts as if seeded with 1, so adding 1 keeps seeds 0 and 1 apart.
    explicit DamagedCacheWorld(uint64_t seed, const BlockFileOptions& options = {})
        : CacheWorld({CacheType::kHttp, {}, 8 << 20}, BlockFileCacheMaker(options), seed), random(uint32_t(seed + 1)) {
        SetLogListener([](const std::string&) {});  // there is much to say
    }
    ~DamagedCacheWorld() { SetLogListener(nullptr); }

    size_t Chance(size_t one_of) { return random() / 7 % one_of; }

    std::vector<FilePath> Files() const {
        std::vector<FilePath> paths;
        DirectoryEnumerator entries(files.Path("cache"), false, DirectoryEnumerator::kFiles);
        for (FilePath path = entries.Next(); !path.empty(); path = entries.Next()) paths.push_back(path);
        // A directory is listed in no fixed order; sorting lets a seed pick its files in a
        // repeatable way.
        std::sort(paths.begin(), paths.end());
        return paths;
    }

    /// Bodies of all sizes under keys of all sizes.
    void Fill() {
        for (int i = 0; i < 40; i++) {
            // Keys 0, 10, 20 and 30 have over 1000 characters, too many for a record, which holds
            // 927. The others have 6 to 197; from i = 32 (162 characters) the record takes two
            // blocks.
            const std::string key = std::to_string(i) + std::string(i % 10 == 0 ? 1000 : i * 5, 'k');
            const auto entry = Create(key);
            ASSERT_TRUE(entry);
            // From nothing to 30,420 bytes; from i = 29 (16,820 bytes) a body is too large for
            // four blocks of 4096.
            bodies[key] = std::string(size_t(i) * size_t(i) * 20, char('a' + i % 26));
            ASSERT_EQ(Write(*entry, 0, 0, "headers"), 7);
            ASSERT_EQ(Write(*entry, 1, 0, bodies[key]), int(bodies[key].size()));
        }
        const auto sparse = Create("sparse");
        WriteSparse(*sparse, 1'000'000, std::string(100'000, 's'));
    }

    /// Whatever has become of the cache, it can be used. The number of bytes that are wrong in the bodies that it still gives.
    size_t UseEverything() {
        size_t wrong = 0;
        for (const auto& [key, body] : bodies) {
            const auto entry = Open(key);
            if (!entry) continue;
            const std::string found = Read(*entry, 1);
            if (found.starts_with("ERR_")) continue;
            EXPECT_EQ(found.size(), body.size()) << key.substr(0, 10);
            for (size_t i = 0; i < std::min(found.size(), body.size()); i++) wrong += found[i] != body[i];
        }
        if (const auto sparse = Open("sparse")) {
            ReadSparse(*sparse, 1'000'000, 200'000);
            WriteSparse(*sparse, 1'100'000, "more");
        }
        const auto iterator = cache->CreateIterator();
        for (int i = 0; Next(*iterator); i++) EXPECT_LT(i, 1000) << "it goes round";
        for (const auto& [key, body] : bodies)
            if (Chance(3) == 0) Doom(key);
        for (int i = 0; i < 20; i++)
            if (const auto entry = Create("new" + std::to_string(i))) Write(*entry, int(Chance(3)), 0, std::string(Chance(30'000), 'n'));
        return wrong;
    }

    std::minstd_rand random;
    std::map<std::string, std::string> bodies;
};

TEST(DamagedFiles, NeverHurtTheProgramNorMuchElse) {
    for (int seed = 0; seed < dulm::seeds(60); seed++) {
        SCOPED_TRACE(seed);
        DamagedCacheWorld world{uint64_t(seed)};
        world.Fill();
        world.cache.reset();
        const size_t changes = 1 + world.Chance(2) * world.Chance(20);
        for (size_t i = 0; i < changes; i++) {
            const auto paths = world.Files();
            File file(paths[world.Chance(paths.size())], FileFlagOpen | FileFlagRead | FileFlagWrite);
            const auto length = size_t(file.GetLength());
            if (world.Chance(50) == 0) file.SetLength(int64_t(world.Chance(length + 1)));
            // 400 bytes cover the index's header of 368 and its first 8 slots; 12,000 go past a
            // block file's header of 8192 into its first cells.
            const size_t header = std::min<size_t>(length, world.Chance(2) ? 400 : 12'000);  // most of what matters
            const char byte = char(world.Chance(2) ? world.random() >> 9 : world.Chance(2) * 255);
            file.Write(int64_t(world.Chance(2) ? world.Chance(header) : world.Chance(length)), &byte, 1);
        }
        world.OpenCache();
        const size_t wrong = world.UseEverything();
        // A change writes one byte, so more wrong bytes than changes would mean that the damage
        // had spread.
        EXPECT_LE(wrong, changes);
        world.ReopenCache();
        world.UseEverything();
        EXPECT_EQ(Await(world, [&](auto callback) { return world.cache->DoomAllEntries(callback); }), OK);
        const auto entry = world.Create("fresh");
        ASSERT_TRUE(entry);
        EXPECT_EQ(world.Write(*entry, 1, 0, "fresh"), 5);
        EXPECT_EQ(world.Read(*entry, 1), "fresh");
    }
}

}  // namespace
}  // namespace net
