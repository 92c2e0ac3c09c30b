/*
 * Formats and parses dates with an ICU format that is built on first use and then kept. made() is
 * the centre: it hands out the kept format while the locale and time zone are still those it was
 * built for, and otherwise builds a new one. The setters of pattern and styles drop the kept
 * format, since it doesn't record them. A finished format is shared as const, so a thread can go
 * on using one that another thread has just replaced.
 */
#include "platform/text/date_formatter.h"

#include <unicode/dtptngen.h>
#include <unicode/smpdtfmt.h>

#include "platform/text/icu.h"

namespace dulm {

// The locale and zone are the keys by which made() sees that the user's settings, or the setters,
// have changed something.
struct NSDateFormatter::Made {
    std::string locale, timeZone;
    std::unique_ptr<icu::DateFormat> format;  // its const functions are safe on any thread
};

/// Some languages put a narrow no-break space before "PM"; few fonts have it, and the watch's don't.
static icu::UnicodeString withPlainBlanks(icu::UnicodeString pattern) { return pattern.findAndReplace(u"\u202f", u" "); }

std::string NSDateFormatter::dateFormatFromTemplate(std::string_view fields, const NSLocale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::DateTimePatternGenerator> generator(
        icu::DateTimePatternGenerator::createInstance(icuLocale(locale), status));
    mustSucceed(status, "load the date patterns");
    const icu::UnicodeString pattern = generator->getBestPattern(toIcu(fields), status);
    return U_SUCCESS(status) ? fromIcu(withPlainBlanks(pattern)) : std::string();
}

static icu::DateFormat::EStyle icuStyle(NSDateFormatter::Style style) {
    // Indexed by Style, so the order must follow that enum; ICU's own values run in another order.
    constexpr icu::DateFormat::EStyle styles[] = {icu::DateFormat::kNone, icu::DateFormat::kShort, icu::DateFormat::kMedium,
                                                  icu::DateFormat::kLong, icu::DateFormat::kFull};
    return styles[style];
}

std::shared_ptr<const NSDateFormatter::Made> NSDateFormatter::made() const {
    // Read before the mutex is taken: the user's settings may have to wait for a lock of their own.
    const std::string locale = this->locale().localeIdentifier(), zone = timeZone().name();
    // locale() and timeZone() lock this same mutex, which isn't recursive, so calling them from
    // here on would deadlock.
    std::lock_guard guard(mutex_);
    if (made_ && made_->locale == locale && made_->timeZone == zone) return made_;

    auto fresh = std::make_shared<Made>();
    fresh->locale = locale;
    fresh->timeZone = zone;
    const bool showsNothing = !pattern_ && dateStyle_ == NoStyle && timeStyle_ == NoStyle;
    if (pattern_ || showsNothing) {
        UErrorCode status = U_ZERO_ERROR;
        fresh->format = std::make_unique<icu::SimpleDateFormat>(toIcu(pattern_.value_or("")), icuLocale(NSLocale(locale)), status);
        mustSucceed(status, "make a date format");
    } else {
        fresh->format.reset(
            icu::DateFormat::createDateTimeInstance(icuStyle(dateStyle_), icuStyle(timeStyle_), icuLocale(NSLocale(locale))));
        // Only a SimpleDateFormat lets its pattern be changed. The cast of a null format is null
        // too, so the check below still sees it.
        if (auto* simple = dynamic_cast<icu::SimpleDateFormat*>(fresh->format.get())) {
            icu::UnicodeString pattern;
            simple->applyPattern(withPlainBlanks(simple->toPattern(pattern)));
        }
    }
    if (!fresh->format) fail("ICU can't make a date format");
    // The format takes ownership of the zone.
    fresh->format->adoptTimeZone(icuTimeZone(zone).release());
    // Strict parsing refuses a 30th of February instead of rolling it over into March.
    fresh->format->setLenient(false);
    return made_ = std::move(fresh);
}

void NSDateFormatter::setDateFormat(std::string pattern) {
    std::lock_guard guard(mutex_);
    pattern_ = std::move(pattern);
    made_ = nullptr;
}

// The last call wins: a style drops the pattern, and a pattern set later goes before both styles.
void NSDateFormatter::setDateStyle(Style style) {
    std::lock_guard guard(mutex_);
    dateStyle_ = style;
    pattern_.reset();
    made_ = nullptr;
}

void NSDateFormatter::setTimeStyle(Style style) {
    std::lock_guard guard(mutex_);
    timeStyle_ = style;
    pattern_.reset();
    made_ = nullptr;
}

// The kept format needn't be dropped: made() compares the identifier.
void NSDateFormatter::setLocale(NSLocale locale) {
    std::lock_guard guard(mutex_);
    locale_ = std::move(locale);
}

void NSDateFormatter::setTimeZone(NSTimeZone zone) {
    std::lock_guard guard(mutex_);
    timeZone_ = std::move(zone);
}

NSLocale NSDateFormatter::locale() const {
    std::lock_guard guard(mutex_);
    return locale_;
}

NSTimeZone NSDateFormatter::timeZone() const {
    // Read before locking, even if it isn't needed, because no other lock may be taken under this
    // mutex.
    const NSTimeZone usual = NSTimeZone::defaultTimeZone();
    std::lock_guard guard(mutex_);
    return timeZone_.value_or(usual);
}

std::string NSDateFormatter::stringFromDate(Date date) const {
    icu::UnicodeString text;
    // The temporary pointer from made() keeps the format alive until the text is done.
    return fromIcu(made()->format->format(icuTime(date), text));
}

std::optional<Date> NSDateFormatter::dateFromString(std::string_view text) const {
    const icu::UnicodeString all = toIcu(text);
    icu::ParsePosition position(0);
    const UDate time = made()->format->parse(all, position);
    // An index of 0 means that nothing was parsed; one short of the end means leftover text, as in
    // "2024-05-01x".
    if (position.getIndex() == 0 || position.getIndex() != all.length()) return std::nullopt;
    return Date::since1970(time / 1000);
}

}  // namespace dulm
