#pragma once
#include <array>
#include <optional>
#include <string_view>

namespace dulm::quemba_shunwick {

/// Up to 64 texts by key in one plain block of bytes, which can still be read after a crash. Of keys and values the first 255 bytes count.
class FixedStringTable {
public:
    using Text = std::array<char, 256>;
    struct Entry {
        Text key, value;
        bool isUsed() const { return key[0] != '\0'; }
    };

    /// No value removes the key. An empty key is ignored, and so is a new one when the table is full.
    void set(std::string_view key, std::optional<std::string_view> value);
    void remove(std::string_view key);
    const char* get(std::string_view key) const;  // null: none
    const std::array<Entry, 64>& entries() const { return entries_; }

private:
    std::optional<size_t> find(std::string_view key) const;
    std::array<Entry, 64> entries_{};
};

}  // namespace dulm::quemba_shunwick
