/*
 * Builds small Mach-O images as strings and checks which identifier comes out, in memory and from
 * a file. The cases cover both word sizes and byte orders, fat files, and images that are cut
 * short or lie about their commands.
 */
#include "feedback/crash/dump/module_identifier.h"

#include <gtest/gtest.h>

#include <fstream>

#include "feedback/crash/testing/made_up_image.h"
#include "platform/storage/testing/folder.h"
#include "platform/system/security.h"

namespace dulm::quemba_shunwick {
namespace {

const std::string someUuid = "0123456789abcdef";

std::string identifierIn(const ImageSource& source, uint32_t cpuType, uint32_t subtype = anyCpuSubtype) {
    const auto bytes = ModuleIdentifier(source, cpuType, subtype).identifier();
    return bytes ? std::string(bytes->begin(), bytes->end()) : "none";
}

std::string identifierOf(const std::string& image, uint32_t cpuType = cpuTypeArm64, uint32_t subtype = anyCpuSubtype) {
    return identifierIn(ImageInMemory({reinterpret_cast<const uint8_t*>(image.data()), image.size()}), cpuType, subtype);
}

TEST(ModuleIdentifier, IsTheUuidOrTheDigestOfTheSectionsInEveryLayout) {
    const std::string code(5000, 'c');
    for (const bool is64Bit : {true, false}) {
        for (const bool isBigEndian : {false, true}) {
            MadeUpImage image{.is64Bit = is64Bit, .isBigEndian = isBigEndian};
            // Only two sections count: the 5000 bytes at 1024, which need two chunks, and the 4 at
            // 1024 + 5000 = 6024. The others have file offset 0, are zero-filled, or lie past the
            // end.
            image.segment("__TEXT", 0, 0, {{16, 0}, {5000, 1024}, {4, 1024, 0x80000001}, {9, 90000}}).segment("__DATA", 0, 0, {{4, 6024}});
            EXPECT_EQ(identifierOf(image.bytes(1024) + code + "data", image.cpuType()), md5(code + "data"));
            EXPECT_EQ(identifierOf(image.uuid(someUuid).bytes(1024) + code + "data", image.cpuType()), someUuid);
            EXPECT_EQ(identifierOf(image.bytes(), cpuTypeAmd64), "none");
            EXPECT_EQ(identifierOf(image.bytes(), image.cpuType(), 1), "none");
        }
    }
}

TEST(ModuleIdentifier, FindsTheSliceOfAFatFile) {
    const MadeUpImage fat{.isBigEndian = true};
    const auto entry = [&](uint32_t cpu, uint32_t offset) {
        // The size and alignment stay 0, so a slice has to be found by its offset alone.
        return fat.number(cpu) + fat.number(0) + fat.number(offset) + std::string(8, 0);
    };
    std::string bytes = fat.number(0xCAFEBABE) + fat.number(2) + entry(12, 4096) + entry(cpuTypeArm64, 16384);
    bytes.resize(4096);
    // Padded so that the next slice begins at 16384; its section's offset 512 is relative to that.
    bytes += MadeUpImage{.is64Bit = false}.uuid(someUuid).bytes(16384 - 4096);
    bytes += MadeUpImage().segment("__TEXT", 0, 0, {{4, 512}}).bytes(512) + "code";
    const TemporaryFolder folder;
    const std::string path = folder.path + "/fat";
    // The stream is a temporary, so the file is complete before the next statement reads it.
    std::ofstream(path) << bytes;

    EXPECT_EQ(identifierIn(ImageFile(path.c_str()), cpuTypeArm64), md5("code"));
    EXPECT_EQ(identifierIn(ImageFile(path.c_str()), 12), someUuid);
    EXPECT_EQ(identifierIn(ImageFile(path.c_str()), cpuTypeAmd64), "none");
    EXPECT_EQ(identifierIn(ImageFile("no such file"), cpuTypeArm64), "none");
}

TEST(ModuleIdentifier, StopsWhereAnImageIsDamaged) {
    const std::string whole = MadeUpImage().add(0x77, "12345678").uuid(someUuid).bytes();
    // The UUID command comes last, so every shorter copy lacks part of it. From 32 bytes on the
    // 64-bit header is whole, and the digest of no sections takes over.
    for (size_t size = 0; size < whole.size(); ++size) EXPECT_EQ(identifierOf(whole.substr(0, size)), size < 32 ? "none" : md5("")) << size;

    // Claims 4294967295 commands, the first with size 0 instead of 16. A walker that believed this
    // would stay on the spot for all of them.
    const std::string endless = std::string(whole).replace(16, 4, "\xff\xff\xff\xff").replace(36, 1, 1, '\0');
    const ImageInMemory source({reinterpret_cast<const uint8_t*>(endless.data()), endless.size()});
    EXPECT_FALSE(LoadCommandWalker(source, cpuTypeArm64).next());
}

}  // namespace
}  // namespace dulm::quemba_shunwick
