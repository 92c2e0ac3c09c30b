/*
 * Builds the default opcode table at compile time and checks tables for use with a given address
 * cache. Validate passes both halves of each opcode to ValidateHalf, then looks for instructions
 * that lack an opcode with a free size. It goes on after a fault, so one call can log several.
 */
#include "net/vcdiff/code_table.h"

#include "net/runtime/logging.h"

namespace net::vcdiff {
namespace {

constexpr uint8_t kDefaultLargestMode = 8;

// The order of the put calls fixes the opcode numbers, so reordering them would change how deltas
// are read. The loops before the last one end at 1 + 18 + 9 * 16 + 6 * 12 + 3 * 4 = 247 opcodes,
// and the last adds 9 to fill all 256.
constexpr VCDiffCodeTable MakeDefaultCodeTable() {
    VCDiffCodeTable table;
    int opcode = 0;
    auto put = [&](uint8_t type1, int size1, int mode1, uint8_t type2 = kNoop, int size2 = 0, int mode2 = 0) {
        table.type1[opcode] = type1, table.size1[opcode] = uint8_t(size1), table.mode1[opcode] = uint8_t(mode1);
        table.type2[opcode] = type2, table.size2[opcode] = uint8_t(size2), table.mode2[opcode] = uint8_t(mode2);
        ++opcode;
    };
    put(kRun, 0, 0);
    for (int size = 0; size <= 17; ++size) put(kAdd, size, 0);
    for (int mode = 0; mode <= kDefaultLargestMode; ++mode) {
        put(kCopy, 0, mode);
        for (int size = 4; size <= 18; ++size) put(kCopy, size, mode);
    }
    for (int mode = 0; mode <= kDefaultLargestMode; ++mode) {
        // From mode 6 on, only copy size 4 is paired, which takes 4 opcodes per mode rather than
        // 12.
        const int longest_copy = mode < 6 ? 6 : 4;
        for (int add = 1; add <= 4; ++add) {
            for (int copy = 4; copy <= longest_copy; ++copy) put(kAdd, add, 0, kCopy, copy, mode);
        }
    }
    for (int mode = 0; mode <= kDefaultLargestMode; ++mode) put(kCopy, 4, mode, kAdd, 1, 0);
    return table;
}

bool ValidateHalf(int opcode, const char* half, uint8_t type, uint8_t size, uint8_t mode, uint8_t largest_mode) {
    const std::string beginning = "VCDiff: Bad code table; opcode " + std::to_string(opcode) + " has ";
    bool valid = true;
    auto fault = [&](const std::string& what) {
        LogError(beginning + what);
        valid = false;
    };
    if (type > kCopy) fault(std::string("invalid ") + half + " instruction type " + std::to_string(type));
    if (mode > largest_mode) fault(std::string("invalid ") + half + " mode " + std::to_string(mode));
    if (type == kNoop && size) fault(std::string(half) + " instruction NOOP with nonzero size " + std::to_string(size));
    if (type != kCopy && mode) fault(std::string("non-COPY ") + half + " instruction with nonzero mode " + std::to_string(mode));
    return valid;
}

}  // namespace

// With constinit the table needs no run-time initialization, so code that runs during static
// initialization can use it.
constinit const VCDiffCodeTable kDefaultCodeTable = MakeDefaultCodeTable();

std::string VCDiffInstructionName(uint8_t type) {
    static constexpr const char* names[] = {"NOOP", "ADD", "RUN", "COPY"};
    if (type <= kCopy) return names[type];
    LogError("Unexpected instruction type " + std::to_string(type));
    return "";
}

bool VCDiffCodeTable::Validate(uint8_t largest_mode) const {
    bool valid = true;
    // Any size must be expressible, for each type and mode: type + mode tells them apart, as only COPY has modes.
    std::array<bool, 512> takes_any_size{};
    for (int opcode = 0; opcode < 256; ++opcode) {
        valid &= ValidateHalf(opcode, "first", type1[opcode], size1[opcode], mode1[opcode], largest_mode);
        valid &= ValidateHalf(opcode, "second", type2[opcode], size2[opcode], mode2[opcode], largest_mode);
        // An opcode with a second instruction doesn't count, because it can't express the first
        // alone. Even invalid bytes stay inside the array: 255 + 255 = 510.
        if (size1[opcode] == 0 && type2[opcode] == kNoop) takes_any_size[type1[opcode] + mode1[opcode]] = true;
    }
    // ADD is at 1, RUN at 2 and COPY with mode m at 3 + m; NOOP at 0 needs no opcode.
    for (int i = kAdd; i <= kCopy + largest_mode; ++i) {
        if (takes_any_size[i]) continue;
        LogError("VCDiff: Bad code table; there is no opcode for inst " +
                 (i < kCopy ? VCDiffInstructionName(uint8_t(i)) + ", size 0,  mode 0" : "COPY, size 0, mode " + std::to_string(i - kCopy)));
        valid = false;
    }
    return valid;
}

}  // namespace net::vcdiff
