/*
 * Gives numbers, errors and values of unknown kind their conversions, descriptions, equality and
 * hashes. A conversion looks at what the Value holds: a Number answers for itself, text goes
 * through the readers of text.h, and other kinds give 0, false or "". Descriptions descend through
 * arrays, dictionaries and underlying errors. Equality and hash belong together, as equal values
 * must hash alike: whoever changes one has to look at the other.
 */
#include "platform/base/value.h"

#include <cstdio>
#include <cstdlib>

#include "platform/base/text.h"

namespace dulm {

// Number

static double clampTo(double value, double least, double most) { return value < least ? least : value > most ? most : value; }

int64_t Number::int64() const {
    if (isInteger()) return integer_;
    if (std::isnan(real_)) return 0;
    // The first literal rounds to 2^63, just past the range, and 9223372036854774784 is the
    // largest double below it. Casting a real that doesn't fit is undefined, so the limits apply
    // before the cast.
    return real_ >= 9223372036854775807.0 ? INT64_MAX : int64_t(clampTo(real_, -9223372036854775808.0, 9223372036854774784.0));
}

uint64_t Number::uint64() const {
    if (isInteger()) return uint64_t(integer_);
    if (std::isnan(real_)) return 0;
    // Goes through int64, as casting a real of -1 or less to an unsigned type is undefined: -1.5
    // becomes -1 and then 2^64 - 1.
    if (real_ < 0) return uint64_t(int64());
    return real_ >= 18446744073709551615.0 ? UINT64_MAX : uint64_t(real_);
}

/// The shortest text that reads back as the same number.
static std::string shortest(double value, int mostDigits, bool single) {
    char text[40];
    // Adds digits until the text reads back as the value: 0.1 needs one, 120 needs two and gives
    // "1.2e+02", which is rewritten below as "120". Nine digits suffice for a float and 17 for a
    // double. NaN equals nothing and runs to the limit.
    for (int digits = 1; digits <= mostDigits; ++digits) {
        std::snprintf(text, sizeof text, "%.*g", digits, value);
        if (single ? std::strtof(text, nullptr) == float(value) : std::strtod(text, nullptr) == value) break;
    }
    if (std::abs(value) < 1e17 && std::strstr(text, "e+")) std::snprintf(text, sizeof text, "%.0f", value);  // "10", not "1e+01"
    return text;
}

std::string Number::description() const {
    switch (kind_) {
        case Boolean:
        case Signed:
            return std::to_string(integer_);
        case Unsigned:
            return std::to_string(uint64_t(integer_));
        case Float:
            return shortest(real_, 9, true);
        case Double:
            break;
    }
    return shortest(real_, 17, false);
}

bool operator==(const Number& a, const Number& b) {
    if (a.isInteger() && b.isInteger()) {
        // An unsigned number is kept by its bits, so a negative integer_ means a value above
        // INT64_MAX. Without this, 2^64 - 1 would equal -1.
        const bool aHuge = a.kind_ == Number::Unsigned && a.integer_ < 0, bHuge = b.kind_ == Number::Unsigned && b.integer_ < 0;
        return aHuge == bHuge && a.integer_ == b.integer_;
    }
    return a.real() == b.real();
}

bool operator<(const Number& a, const Number& b) {
    if (a.isInteger() && b.isInteger()) {
        const bool aHuge = a.kind_ == Number::Unsigned && a.integer_ < 0, bHuge = b.kind_ == Number::Unsigned && b.integer_ < 0;
        // If just one is huge, it is the larger. Two huge ones keep their order as signed bits:
        // 2^63 is INT64_MIN and 2^64 - 1 is -1.
        return aHuge != bHuge ? bHuge : a.integer_ < b.integer_;
    }
    return a.real() < b.real();
}

// 2 and 2.0 are equal, so both hash as a double. Big integers that round to the same double merely
// collide.
size_t Number::hash() const { return std::hash<double>()(real()); }

// NSError

struct NSError::Body {
    std::string domain;
    int64_t code;
    Dictionary userInfo;
};

NSError::NSError(std::string domain, int64_t code, Dictionary userInfo)
    : body_(std::make_shared<Body>(Body{std::move(domain), code, std::move(userInfo)})) {}

const std::string& NSError::domain() const {
    // The result is a reference, so an error without a body needs an empty text that outlives the
    // call.
    static const std::string none;
    return body_ ? body_->domain : none;
}
int64_t NSError::code() const { return body_ ? body_->code : 0; }
const Dictionary& NSError::userInfo() const {
    static const Dictionary none;
    return body_ ? body_->userInfo : none;
}

std::string NSError::localizedDescription() const {
    auto given = userInfo().find(localizedDescriptionKey);
    if (given != userInfo().end()) return given->second.string();
    return "The operation couldn’t be completed. (" + domain() + " error " + std::to_string(code()) + ".)";
}

std::string NSError::description() const {
    if (!body_) return "(null)";
    const auto found = userInfo().find(underlyingErrorKey);
    // Anything but an NSError under this key is left out. The call below repeats this for the next
    // error down the chain.
    const auto* below = found == userInfo().end() ? nullptr : found->second.getIf<NSError>();
    return "Error Domain=" + domain() + " Code=" + std::to_string(code()) + " \"" + localizedDescription() + "\"" +
           (below ? " (" + below->description() + ")" : "");
}

bool operator==(const NSError& a, const NSError& b) {
    // Copies share their body, and two empty errors both have none, so the pointers settle these
    // cases. The checks of a and b keep an empty error apart from one with domain "" and code 0.
    return a.body_ == b.body_ || (a && b && a.domain() == b.domain() && a.code() == b.code() && a.userInfo() == b.userInfo());
}

// Value

int64_t Value::int64() const {
    if (auto* number = getIf<Number>()) return number->int64();
    if (auto* text = getIf<std::string>()) return integerFromText(*text);
    return 0;
}

double Value::real() const {
    if (auto* number = getIf<Number>()) return number->real();
    if (auto* text = getIf<std::string>()) return realFromText(*text);
    return 0;
}

bool Value::boolean() const {
    if (auto* number = getIf<Number>()) return number->boolean();
    if (auto* text = getIf<std::string>()) return booleanFromText(*text);
    return false;
}

std::string Value::string() const {
    if (auto* text = getIf<std::string>()) return *text;
    if (auto* number = getIf<Number>()) return number->description();
    return {};
}

const Value& Value::operator[](std::string_view key) const {
    // Since a miss gives a null Value and not a failure, lookups can be chained: value["a"]["b"]
    // is null when "a" is missing.
    static const Value none;
    auto* all = getIf<Dictionary>();
    if (!all) return none;
    auto found = all->find(key);
    return found == all->end() ? none : found->second;
}

std::string Value::description() const {
    struct Describe {
        std::string operator()(std::monostate) { return "(null)"; }
        std::string operator()(const Number& v) { return v.description(); }
        std::string operator()(const std::string& v) { return v; }
        std::string operator()(const Data& v) {
            std::string text = "<";
            for (size_t i = 0; i < v.size(); ++i) {
                char byte[4];
                // Groups of four bytes: five of them read as <01020304 05>. The buffer holds a
                // blank, two digits and the closing zero.
                std::snprintf(byte, sizeof byte, i && i % 4 == 0 ? " %02x" : "%02x", v[i]);
                text += byte;
            }
            return text + ">";
        }
        std::string operator()(Date v) {  // as the platform shows it: UTC
            // floor keeps times before 1970 in their own second: -0.5 becomes -1, thus 23:59:59,
            // where a cast alone would give 0. Number clamps reals that are too large to cast.
            const std::time_t time = Number(std::floor(v.since1970())).int64();
            std::tm parts{};
            if (std::isnan(v.since1970()) || !gmtime_r(&time, &parts)) return "(no date)";
            char text[64];
            std::strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S +0000", &parts);
            return text;
        }
        std::string operator()(const Array& v) {
            std::string text = "(";
            for (auto& one : v) text += (text.size() > 1 ? ", " : "") + one.description();
            return text + ")";
        }
        std::string operator()(const Dictionary& v) {
            std::string text = "{";
            for (auto& [key, value] : v) text += (text.size() > 1 ? ", " : "") + key + " = " + value.description();
            return text + "}";
        }
        std::string operator()(const NSError& v) { return v.description(); }
        std::string operator()(const Object& v) { return v->description(); }
    };
    return std::visit(Describe(), v_);
}

size_t Value::hash() const {
    struct Hash {
        size_t operator()(std::monostate) { return 0; }
        size_t operator()(const Number& v) { return v.hash(); }
        size_t operator()(const std::string& v) { return std::hash<std::string>()(v); }
        size_t operator()(const Data& v) { return std::hash<Data>()(v); }
        size_t operator()(Date v) { return std::hash<double>()(v.sinceReferenceDate()); }
        // Equal arrays have equal sizes, so this is coarse but consistent, and it doesn't walk the
        // elements.
        size_t operator()(const Array& v) { return v.size(); }
        size_t operator()(const Dictionary& v) { return v.size(); }
        size_t operator()(const NSError& v) { return size_t(v.code()); }
        size_t operator()(const Object& v) { return v->hash(); }
    };
    return std::visit(Hash(), v_);
}

bool operator==(const Value& a, const Value& b) {
    // The variant would compare the shared pointers by address, so objects go to `equal`.
    // Otherwise both must hold the same alternative: 1 is not "1".
    if (auto* x = a.getIf<Value::Object>(), *y = b.getIf<Value::Object>(); x && y) return equal(*x, *y);
    return a.v_ == b.v_;
}

}  // namespace dulm
