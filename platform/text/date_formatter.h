#pragma once
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "platform/base/object.h"
#include "platform/text/locale.h"
#include "platform/text/time_zone.h"

namespace dulm {

/// Dates as text: in a fixed pattern ("yyyy-MM-dd"), or in the styles of the user's language. What isn't set follows the
/// user's settings. Costs something to make and little to use, from any thread.
class NSDateFormatter : public NSObject {
public:
    enum Style { NoStyle, ShortStyle, MediumStyle, LongStyle, FullStyle };

    /// The pattern in which the locale shows the fields of the template: "jm" gives "h:mm a" or "HH:mm".
    static std::string dateFormatFromTemplate(std::string_view fields, const NSLocale& locale = NSLocale::currentLocale());

    void setDateFormat(std::string pattern);
    void setDateStyle(Style style);
    void setTimeStyle(Style style);
    void setLocale(NSLocale locale);
    void setTimeZone(NSTimeZone zone);
    NSLocale locale() const;
    NSTimeZone timeZone() const;

    std::string stringFromDate(Date date) const;
    std::optional<Date> dateFromString(std::string_view text) const;

private:
    struct Made;
    std::shared_ptr<const Made> made() const;

    mutable std::mutex mutex_;  // a leaf
    std::optional<std::string> pattern_;
    Style dateStyle_ = NoStyle, timeStyle_ = NoStyle;
    NSLocale locale_ = NSLocale::autoupdatingCurrentLocale();
    std::optional<NSTimeZone> timeZone_;
    mutable std::shared_ptr<const Made> made_;
};

}  // namespace dulm
