#pragma once
#include <algorithm>
#include <string>
#include <vector>

#include "feedback/crash/dump/task_source.h"

namespace dulm::quemba_shunwick {

/// The bytes of a thin Mach-O image, command by command.
struct MadeUpImage {
    struct Section {
        uint64_t size;
        uint32_t offset, flags = 0;
    };
    bool is64Bit = true, isBigEndian = false;
    uint32_t fileType = 6;
    std::vector<std::string> commands;

    uint32_t cpuType() const { return is64Bit ? uint32_t(cpuTypeArm64) : 12; }
    std::string number(uint64_t value, size_t size = 4) const {
        std::string bytes(reinterpret_cast<const char*>(&value), size);
        if (isBigEndian) std::reverse(bytes.begin(), bytes.end());
        return bytes;
    }
    std::string address(uint64_t value) const { return number(value, is64Bit ? 8 : 4); }

    MadeUpImage& add(uint32_t type, const std::string& rest) {
        commands.push_back(number(type) + number(8 + rest.size()) + rest);
        return *this;
    }
    MadeUpImage& uuid(const std::string& sixteenBytes) { return add(0x1B, sixteenBytes); }
    MadeUpImage& libraryVersion(uint32_t version) { return add(0xD, number(24) + number(0) + number(version) + number(0)); }
    MadeUpImage& segment(std::string name, uint64_t at, uint64_t size, const std::vector<Section>& sections = {}) {
        name.resize(16);
        std::string rest = name + address(at) + address(size) + address(0) + address(size) + number(7) + number(5);
        rest += number(sections.size()) + number(0);
        for (const Section& section : sections) {
            rest += name + name + address(0) + address(section.size) + number(section.offset) + std::string(12, '\0');
            rest += number(section.flags) + std::string(is64Bit ? 12 : 8, '\0');
        }
        return add(is64Bit ? 0x19 : 1, rest);
    }

    std::string bytes(size_t paddedTo = 0) const {
        std::string all = number(is64Bit ? 0xFEEDFACF : 0xFEEDFACE) + number(cpuType()) + number(0) + number(fileType);
        all += number(commands.size()) + std::string(is64Bit ? 12 : 8, '\0');
        for (const std::string& command : commands) all += command;
        all.resize(std::max(all.size(), paddedTo));
        return all;
    }
};

}  // namespace dulm::quemba_shunwick
