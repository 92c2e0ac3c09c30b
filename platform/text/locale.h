#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace dulm {

/// The rules of a language and a region, by name. The current one is read from the user's settings.
class NSLocale {
public:
    enum LanguageDirection { UnknownDirection, LeftToRight, RightToLeft, TopToBottom, BottomToTop };

    explicit NSLocale(std::string identifier) : identifier_(std::move(identifier)) {}
    static NSLocale currentLocale();                                    // as it is now
    static NSLocale autoupdatingCurrentLocale() { return NSLocale(); }  // as it is whenever it is asked
    static std::vector<std::string> preferredLanguages();
    static LanguageDirection characterDirectionForLanguage(std::string_view language);

    std::string localeIdentifier() const;  // "zh-Hans_CN"
    std::string languageCode() const;      // "zh"; empty when the identifier has none, like the next ones
    std::string scriptCode() const;        // "Hans"
    std::string countryCode() const;       // "CN"
    NSLocale withLanguageCode(std::string_view language) const;

    friend bool operator==(const NSLocale& a, const NSLocale& b) { return a.localeIdentifier() == b.localeIdentifier(); }

private:
    NSLocale() = default;
    std::optional<std::string> identifier_;
};

/// Which of the available languages a user gets who prefers the given ones: the best for each, in order. None when nothing
/// fits.
std::vector<std::string> preferredLocalizations(const std::vector<std::string>& available, const std::vector<std::string>& preferences);

/// "1,234.5", with the digits and signs of the locale.
std::string decimalText(double number, int minimumFractionDigits = 0, int maximumFractionDigits = 3,
                        const NSLocale& locale = NSLocale::currentLocale());

}  // namespace dulm
