/*
 * Keeps one shared verdict on the phone's date, which certificate checks write and
 * unlessDateIsWrong reads when it words a failure.
 */
#include "platform/url/doubtful_date.h"

#include "platform/base/date.h"
#include "platform/base/format.h"
#include "platform/dispatch/process.h"
#include "platform/text/date_formatter.h"
#include "platform/text/strings_table.h"

namespace dulm {

constexpr double secondsThatADateIsTrusted = 86400;

namespace {
struct WhatServersSayOfDate : NSObject {
    std::atomic<bool> isDoubtful = false;
    // With 0, before any has fitted, the time since then counts from 1970, so usually the first
    // expired one already raises doubt.
    std::atomic<double> lastFitted = 0;  // seconds since 1970
};
}  // namespace

void noteFittingCertificate() {
    auto& date = shared<WhatServersSayOfDate>();
    date.isDoubtful = false;
    date.lastFitted = Date::now().since1970();
}

/// Some servers do let their certificates expire. Where another's has just fitted the date, that is why.
void noteOutdatedCertificate(bool isFromTheFuture) {
    auto& date = shared<WhatServersSayOfDate>();
    const double sinceFitting = Date::now().since1970() - date.lastFitted;
    // Below zero the clock has been set back since the last fit. One that expired an hour after a
    // fit raises no doubt and clears an earlier one.
    date.isDoubtful = isFromTheFuture || sinceFitting < 0 || sinceFitting > secondsThatADateIsTrusted;
}

std::string unlessDateIsWrong(std::string usualReason) {
    if (!shared<WhatServersSayOfDate>().isDoubtful) return usualReason;
    NSDateFormatter formatter;
    formatter.setDateStyle(NSDateFormatter::LongStyle);
    return format(localizedStringForKey("DATE_IS_WRONG", "The phone's date seems to be wrong: %@."), formatter.stringFromDate(Date::now()));
}

}  // namespace dulm
