#include "platform/base/format.h"

#include <cstdio>
#include <cstdlib>

namespace dulm {

std::string describe(const Value& value) { return value.description(); }

std::string FormatArgument::asText() const {
    switch (kind_) {
        case Nothing:
            return "(null)";
        case Signed:
            return std::to_string(integer_);
        case Unsigned:
            return std::to_string(uint64_t(integer_));
        case Real:
            return Number(real_).description();
        case Text:
            return text_;
        case Object:
            break;
    }
    if (object_) return object_->description();
    char address[32];
    std::snprintf(address, sizeof address, "0x%llx", static_cast<unsigned long long>(integer_));
    return address;
}

int64_t FormatArgument::asSigned() const {
    return kind_ == Real ? Number(real_).int64() : kind_ == Text ? std::atoll(text_.c_str()) : integer_;
}
uint64_t FormatArgument::asUnsigned() const {
    const int64_t value = asSigned();
    return kind_ == Signed && !wide_ ? uint32_t(value) : uint64_t(value);
}
double FormatArgument::asReal() const {
    return kind_ == Real       ? real_
           : kind_ == Text     ? std::atof(text_.c_str())
           : kind_ == Unsigned ? double(uint64_t(integer_))
                               : double(integer_);
}

namespace {

template <class T>
std::string print(const std::string& specification, T value) {
    char small[64];
    const int size = std::snprintf(small, sizeof small, specification.c_str(), value);
    if (size < int(sizeof small)) return small;
    std::string large(size_t(size) + 1, '\0');
    std::snprintf(large.data(), large.size(), specification.c_str(), value);
    large.pop_back();
    return large;
}

constexpr int widest = 100000;  // a format from outside can't ask for memory without end

}  // namespace

std::string formatWith(std::string_view pattern, std::span<const FormatArgument> arguments) {
    static const FormatArgument missing(nullptr);
    std::string result;
    size_t next = 0;
    size_t at = 0;
    auto take = [&](size_t index) -> const FormatArgument& { return index < arguments.size() ? arguments[index] : missing; };
    auto digits = [&] {
        int number = 0;
        while (at < pattern.size() && pattern[at] >= '0' && pattern[at] <= '9')
            number = std::min(number * 10 + (pattern[at++] - '0'), widest);
        return number;
    };
    auto size = [&](std::string& specification) {  // a width or precision
        if (at < pattern.size() && pattern[at] == '*') {
            ++at;
            const int64_t given = take(next++).asSigned();
            specification += std::to_string(std::clamp<int64_t>(given, -widest, widest));
        } else if (at < pattern.size() && pattern[at] >= '0' && pattern[at] <= '9') {
            specification += std::to_string(digits());
        }
    };

    while (at < pattern.size()) {
        const size_t percent = pattern.find('%', at);
        result += pattern.substr(at, percent - at);
        if (percent == std::string_view::npos) break;
        at = percent + 1;
        if (at == pattern.size()) {
            result += '%';
            break;
        }
        if (pattern[at] == '%') {
            result += '%';
            ++at;
            continue;
        }
        std::optional<size_t> position;
        const size_t start = at;
        if (const int number = digits(); number > 0 && at < pattern.size() && pattern[at] == '$') {
            position = size_t(number) - 1;
            ++at;
        } else {
            at = start;
        }
        std::string specification = "%";
        while (at < pattern.size() && std::string_view("-+ #0'").find(pattern[at]) != std::string_view::npos)
            specification += pattern[at++];
        size(specification);
        if (at < pattern.size() && pattern[at] == '.') {
            specification += pattern[at++];
            size(specification);
        }
        while (at < pattern.size() && std::string_view("hlqjztL").find(pattern[at]) != std::string_view::npos) ++at;
        if (at == pattern.size()) break;
        const char conversion = pattern[at++];
        const FormatArgument& argument = take(position ? *position : next++);
        switch (conversion) {
            case 'd':
            case 'i':
                result += print(specification + "lld", static_cast<long long>(argument.asSigned()));
                break;
            case 'D':
            case 'u':
            case 'U':
                result += print(specification + "llu", static_cast<unsigned long long>(argument.asUnsigned()));
                break;
            case 'x':
            case 'X':
            case 'o':
                result += print(specification + "ll" + conversion, static_cast<unsigned long long>(argument.asUnsigned()));
                break;
            case 'f':
            case 'F':
            case 'e':
            case 'E':
            case 'g':
            case 'G':
            case 'a':
            case 'A':
                result += print(specification + conversion, argument.asReal());
                break;
            case 'c':
            case 'C':
                result += print(specification + "c", int(argument.asSigned()));
                break;
            case 'p':
                result += print("%#llx", static_cast<unsigned long long>(argument.asSigned()));
                break;
            case '@':
            case 's':
            case 'S':
                result += print(specification + "s", argument.asText().c_str());
                break;
            default:
                result += pattern.substr(percent, at - percent);
        }
    }
    return result;
}

}  // namespace dulm
