#pragma once
#include "location_reporting/runtime/description.h"
#include "platform/storage/keyed_archive.h"

namespace dulm {

/// What the location library collects, caches and uploads. A record never changes, so any thread may share it, and it compares by value. It
/// is made by its class's `create`, which logs and gives null for bad values; `decode` goes the same way, so an archive can't bring a
/// record that couldn't have been made.
class ULRRecord : public NSObject, public NSCoding {};

/// Lets records come out of this process's archives. The caches see to it; harmless a second time.
void ULRRegisterArchivedRecords();

/// Records of which no two are equal, in the order in which they came. That order doesn't count when sets are compared.
template <class T>
class ULRSet {
public:
    using Member = std::shared_ptr<T>;
    ULRSet() = default;
    ULRSet(std::initializer_list<Member> members) {
        for (auto& member : members) insert(member);
    }

    /// The inverse of `array`. What isn't a T is left out.
    static ULRSet fromArray(const Value& array) {
        ULRSet set;
        if (auto* members = array.getIf<Array>())
            for (auto& member : *members) set.insert(member.object<T>());
        return set;
    }
    Array array() const { return Array(begin(), end()); }

    void insert(Member member) {  // null, as from a `create` that refused, adds nothing
        if (member && !contains(member)) members_.push_back(std::move(member));
    }
    void erase(const Member& member) {
        std::erase_if(members_, [member](auto& one) { return dulm::equal(one, member); });
    }
    bool contains(const Member& member) const {
        return std::any_of(begin(), end(), [&](auto& one) { return dulm::equal(one, member); });
    }
    auto begin() const { return members_.begin(); }
    auto end() const { return members_.end(); }
    size_t size() const { return members_.size(); }
    bool empty() const { return members_.empty(); }

    size_t hash() const { return size(); }
    friend bool operator==(const ULRSet& a, const ULRSet& b) {
        return a.size() == b.size() && std::all_of(a.begin(), a.end(), [&](auto& one) { return b.contains(one); });
    }

private:
    std::vector<Member> members_;
};

template <class T>
std::string ulrDescription(const ULRSet<T>& set) {
    return ulrSetDescription(set.array());
}

/// The sum of the parts' hashes; what is absent counts 0.
template <class... Parts>
size_t ULRHashOf(const Parts&... parts) {
    return (Value(parts).hash() + ...);
}

/// A number as part of a hash: without its fraction; 0 when it is negative or no number, the largest when it is too large.
inline size_t ULRWholePart(double number) { return number > 0 ? Number(number).uint64() : 0; }

/// None when the field is absent or of another type.
template <class T>
std::optional<T> ULRDecodeOptional(NSKeyedUnarchiver& coder, const std::string& key) {
    const Value value = coder.decodeObject(key);
    if constexpr (std::is_integral_v<T>)
        return value.getIf<Number>() ? std::optional(T(value.int64())) : std::nullopt;
    else
        return value.getIf<T>() ? std::optional(*value.getIf<T>()) : std::nullopt;
}

/// What a table calls a value of an enumeration; none for one that it lacks.
template <class Enum, size_t count>
std::optional<std::string> ULRTextFor(const std::pair<Enum, const char*> (&texts)[count], Enum value) {
    for (auto& [known, text] : texts)
        if (known == value) return text;
    return std::nullopt;
}

}  // namespace dulm
