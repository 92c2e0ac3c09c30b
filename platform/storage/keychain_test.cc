/*
 * Checks adding, finding, updating and deleting keychain items, and what becomes of them when the
 * disk refuses writes or holds damaged files. Items are built by `item` and looked up through
 * `find`, which folds status and result into one value to compare. The tests also reach below the
 * interface, to the files `items`, `key`, `lock` and `reserve` in the keychain's folder, which
 * they spoil or block. All but the last run in a simulated world of their own; the last lets
 * several programs compete in the real one.
 */
#include "platform/storage/keychain.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cerrno>

#include "platform/dispatch/testing/world.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/testing/folder.h"
#include "platform/storage/testing/limits.h"

namespace dulm {
namespace {

// The same three attributes serve as a new item and as the query that finds it again; `more`
// carries the data, group, type or return flags that a test needs.
Dictionary item(const char* service, const char* account, Dictionary more = {}) {
    more.insert({{kSecClass, kSecClassGenericPassword}, {kSecAttrService, service}, {kSecAttrAccount, account}});
    return more;
}

// A failure comes back as its status number. An item that is there, but of which the query asked
// nothing back, gives null: `Value()` in the tests below means found, not missing.
Value find(Dictionary query) {
    Value found;
    const OSStatus status = SecItemCopyMatching(query, &found);
    return status ? Value(status) : found;
}

struct KeychainTest : testing::Test {
    SimulatedWorld world;
};

TEST_F(KeychainTest, MatchesEveryGivenAttribute) {
    EXPECT_EQ(find(item("s", "a")), Value(errSecItemNotFound));
    EXPECT_EQ(SecItemAdd(item("s", "a", {{kSecValueData, Data("1")}})), errSecSuccess);
    // Other data doesn't make another item: service and account are the same, so it is refused,
    // and the first data stays.
    EXPECT_EQ(SecItemAdd(item("s", "a", {{kSecValueData, Data("2")}})), errSecDuplicateItem);
    EXPECT_EQ(SecItemAdd(item("s", "b", {{kSecValueData, Data("2")}, {kSecAttrType, 7u}})), errSecSuccess);
    // Without class or attributes the query restricts nothing. With this limit the answer is an
    // array even for a single item, as the last line of the test shows.
    const Dictionary everything{{kSecReturnData, true}, {kSecMatchLimit, kSecMatchLimitAll}};
    EXPECT_EQ(find(everything), Value(Array{Data("1"), Data("2")}));
    // Both items have the service "s", but without a limit just one result comes back, and not in
    // an array.
    EXPECT_EQ(find({{kSecAttrService, "s"}, {kSecReturnData, true}}), Value(Data("1")));
    // Stored as an unsigned 7, asked for as a signed one: the numbers have to match by value.
    EXPECT_EQ(find({{kSecAttrType, 7}, {kSecReturnData, true}}), Value(Data("2")));
    // The item "b" exists, but with type 7; one attribute that differs is enough to miss it.
    EXPECT_EQ(find(item("s", "b", {{kSecAttrType, 8}})), Value(errSecItemNotFound));
    EXPECT_EQ(SecItemDelete(item("s", "a")), errSecSuccess);
    EXPECT_EQ(SecItemDelete(item("s", "a")), errSecItemNotFound);
    EXPECT_EQ(find(everything), Value(Array{Data("2")}));
}

TEST_F(KeychainTest, ANullAttributeNeverMeansAnything) {
    EXPECT_EQ(SecItemAdd(item("s", "a")), errSecSuccess);
    // If null counted as no restriction, the deletion below would take all items of the service
    // "s".
    const Dictionary noAccount{{kSecAttrService, "s"}, {kSecAttrAccount, Value()}};
    EXPECT_EQ(SecItemDelete(noAccount), errSecParam);
    EXPECT_EQ(SecItemUpdate(noAccount, {{kSecValueData, Data("x")}}), errSecParam);
    EXPECT_EQ(find(item("s", "a")), Value());
}

// Whoever puts the value it has read into the query changes the item only while that value still
// stands.
TEST_F(KeychainTest, UpdatesOnlyWhatIsStillAsItWasRead) {
    Value reference;
    EXPECT_EQ(SecItemAdd(item("s", "a", {{kSecAttrGeneric, Data("1")}, {kSecReturnPersistentRef, true}}), &reference), errSecSuccess);
    const Dictionary asRead = item("s", "a", {{kSecAttrGeneric, Data("1")}});
    EXPECT_EQ(SecItemUpdate(asRead, {{kSecAttrGeneric, Data("2")}}), errSecSuccess);
    // The generic attribute is "2" by now, so a query for "1" matches nothing and the late change
    // is lost rather than written over the other.
    EXPECT_EQ(SecItemUpdate(asRead, {{kSecAttrGeneric, Data("3")}}), errSecItemNotFound);
    // The reference given out when the item was added must still lead to it after its attributes
    // have changed.
    const Value found = find({{kSecValuePersistentRef, reference}, {kSecReturnAttributes, true}});
    EXPECT_EQ(found[kSecAttrGeneric], Value(Data("2")));
    EXPECT_EQ(found[kSecAttrAccessible], Value(kSecAttrAccessibleWhenUnlocked));
    EXPECT_EQ(SecItemAdd(item("s", "b")), errSecSuccess);
    // An update may not give an item the identity of another one.
    EXPECT_EQ(SecItemUpdate(item("s", "b"), {{kSecAttrAccount, "a"}}), errSecDuplicateItem);
}

TEST_F(KeychainTest, ProgramsShareOnlyTheirCommonGroups) {
    auto& mine = Keychain::keychain();
    mine.accessGroups = {"P.one", "P.common"};
    // Names no group, and must land in one that the other program below doesn't share.
    EXPECT_EQ(SecItemAdd(item("s", "own")), errSecSuccess);
    EXPECT_EQ(SecItemAdd(item("s", "shared", {{kSecAttrAccessGroup, "P.common"}})), errSecSuccess);
    EXPECT_EQ(SecItemAdd(item("s", "foreign", {{kSecAttrAccessGroup, "P.two"}})), errSecMissingEntitlement);
    EXPECT_EQ(SecItemUpdate(item("s", "own"), {{kSecAttrAccessGroup, "P.two"}}), errSecMissingEntitlement);
    Semaphore done;
    // The other program has a keychain object of its own, so it needs the same folder, copied into
    // the lambda, and its own groups.
    auto other = Process::launch(world.engine, "other", [&, folder = mine.folder] {
        Keychain::keychain().folder = folder;
        Keychain::keychain().accessGroups = {"P.two", "P.common"};
        EXPECT_EQ(find(item("s", "own")), Value(errSecItemNotFound));
        // The query fits both items of the service, but may delete just the one in the common
        // group. It still succeeds, and "own" has to survive, as the end of the test checks.
        EXPECT_EQ(SecItemDelete({{kSecAttrService, "s"}}), errSecSuccess);
        done.signal();
    });
    EXPECT_TRUE(done.wait(1s));
    EXPECT_EQ(find(item("s", "shared")), Value(errSecItemNotFound));
    EXPECT_EQ(find(item("s", "own")), Value());
}

// Neither the data nor the account name may show in any file of the folder, and nobody but the
// owner gets permissions on them.
TEST_F(KeychainTest, NothingIsReadableOnTheDisk) {
    EXPECT_EQ(SecItemAdd(item("s", "account@mail", {{kSecValueData, Data("secret token")}})), errSecSuccess);
    auto& files = NSFileManager::defaultManager();
    const std::string folder = Keychain::keychain().folder;
    for (auto& name : *files.list(folder)) {
        struct stat status;
        ASSERT_EQ(stat((folder + "/" + name).c_str(), &status), 0);
        EXPECT_EQ(status.st_mode & 0777, 0600u) << name;
        const std::string content = files.read(folder + "/" + name)->string();
        EXPECT_EQ(content.find("secret"), std::string::npos) << name;
        EXPECT_EQ(content.find("account"), std::string::npos) << name;
    }
}

TEST_F(KeychainTest, ADiskThatRefusesChangesNothingAndADamagedFileIsKept) {
    auto& files = NSFileManager::defaultManager();
    const std::string path = Keychain::keychain().folder + "/items";
    EXPECT_EQ(SecItemAdd(item("s", "a")), errSecSuccess);
    // From here each write fails as on a full disk, until the fault is taken away again.
    files.setWriteFault([](const std::string&) { return ENOSPC; });
    EXPECT_EQ(SecItemDelete(item("s", "a")), errSecIO);
    files.setWriteFault(nullptr);
    // The failed deletion must not linger in memory either: the item is still found.
    EXPECT_EQ(find(item("s", "a")), Value());

    std::string bytes = files.read(path)->string();
    // One flipped bit in the middle has to be noticed.
    bytes[bytes.size() / 2] ^= 1;
    world.expectComplaint("is damaged");
    ASSERT_TRUE(files.write(Data(bytes), path));
    // With the damaged file the keychain counts as empty and goes on working; the add below starts
    // a new one, while the damaged bytes are kept unchanged under another name.
    EXPECT_EQ(find(item("s", "a")), Value(errSecItemNotFound));
    EXPECT_EQ(SecItemAdd(item("s", "b")), errSecSuccess);
    EXPECT_EQ(files.read(path + ".damaged-1")->string(), bytes);
}

TEST_F(KeychainTest, CanBeReadWhereNothingCanBeWritten) {
    const std::string folder = Keychain::keychain().folder;
    EXPECT_EQ(SecItemAdd(item("s", "a")), errSecSuccess);
    // Reading has to work with a lock file that can't be written and also with none that could be
    // made. The lock is removed before the folder becomes read-only, which ends with each turn of
    // the loop.
    for (const bool hasLock : {true, false}) {
        if (!hasLock) std::filesystem::remove(folder + "/lock");
        const ReadOnlyFolder disk(folder);
        EXPECT_EQ(find(item("s", "a")), Value());
        EXPECT_EQ(SecItemAdd(item("s", "b")), errSecIO);
        EXPECT_EQ(find(item("s", "b")), Value(errSecItemNotFound));
    }
    const TemporaryFolder empty;
    const ReadOnlyFolder disk(empty.path);
    // This folder doesn't exist and can't be created: for reading that is an empty keychain, for
    // adding an error.
    Keychain::keychain().folder = empty.path + "/Keychain";
    EXPECT_EQ(find(item("s", "a")), Value(errSecItemNotFound));
    EXPECT_EQ(SecItemAdd(item("s", "a")), errSecIO);
}

// Without its key the old `items` can't be read. It is moved aside rather than overwritten, and
// the add that meets this succeeds with a fresh start.
TEST_F(KeychainTest, AnEmptyKeyIsSetAsideWithWhatItLocked) {
    auto& files = NSFileManager::defaultManager();
    const std::string folder = Keychain::keychain().folder;
    EXPECT_EQ(SecItemAdd(item("s", "a")), errSecSuccess);
    ASSERT_TRUE(files.write(Data(), folder + "/key"));
    world.expectComplaint("is damaged");
    EXPECT_EQ(SecItemAdd(item("s", "b")), errSecSuccess);
    EXPECT_EQ(find(item("s", "b")), Value());
    EXPECT_TRUE(files.exists(folder + "/items.damaged-1"));
}

TEST_F(KeychainTest, KeepsRoomForAllThatItHoldsAlsoAfterTheDiskWasAlmostFull) {
    auto& files = NSFileManager::defaultManager();
    const std::string folder = Keychain::keychain().folder;
    int tooLarge = 10;
    // Refuses the first ten writes of `reserve` and no other file; the counter falls only for that
    // path. The add must succeed regardless and leave a reserve behind.
    files.setWriteFault([&](const std::string& path) { return path.ends_with("/reserve") && tooLarge-- > 0 ? ENOSPC : 0; });
    EXPECT_EQ(SecItemAdd(item("s", "a")), errSecSuccess);
    ASSERT_TRUE(files.exists(folder + "/reserve"));
    EXPECT_EQ(SecItemAdd(item("s", "b", {{kSecValueData, Data(randomBytes(50'000))}})), errSecSuccess);
    // The reserve has to grow along with the items, here by 50,000 bytes of data, or it would be
    // too small for rewriting them.
    EXPECT_GT(files.attributes(folder + "/reserve")->size, files.attributes(folder + "/items")->size);
}

// Three programs raise one counter 30 times each without a lock of their own, so it must end at
// 90. If two read 41, both try to write 42: one succeeds, the other's query for 41 matches
// nothing, and it reads again.
TEST(KeychainPrograms, CountTogetherWithoutLosingOne) {
    constexpr int programs = 3, rounds = 30;
    RealWorld world;
    const std::string folder = Keychain::keychain().folder;
    Semaphore ended;
    auto count = [&] {
        Keychain::keychain().folder = folder;
        Keychain::keychain().accessGroups = {"P.common"};
        for (int done = 0; done < rounds;) {
            // Gives the counter's data, or a status number as long as nobody has added it; then
            // the count starts at 1.
            const Value now = find({{kSecReturnData, true}});
            const std::string next = std::to_string(now.getIf<Data>() ? std::stoi(now.getIf<Data>()->string()) + 1 : 1);
            // The value read is the condition of the update. At the start several may try to add,
            // but the duplicate is refused and that program takes another round.
            const OSStatus status = now.getIf<Data>() ? SecItemUpdate({{kSecValueData, now}}, {{kSecValueData, Data(next)}})
                                                      : SecItemAdd(item("s", "counter", {{kSecValueData, Data(next)}}));
            // A lost race adds 0, so the loop ends after 30 successes, not after 30 attempts.
            done += status == errSecSuccess;
        }
        ended.signal();
    };
    std::vector<std::unique_ptr<Process>> running;
    for (int i = 0; i < programs; ++i) running.push_back(Process::launch(world.engine, "program", count));
    for (int i = 0; i < programs; ++i) ASSERT_TRUE(ended.wait(60s));
    Keychain::keychain().accessGroups = {"P.common"};
    EXPECT_EQ(find({{kSecReturnData, true}}), Value(Data(std::to_string(programs * rounds))));
}

}  // namespace
}  // namespace dulm
