/*
 * Finds the text for a number by extending its key with a plural form. The language of the current
 * locale selects a rule, the rule turns the number into a form, and the lookup tries the possible
 * keys in order until the table has one. The locale is read at each call, and nothing is kept
 * between calls.
 */
#include "platform_utils/text/localized_quantities.h"

#include "platform/base/text.h"
#include "platform/text/locale.h"
#include "platform/text/strings_table.h"

namespace dulm {

// Handed to the lookup as the default text: when it comes back, the table lacks the key. No real
// text may be equal to it.
constexpr const char* missingFormMarker = "kqz$$DummyValue#@zq";

// The rules that the translations were made for. Newer ones, such as the Unicode library has, would ask for forms that no table holds.
namespace plural {

using Form = const char*;
// The dot is part of the form, which is appended to the key as it stands.
constexpr Form zero = ".zero", one = ".one", two = ".two", few = ".few", many = ".many", other = ".other";

static bool within(uint64_t n, uint64_t low, uint64_t high) { return n >= low && n <= high; }
// The last two digits decide about the teens: 21 and 121 end in 1 here, 11 and 111 don't.
static bool endsIn(uint64_t n, uint64_t low, uint64_t high) { return within(n % 10, low, high) && !within(n % 100, 10, 19); }  // no teen

static Form justOne(uint64_t n) { return n == 1 ? one : other; }

static Form russian(uint64_t n) {
    if (endsIn(n, 1, 1)) return one;
    // "Many" takes 0, the teens and what ends in 5 to 9.
    return endsIn(n, 2, 4) ? few : many;
}

static Form arabic(uint64_t n) {
    if (n <= 2) return std::array{zero, one, two}[n];
    if (within(n % 100, 3, 10)) return few;
    // Remainders 0 to 2 are left for "other": 100 and 102 get it, while 111 is "many".
    return n % 100 >= 11 ? many : other;
}

static Form polish(uint64_t n) {
    // Only the number 1 itself; 21 is "many", unlike in the Russian rule.
    if (n == 1) return one;
    return endsIn(n, 2, 4) ? few : many;
}

static Form romanian(uint64_t n) {
    if (n == 1) return one;
    // 101 and 119 are "few", 100 and 120 "other". Zero needs its own test, since its remainder is
    // outside the range.
    return n == 0 || within(n % 100, 1, 19) ? few : other;
}

static Form lithuanian(uint64_t n) {
    if (endsIn(n, 1, 1)) return one;
    return endsIn(n, 2, 9) ? few : other;
}

static Form latvian(uint64_t n) {
    if (n == 0) return zero;
    return endsIn(n, 1, 1) ? one : other;
}

/// The forms for 1, 2, 3 and so on; "other" for the rest.
static Form listed(uint64_t n, std::initializer_list<Form> forms) { return within(n, 1, forms.size()) ? forms.begin()[n - 1] : other; }

// The codes are separated by single spaces and compared whole. The first row that names the
// language wins, so each code belongs in one row of a table.
struct Rule {
    const char* languages;
    Form (*form)(uint64_t n);
};

// A language that isn't listed has only the form "other".
constexpr Rule cardinalRules[] = {
    {"en fr de pt es it ca hi nl sv da nb he fi el af bn et eu gl gu is ml mr sw ta te ur zu", justOne},
    {"ru uk hr sr", russian},
    {"ar", arabic},
    {"pl", polish},
    {"ro", romanian},
    {"cs sk",
     [](uint64_t n) {
         // The whole number counts, not its ending: 4 is "few", 22 is "other".
         return listed(n, {one, few, few, few});
     }},
    {"lt", lithuanian},
    {"lv", latvian},
    {"sl",
     [](uint64_t n) {
         // The last two digits count: 101 is "one", 104 "few" and 105 "other".
         return listed(n % 100, {one, two, few, few});
     }},
};

constexpr Rule ordinalRules[] = {
    {"en",
     [](uint64_t n) {
         // 22 is "two" and 103 "few", but 12 and 113 are teens and get "other".
         return endsIn(n, 1, 3) ? listed(n % 10, {one, two, few}) : other;
     }},
    {"fr vi ms ro", justOne},
    {"it", [](uint64_t n) { return n == 8 || n == 11 || n == 80 || n == 800 ? many : other; }},
    {"ca",
     [](uint64_t n) {
         return listed(n, {one, two, one, few});
     }},
    {"hi gu",
     [](uint64_t n) {
         // "other" holds the place of 5, so that 6 gets "many".
         return listed(n, {one, two, two, few, other, many});
     }},
    {"sv", [](uint64_t n) { return endsIn(n, 1, 2) ? one : other; }},
    {"hu", [](uint64_t n) { return n == 1 || n == 5 ? one : other; }},
    {"bn",
     [](uint64_t n) {
         return listed(n, {one, two, two, few, one, many, one, one, one, one});
     }},
    {"mr",
     [](uint64_t n) {
         return listed(n, {one, two, two, few});
     }},
};

static Form formOf(uint64_t n, std::span<const Rule> rules) {
    const std::string language = NSLocale::currentLocale().languageCode();
    for (const Rule& rule : rules)
        for (auto& code : split(rule.languages, " "))
            if (code == language) return rule.form(n);
    return other;
}

}  // namespace plural

static std::string firstFormThatExists(const std::string& key, std::initializer_list<plural::Form> forms, const char* ending,
                                       const std::string& table, const std::string& folder) {
    // The order of the forms is the order of preference; the first text found ends the search.
    for (const plural::Form form : forms) {
        std::string text = localizedStringForKey(key + form + ending, missingFormMarker, table, folder);
        if (text != missingFormMarker) return text;
    }
    return key;
}

std::string localizedQuantityStringForKey(const std::string& key, uint64_t quantity, const std::string& table, const std::string& folder) {
    const plural::Form form = plural::formOf(quantity, plural::cardinalRules);
    // For 0 in Russian this tries ".zero", ".many" and ".other". For other numbers the first two
    // are the same, which doesn't affect the result.
    return firstFormThatExists(key, {quantity == 0 ? plural::zero : form, form, plural::other}, "", table, folder);
}

std::string vrn_localizedOrdinalStringForKey(const std::string& key, uint64_t ordinal, const std::string& table,
                                             const std::string& folder) {
    // Zero gets no form of its own here. In English, 22 asks for ".twoOrd" and then ".otherOrd".
    return firstFormThatExists(key, {plural::formOf(ordinal, plural::ordinalRules), plural::other}, "Ord", table, folder);
}

}  // namespace dulm
