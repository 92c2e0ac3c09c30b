#pragma once
#include <bitset>
#include <mutex>
#include <set>
#include <unordered_map>

#include "platform/location/location.h"

namespace dulm {

/// What only one person's things bear, and the search for all of it in one pass: as it is, escaped, in base64 wherever it begins there, and
/// numbers as messages write them.
class Marks {
public:
    struct Mark {
        std::string owner, name;  // "Ada", "the address"
    };

    /// Long enough not to come by chance: six bytes.
    void add(const std::string& owner, const std::string& name, const std::string& text);
    void add(const std::string& owner, const std::string& name, CLLocationCoordinate2D place);

    const std::list<Mark>& all() const { return all_; }
    struct Found {
        const Mark* mark;
        size_t at;
    };
    std::vector<Found> in(std::string_view text) const;

private:
    static uint32_t beginningOf(const char* text);
    static size_t bitOf(uint32_t beginning) { return beginning * 2654435761U >> 16; }
    void addForm(const Mark& mark, const std::string& form, bool isNumber = false);
    void addText(const Mark& mark, const std::string& text);

    struct Form {
        std::string text;
        const Mark* mark;
        bool isNumber;  // which the end of a longer one isn't
    };
    mutable std::mutex mutex_;  // guards what follows: some are added while others are looked for
    std::list<Mark> all_;
    std::unordered_map<uint32_t, std::vector<Form>> forms_;  // by their first four bytes
    std::bitset<1 << 16> beginnings_;                        // tells in no time that nothing begins here
};

/// The same text as the inside of a longer one in base64, whose letters depend on where it begins.
std::vector<std::string> waysInBase64(std::string_view text);

}  // namespace dulm
